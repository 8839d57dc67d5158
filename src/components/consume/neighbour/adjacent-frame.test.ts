/*
 * Drives the frame view on a fake page with a fake clock, and looks at the canvas laid over the
 * card. Pictures come from a prepared video announced on the region or from one that the view
 * decodes itself. The rest is about when that canvas is hidden, shown again, extended or given up.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openViewPage } from '../../../../tests/support/view-page'
import { adjacentFrameView, type FrameBinding } from './adjacent-frame.view'
import { markOpening, PLAYBACK_PAINTED } from './opening-mark'

const FILM = { mediaId: 'rain', generation: 1 }
const PICTURE = { readyState: 2, videoWidth: 1920, videoHeight: 1080 }

let view: ReturnType<typeof openViewPage>
let frame: ReturnType<typeof adjacentFrameView>

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  view = openViewPage('<div id="region" data-video-region><div id="host"></div></div>')
  frame = adjacentFrameView({ call: () => true, page: view.page })
})
// The view is ended while the fake clock still runs, since its timers were set on that one.
afterEach(() => {
  frame.destroy()
  view.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const canvas = () => view.root.querySelector('canvas')

function bind(changes: Partial<FrameBinding> = {}, expiresAtMs = 60_000): void {
  const task = { ...FILM, sourceUrl: 'https://media.tavlo.test/rain.mp4', expiresAtMs }
  // Without an image address the view goes past the image at once, so local decoding is the next
  // thing it tries.
  const usual = { hostId: 'host', task, imageUrl: null, allowLocalDecode: false, warm: false, selected: false }
  frame.change('frameBinding', { ...usual, mediaId: FILM.mediaId, mediaGeneration: FILM.generation, ...changes })
}

/** The card's video has been prepared, and shows its beginning. */
function prepare(identity = FILM): void {
  const region = view.page.find('region')
  const video = document.createElement('video')
  view.videos.at(-1)?.tell('loadeddata', PICTURE)
  region?.append(video)
  if (region) markOpening(video, identity, region)
}
const paint = (detail = FILM) => view.page.find('region')?.dispatchEvent(new CustomEvent(PLAYBACK_PAINTED, { detail }))

it('covers the card until its own video has painted, and again when the viewer has moved on', () => {
  bind({ warm: true })
  prepare({ ...FILM, generation: 2 })
  expect(canvas()).toBeNull()
  prepare()
  // 1920 by 1080 comes out a third as large, 640 by 360.
  expect(canvas()).toMatchObject({ width: 640, height: 360 })
  const first = canvas()
  bind({ task: null, selected: true })
  paint({ ...FILM, generation: 2 })
  expect(first?.style.visibility).toBe('')
  paint()
  expect(first?.style.visibility).toBe('hidden')
  // No longer selected, the same canvas is made visible again, not painted anew.
  bind({ task: null })
  expect([canvas(), first?.style.visibility]).toEqual([first, ''])
})

it('paints nothing any more once the video itself can be seen', () => {
  bind({ warm: true })
  paint()
  prepare()
  expect(canvas()).toBeNull()
})

it('ends with the address of its picture, unless that was renewed', async () => {
  bind({ warm: true }, 5000)
  prepare()
  // The later end replaces the 5000 one, so the canvas outlives 6000 and is gone at 9000.
  bind({}, 9000)
  await pass(6000)
  expect(canvas()).not.toBeNull()
  await pass(3000)
  expect(canvas()).toBeNull()
})

it('decodes the beginning itself when nobody else has it, and only while it may', async () => {
  bind()
  await pass(1000)
  expect(view.videos).toHaveLength(0)
  bind({ allowLocalDecode: true })
  // Leave is withdrawn after 100 ms, within the 250 ms that decoding waits, so no video is made.
  await pass(100)
  bind()
  await pass(1000)
  expect(view.videos).toHaveLength(0)
  bind({ allowLocalDecode: true })
  await pass(250)
  view.videos[0]?.tell('loadeddata', PICTURE)
  expect([canvas()?.width, view.videos[0]?.isConnected]).toEqual([640, false])
})

it('gives up on a slow network while it still looks for a picture', async () => {
  bind({ allowLocalDecode: true })
  view.change({ effectiveType: '3g' })
  // The return of a fast network does not bring back a search that was given up.
  view.change({ effectiveType: '4g' })
  await pass(1000)
  expect(view.videos).toHaveLength(0)
})
