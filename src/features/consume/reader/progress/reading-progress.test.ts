/*
 * Runs the tracker alone, and `useReadingProgress` inside a mounted component, against an account
 * app with a single faked route. That route answers a POST with the next entry of `replies`, or
 * `taken` when none is left, and a GET with `stored`. Most expectations are about `reports()`,
 * which writes each POST as "chapter:position#number", so one list shows what was sent, in which
 * order and how it was numbered.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { mount } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { readerStorage, saveReadingPosition } from '../reader-storage'
import { createReadingProgressTracker } from './reading-progress-tracker'
import { useReadingProgress } from './use-reading-progress'

const PATH = '/api/v1/reading-progress'

let app: AccountApp
/** What the server does with the next reports; it takes all others. */
let replies: { status: number; error: string }[]
let stored: object | null

beforeEach(() => {
  replies = []
  stored = null
  app = openAccountApp({
    [PATH]: ({ method }) => (method === 'POST' ? (replies.shift() ?? taken) : { data: { data: stored } }),
  })
  signInAs('reader')
})
afterEach(() => {
  vi.restoreAllMocks()
  app.close()
})

/**
 * The revision has to be a positive integer: without it a report counts as unconfirmed and the
 * tracker would send it again.
 */
const taken = { data: { data: { revision: 1 } } }
const reports = () =>
  app.sent
    .filter(({ method }) => method === 'POST')
    .map(({ body }) => `${String(body.component_id)}:${String(body.position)}#${String(body.client_sequence)}`)

it('reports every chapter that was read, in order, each with numbers of its own', async () => {
  const tracker = createReadingProgressTracker({ releaseId: 'story' })
  for (const [chapter, ratio] of [
    ['a', 0.2],
    ['b', 0.12345],
    ['a', 0.4],
    ['b', 1.7],
  ] as const) {
    tracker.track(chapter, ratio)
  }
  expect(tracker.track('b', Number.NaN)).toBe(false)
  // Both start before either has ended. The first takes the whole queue; the second finds the
  // current place still in flight, sends nothing and gives false.
  const flushes = [tracker.flush(), tracker.flush()]
  expect(await Promise.all(flushes)).toEqual([true, false])
  // 0.12345 becomes 1234.5 and rounds to 1235, and 1.7 is clamped to 10000. The NaN before left
  // that last position alone.
  expect(reports()).toEqual(['a:2000#1', 'b:1235#1', 'a:4000#2', 'b:10000#2'])
})

it.each([
  ['no answer', { status: 503, error: 'unavailable' }, ['a:5000#1', 'a:5000#2', 'b:1000#1']],
  ['a refusal for good', { status: 404, error: 'chapter_not_found' }, ['a:5000#1', 'b:1000#1']],
  ['a refusal with a code that nobody has heard of', { status: 403, error: 'unheard_of' }, ['a:5000#1', 'b:1000#1']],
  ['a missing sign-in', { status: 403, error: 'forbidden' }, ['a:5000#1']],
])('after %s goes on as it should', async (_, reply, expected) => {
  const tracker = createReadingProgressTracker({ releaseId: 'story' })
  tracker.track('a', 0.5)
  tracker.track('b', 0.1)
  replies.push(reply)
  // After a 503 this flush stops at "a" and keeps both places, so the next sends "a" again under
  // number 2. After a refusal for good it drops "a" and goes on to "b". A missing sign-in stops
  // the tracker, and the second flush sends nothing.
  await tracker.flush()
  await tracker.flush()
  expect(reports()).toEqual(expected)
})

function openReader() {
  let progress: ReturnType<typeof useReadingProgress> | undefined
  const page = mount(
    defineComponent(() => {
      progress = useReadingProgress()
      return () => h('i')
    }),
  )
  return { progress: progress!, close: () => page.unmount() }
}

it('opens where another phone stopped, and counts on from its number', async () => {
  stored = { releaseId: 'story', componentId: 'c', lastPosition: 2500, updatedAt: '2026-12-01', clientSequence: 41 }
  const { progress, close } = openReader()
  // No story is open before `hydrate`, so there is no tracker to take the place.
  expect(progress.track('c', 0.5)).toBe(false)
  expect(await progress.hydrate('story')).toMatchObject({ chapterId: 'c', ratio: 0.25, ordinal: null })
  progress.seed('c', 0.25, 41)
  // `seed` sets the latest and the last sent position to 2500 alike, which leaves nothing to
  // report.
  expect(await progress.flush()).toBe(false)
  progress.track('c', 0.5)
  await progress.flush()
  expect(reports()).toEqual(['c:5000#42'])
  close()
})

it('goes on counting on a full phone when the reader is opened again', async () => {
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  for (const ratio of [0.1, 0.2]) {
    const { progress, close } = openReader()
    await progress.hydrate('long story')
    progress.track('a', ratio)
    await progress.flush()
    close()
  }
  // Every write to `Storage` fails, yet the second reader must not start at 1 again: the last
  // number has to outlive the page without it.
  expect(reports()).toEqual(['a:1000#1', 'a:2000#2'])
})

it.each([
  ['the number of a chapter', { componentId: 'novel', lastPosition: 3 }, { chapterId: '', ratio: 0, ordinal: 3 }],
  ['another story', { releaseId: 'other' }, null],
  ['no place', { lastPosition: -1 }, null],
])('reads a record that holds %s', async (_, changes, expected) => {
  // `clientSequence` is unreadable in each row and falls back to 0, which shows that it doesn't
  // spoil a record. The changes come last, so they replace the fields before them.
  stored = { releaseId: 'story', componentId: 'c', lastPosition: 1, updatedAt: 'now', clientSequence: 'x', ...changes }
  const { progress, close } = openReader()
  const restored = await progress.hydrate('story')
  const place = restored && { chapterId: restored.chapterId, ratio: restored.ratio, ordinal: restored.ordinal }
  expect(place).toEqual(expected)
  close()
})

it('knows better than the server when its last report never left, but only for the same person', async () => {
  const updatedAt = new Date(Date.now() - 1000).toISOString()
  stored = { releaseId: 'story', componentId: 'c', lastPosition: 0, updatedAt, clientSequence: 1 }
  const { progress, close } = openReader()
  await progress.hydrate('story')
  saveReadingPosition(readerStorage, { kind: 'release', releaseId: 'story' }, { chapterId: 'c', ratio: 0.5 })
  progress.track('c', 0.5)

  const next = openReader()
  // The bookmark was saved after the server's `updatedAt`, a second ago, and the note of an unsent
  // place bears this person's id, so the phone's own place wins.
  expect(await next.progress.hydrate('story')).toBeNull()
  signInAs('somebody-else')
  expect(await next.progress.hydrate('story')).toMatchObject({ chapterId: 'c', ratio: 0 })
  signInAs('reader')
  await progress.flush()
  // The flush delivered 5000, the latest position, and so cleared the note. With no owner noted,
  // the server's record counts again, although the bookmark is still newer.
  expect(await next.progress.hydrate('story')).toMatchObject({ chapterId: 'c', ratio: 0 })
  next.close()
  close()
})
