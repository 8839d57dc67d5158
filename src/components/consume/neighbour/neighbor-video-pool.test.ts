/*
 * Runs the pool through swipes between three cards on a fake clock, with show in the part of a
 * playing surface and decode in that of the browser. The tests settle which video element is
 * handed over, when a new one is made and why one is let go. The list of videos keeps those taken
 * out of the page, so a longer list means a new element.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { bufferedTo, openViewPage } from '../../../../tests/support/view-page'
import { createDecodeQueue } from './decode-queue'
import { createNeighborVideoPool } from './neighbor-video-pool.view'

const cardOf = (name: string) =>
  `<div data-next-video-feed="${name}"><div data-video-region>
    <div id="host-${name}" class="home-next-video-host"></div><div id="stage-${name}"></div>
  </div></div>`

let view: ReturnType<typeof openViewPage>
let pool: ReturnType<typeof createNeighborVideoPool>
const reasons: unknown[] = []

beforeEach(() => {
  vi.useFakeTimers()
  reasons.length = 0
  view = openViewPage(`<div class="video-card-pager">${['a', 'b', 'c'].map(cardOf).join('')}</div>`)
  pool = createNeighborVideoPool(view.page, createDecodeQueue(), ({ reason }) => reason && reasons.push(reason))
})
afterEach(() => {
  pool.clear()
  view.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const sourceUrl = (name: string): string => `https://media.tavlo.test/${name}.mp4`

/**
 * The lifetime counts from the fake now, so 2000 is an address with two seconds left.
 */
const prepare = (name: string, lifetimeMs = 60_000) =>
  pool.prepare(
    {
      feedItemId: name,
      targetRootId: `host-${name}`,
      mediaId: name,
      generation: 1,
      sourceUrl: sourceUrl(name),
      expiresAtMs: Date.now() + lifetimeMs,
    },
    'a',
  )

/** What a surface does when its card is shown: it takes the prepared video or makes one. */
function show(name: string, lifetimeMs = 60_000) {
  const stage = view.page.find(`stage-${name}`)
  if (!stage) throw new Error(`no card ${name}`)
  const expiresAt = new Date(Date.now() + lifetimeMs).toISOString()
  const surface = { mediaId: name, mediaGeneration: 1, sourceUrl: sourceUrl(name), expiresAt }
  const taken = pool.take(surface, stage)?.video
  const video = taken ?? document.createElement('video')
  stage.append(video)
  const posed = view.videos.find((one) => one === video)
  // The video is posed as playing at 3 seconds, so a later 0 shows that it was rewound.
  posed?.tell('play', { paused: false, readyState: 4, buffered: bufferedTo(10), currentTime: 3 })
  pool.setForeground(video, surface, stage, () => pool.releaseForeground(video))
  return { video, isTaken: taken !== undefined }
}

/** The prepared video has decoded its first picture. */
const decode = (name: string) =>
  view.videos
    .find(({ src }) => src === sourceUrl(name))
    ?.tell('loadeddata', { readyState: 2, videoWidth: 540, videoHeight: 960 })

it('gives the prepared video, and the one that was just left to whoever swipes straight back', async () => {
  const first = show('a')
  expect(prepare('b')).toBe(true)
  decode('b')
  const prepared = view.videos.at(-1)
  expect(prepared?.style.opacity).toBe('1')
  const second = show('b')
  expect([second.isTaken, second.video === prepared]).toEqual([true, true])
  expect(first.video).toMatchObject({ paused: true, muted: true, currentTime: 0 })
  // After 300 ms the way back still finds the very same element, not a new one.
  await pass(300)
  expect(show('a')).toEqual({ video: first.video, isTaken: true })
})

it('waits a second after a swipe before it prepares the next video, and then lets the last one go', async () => {
  show('a')
  prepare('b')
  decode('b')
  show('b')
  const count = view.videos.length
  await pass(300)
  // True means that the request is taken, not that a video exists: 900 ms after the swipe there is
  // still none, at 1100 ms there is one more.
  expect(prepare('c')).toBe(true)
  await pass(600)
  expect(view.videos).toHaveLength(count)
  await pass(200)
  expect([view.videos.length, reasons.at(-1)]).toEqual([count + 1, 'prepare-neighbor'])
})

it.each([
  ['the watched one is paused', () => view.videos[0]?.pause(), 60_000],
  ['the page is hidden', () => view.change({ isVisible: false }), 60_000],
  ['its address is about to end', () => undefined, 2000],
])('prepares no video while %s', (_name, happen, lifetimeMs) => {
  show('a')
  happen()
  // The array is filled from left to right, so the videos are counted after prepare has run.
  expect([prepare('b', lifetimeMs), view.videos.length]).toEqual([false, 1])
})

it('gives up a video without a picture, and makes none twice', async () => {
  show('a')
  // The two videos are the shown one and a single one for b, though b was asked for twice.
  expect([prepare('b'), prepare('b'), view.videos.length]).toEqual([true, true, 2])
  // No picture is decoded for b, so its time runs out within these 2500 ms.
  await pass(2500)
  expect([reasons, view.videos[1]?.isConnected]).toEqual([['prepare-deadline'], false])
  expect(show('b').isTaken).toBe(false)
})

it('ends everything for a newer call to stop only', () => {
  show('a')
  // The highest number so far counts: 3 comes after 5 and is ignored, 6 ends the prepared video.
  pool.cancel(5)
  prepare('b')
  pool.cancel(3)
  expect(view.videos[1]?.isConnected).toBe(true)
  pool.cancel(6)
  expect(view.videos[1]?.isConnected).toBe(false)
})
