/*
 * Checks how promo videos are decoded, when no request may go out, and how a retry is numbered and
 * announced. serve puts a stub in the place of fetch and returns it, so that a test can look at
 * the calls; the real globals come back after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { onWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { fetchPromoVideoMeta, nextPromoVodAttempt, retryPromoVod } from './promo-video'

afterEach(() => void vi.unstubAllGlobals())

function serve(body: object) {
  // Makes a new Response for each call, since a body can be read only once.
  const asked = vi.fn((_address: string, _init?: RequestInit) => Promise.resolve(new Response(JSON.stringify(body))))
  vi.stubGlobal('fetch', asked)
  return asked
}

const video = (more: object = {}) => ({ data: { assetId: 'video', ...more } })

// The address is withheld because the state is 'transcoding', not 'ready'. 'crowd' is no known
// value, yet it still hides the 'ai' beside it, and a duration of 0 counts as none.
it('reads a video, whatever of it is missing or unknown', async () => {
  serve(
    video({
      reviewStatus: 'reviewing',
      vodState: 'transcoding',
      assetUrl: 'https://media.tavlo.test/a.mp4',
      parameters: { starring: 'crowd' },
      starringMode: 'ai',
      finalCutDurationSeconds: 0,
      originalStory: { state: 'private', preview: { assetId: 'story', title: ' 雨停之前 ' } },
    }),
  )
  expect(await fetchPromoVideoMeta({ assetId: ' video ' })).toMatchObject({
    data: {
      reviewStatus: 'pending',
      assetUrl: null,
      starringMode: null,
      finalCutDurationSeconds: null,
      coverLabel: '服务端封面',
      serverVersion: 1,
      finalCutState: 'unknown',
      originalStory: { state: 'private', preview: { assetId: 'story', title: '雨停之前' } },
    },
  })
})

it('asks for nothing without a video, or for a sample', async () => {
  const asked = serve(video())
  expect(await fetchPromoVideoMeta({ assetId: ' ' })).toMatchObject({ kind: 'context' })
  expect(await fetchPromoVideoMeta({ assetId: 'video', simulate: 'published' })).toMatchObject({ kind: 'unavailable' })
  expect(asked).not.toHaveBeenCalled()
})

// The last attempt was 2 and failed, so this one is 3: the key ends in generation 2 and attempt 3.
it('tries again once for each failure, and says so to the lists', async () => {
  const asked = serve({ data: { vodState: 'transcoding' } })
  const heard = vi.fn()
  const stop = onWorkListsChanged(heard)
  const ticket = { mediaId: 'film', generation: 2, attempt: nextPromoVodAttempt('failed', 2) }
  expect(await retryPromoVod('video', ticket)).toEqual({ ok: true, data: { vodState: 'transcoding' } })
  stop()
  expect(JSON.stringify([...new Headers(asked.mock.calls[0]?.[1]?.headers)])).toContain(
    'promo-vod-retry:video:film:2:3',
  )
  // After a failure the count goes up, from 0 to 1. In another state it stays, but is at least 1:
  // 0 becomes 1, and 4 stays 4.
  expect(heard.mock.calls).toEqual([[['promos']]])
  expect([nextPromoVodAttempt('failed', 0), nextPromoVodAttempt('ready', 0), nextPromoVodAttempt('ready', 4)]).toEqual([
    1, 1, 4,
  ])
})
