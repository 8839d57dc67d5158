/*
 * Runs the release lookup against a stubbed global `fetch`, so the request helper and the decoders
 * take part as well. One test follows a full reply to its decoded form, and a table pairs an id, a
 * status and a body with the failure they must lead to. `serve` has to come before the lookup, as
 * the stub must stand when the request goes out.
 */
import { expect, it, vi } from 'vitest'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { fetchReleaseConsumption } from './release-consumption'

const card = sampleEntry('rain').publicContentCard
const consumptionCapability = {
  kind: 'drama',
  state: 'ready',
  reasonCode: null,
  componentIds: ['e1', 2],
  episodeCount: 2,
}
/**
 * A play count of -1 is no count, so the result must hold null for it, just as for the counts that
 * are absent here.
 */
const reply = { publicContentCard: card, consumptionCapability, likeCount: 7, playCount: -1, viewerLiked: true }

function serve(status: number, body: object): string[] {
  const asked: string[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    asked.push(address.replace(/^.*(?=\/api)/, ''))
    return new Response(JSON.stringify(body), { status })
  })
  return asked
}

it('tells what may be watched of a work, and leaves out what the server does not say', async () => {
  // `originalStory` is present but null, which must give an error state, while an absent key would
  // be left out. "昨天" is no date that can be parsed, so `publishedAt` becomes null.
  const asked = serve(200, { data: { ...reply, originalStory: null, publishedAt: '昨天' } })
  const result = await fetchReleaseConsumption('rain', ' token ')
  expect(asked).toEqual(['/api/v1/releases/rain?t=token'])
  expect(result).toEqual({
    ok: true,
    data: {
      card,
      capability: { ...consumptionCapability, componentIds: ['e1', '2'] },
      likeCount: 7,
      commentCount: null,
      playCount: null,
      shareCount: null,
      favoriteCount: null,
      viewerLiked: true,
      originalStory: { state: 'error' },
      publishedAt: null,
    },
  })
})

/**
 * Replaces the whole capability, so the state is all there is to judge.
 */
const withState = (state: string) => ({ ...reply, consumptionCapability: { state } })

// An empty card makes its decoder throw, and what is thrown ends in the same catch as a failed
// request, hence the kind "network" in that row.
it.each<[string, number, object, object]>([
  [' ', 200, { data: reply }, { kind: 'invalid', message: '缺少合法作品 ID', status: null }],
  ['rain', 200, { data: { publicContentCard: card } }, { kind: 'decode', message: '作品详情缺少消费能力声明' }],
  ['rain', 200, { data: withState('soon') }, { kind: 'decode', message: '作品消费能力状态无效' }],
  [
    'rain',
    200,
    { data: { ...reply, publicContentCard: {} } },
    { kind: 'network', message: 'missing field: releaseId' },
  ],
  ['rain', 404, { error: { code: 'not_found', message: '作品已下架' } }, { kind: 'not_found', status: 404 }],
])('tells why the work "%s" can not be shown (%i)', async (releaseId, status, body, failure) => {
  serve(status, body)
  expect(await fetchReleaseConsumption(releaseId)).toMatchObject({ ok: false, ...failure })
})
