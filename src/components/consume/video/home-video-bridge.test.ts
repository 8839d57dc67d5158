/*
 * Drives the home video bridge through its two inputs, surface and command states, against a
 * simulated page with fake timers. Tests play the browser by telling a video its events along with
 * the properties it should then have. They check the video's state and a log of what the bridge
 * reported. The failure names are tested directly on mediaFailureCode.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openViewPage } from '../../../../tests/support/view-page'
import type { NumberedSurfaceCommand } from '../surface-commands'
import { homeVideoBridge } from './home-video-bridge.view'
import { mediaFailureCode } from './media-failure'
import type { HomeVideoCalls, RenderSurface } from './render-surface'

/**
 * The id follows the pattern that `command` in openBridge uses, so a command for generation 1
 * finds the surface "feed-1".
 */
const surfaceOf = (generation: number, changes: Partial<RenderSurface> = {}): RenderSurface => ({
  mountRootId: 'stage',
  experimentalPrepare: false,
  surfaceId: `feed-${generation}`,
  mediaId: 'rain',
  generation,
  mediaGeneration: 1,
  sourceUrl: `https://media.tavlo.test/${generation}.mp4`,
  posterUrl: '',
  expiresAt: null,
  boundAtMs: 0,
  boundAtUnixMs: 0,
  timeOriginMs: 0,
  preloadMode: 'auto',
  fit: 'cover',
  ...changes,
})
/**
 * Enough for a video to count as loaded with a picture: full readiness and a portrait size.
 */
const LOADED = { readyState: 4, duration: 60, videoWidth: 540, videoHeight: 960 }

let view: ReturnType<typeof openViewPage>
const closers: (() => void)[] = []

beforeEach(() => {
  vi.useFakeTimers()
  view = openViewPage('<div data-video-region><div id="stage"></div></div>')
})
afterEach(() => {
  // The bridges close while their page still exists. splice(0) also empties the list for the next
  // test. A test may have closed its bridge itself, so destroy has to bear a second call.
  for (const close of closers.splice(0)) close()
  view.close()
  vi.useRealTimers()
})

/** The module with a log of what the video told, the binding's number first. */
function openBridge(hasOwner = true) {
  const told: string[] = []
  const call = <Name extends keyof HomeVideoCalls>(method: Name, record: HomeVideoCalls[Name]): boolean => {
    if (method === 'handleRenderVideoEvent') {
      const { generation, type, ...detail } = record as HomeVideoCalls['handleRenderVideoEvent']
      // Keeps one telling detail per report, a code or a size. An error reads "1 error http_403",
      // a size "2 size 540x960", and a report with neither just "1 ready".
      const fact = 'code' in detail ? detail.code : 'width' in detail ? `${detail.width}x${detail.height}` : ''
      told.push(`${generation} ${type} ${fact}`.trim())
    }
    // This answer tells the bridge whether anybody took the call; false plays a page without an
    // owner.
    return hasOwner
  }
  const bridge = homeVideoBridge({ call, page: view.page })
  closers.push(bridge.destroy)
  const command = (sequence: number, order: Omit<NumberedSurfaceCommand, 'sequence' | 'surfaceId'>, generation = 1) =>
    bridge.change('commandState', { surfaceId: `feed-${generation}`, sequence, ...order })
  const show = (surface: RenderSurface | null) => bridge.change('surfaceState', surface)
  return { told, command, show, close: bridge.destroy }
}

it('obeys a command that came before its video, then each newer one, and none of another video', () => {
  const { show, command } = openBridge()
  command(6, { type: 'play', positionSeconds: 12.5 })
  show(surfaceOf(1))
  const [video] = view.videos
  video?.tell('loadedmetadata', LOADED)
  expect(video).toMatchObject({ paused: false, currentTime: 12.5 })
  // Three commands that must change nothing: number 5 is older than the 6 already obeyed, 7 is
  // meant for the surface of generation 2, and 8 is a seek without a position.
  command(5, { type: 'pause' })
  command(7, { type: 'stop' }, 2)
  command(8, { type: 'seek' })
  expect(video).toMatchObject({ paused: false, currentTime: 12.5 })
  command(9, { type: 'stop' })
  expect(video).toMatchObject({ paused: true, currentTime: 0 })
})

/** On a phone that saves power: it lets a video start only inside a tap, and refuses the first order. */
async function refuseVideo({ show, command, told }: ReturnType<typeof openBridge>) {
  show(surfaceOf(1))
  const [video] = view.videos
  if (!video) throw new Error('No video')
  // The original play is kept: the replacement falls back on it once allowed, and tests use it to
  // start the video past the restriction.
  const { play } = video
  let [isInTap, isWoken] = [false, false]
  video.play = async () => {
    // One call to play inside a tap wakes the video for good; later calls then succeed outside of
    // a tap too.
    isWoken ||= isInTap
    if (!isWoken) throw new DOMException('', 'NotAllowedError')
    return play()
  }
  command(1, { type: 'play' })
  video.tell('loadedmetadata', LOADED)
  // Advancing by 0 ms lets the rejected promise settle, so that the refusal is in the log.
  await vi.advanceTimersByTimeAsync(0)
  expect(told.at(-1)).toBe('1 error html5_play_rejected')
  const tap = (): void => {
    isInTap = true
    // The click is dispatched synchronously, so listeners run while isInTap is still true.
    document.body.click()
    isInTap = false
  }
  return { video, tap, playByKey: play }
}

it('plays on when somebody taps who has started a refused video with the keys of their earphones', async () => {
  const { video, tap, playByKey } = await refuseVideo(openBridge())
  // Starts the video without the bridge having ordered it. The tap that follows must not pause it
  // again.
  await playByKey()
  tap()
  expect(video.paused).toBe(false)
})

it('starts with a tap where the phone lets a video start only inside of it', async () => {
  const bridge = openBridge()
  const { command, told } = bridge
  const { video, tap } = await refuseVideo(bridge)
  tap()
  // Before a tap a phone has hardly loaded anything.
  video.tell('waiting')
  // The tap only wakes the video. It stays paused, and its waiting is not reported, until the new
  // play command.
  expect(video.paused).toBe(true)
  expect(told).not.toContain('1 waiting')
  command(2, { type: 'play' })
  expect(video.paused).toBe(false)
})

it('hears nothing more from a video once another one is shown', () => {
  const { show, told } = openBridge()
  show(surfaceOf(1))
  show(surfaceOf(2))
  const [first, second] = view.videos
  // Drops what was told while the surfaces were shown, so that the comparison covers only the
  // events below.
  told.length = 0
  first?.tell('loadedmetadata', LOADED)
  second?.tell('loadedmetadata', LOADED)
  // Only the second video is heard, and its size comes before ready. The first has left the page
  // and lost its source.
  expect(told).toEqual(['2 size 540x960', '2 ready'])
  expect([first?.isConnected, first?.hasAttribute('src')]).toEqual([false, false])
})

it('leaves the last picture on its card as long as somebody sees it', () => {
  // Takes the observer's callback, so that the test can decide when the picture is in view.
  let look: (entries: { isIntersecting: boolean }[]) => void = () => undefined
  class Observer {
    constructor(callback: typeof look) {
      look = callback
    }
    observe = () => undefined
    disconnect = () => undefined
  }
  vi.stubGlobal('IntersectionObserver', Observer)
  const { show, command, close } = openBridge()
  show(surfaceOf(1))
  command(1, { type: 'play' })
  view.videos[0]?.tell('loadedmetadata', LOADED)
  // Past 0 while playing, so that there is a picture to leave behind when the bridge closes.
  view.videos[0]?.tell('timeupdate', { currentTime: 1 })
  close()
  const picture = view.root.querySelector('canvas')
  look([{ isIntersecting: true }])
  // The canvas takes over the fit of the surface and stays while it is in view; the first look
  // that misses it removes it.
  expect([picture?.style.objectFit, picture?.isConnected]).toEqual(['cover', true])
  look([{ isIntersecting: false }])
  expect(picture?.isConnected).toBe(false)
})

it('waits for the place of a video, and leaves it when the video is no longer wanted', async () => {
  const { show } = openBridge()
  const place = view.page.find('stage')
  place?.remove()
  show(surfaceOf(1))
  show(null)
  if (place) view.root.append(place)
  // Long enough for several tries to find the place. The withdrawn surface must not get a video
  // although its place is back.
  await vi.advanceTimersByTimeAsync(100)
  expect(view.videos).toHaveLength(0)
  place?.remove()
  show(surfaceOf(2))
  if (place) view.root.append(place)
  // About one animation frame is enough once the place exists. Only the second surface gets a
  // video.
  await vi.advanceTimersByTimeAsync(16)
  expect(view.videos.map(({ src }) => src)).toEqual(['https://media.tavlo.test/2.mp4'])
})

it('goes on playing when only the look of the surface changes', () => {
  const { show } = openBridge()
  show(surfaceOf(1))
  show(surfaceOf(1, { fit: 'contain' }))
  // A single entry shows that the second surface changed the existing video and made no new one.
  expect(view.videos.map(({ style }) => style.objectFit)).toEqual(['contain'])
})

it('tells neither the end nor a failure as a pause', async () => {
  // The address answers 403, so the failure should be named after that status and not after media
  // error code 4.
  vi.stubGlobal('fetch', async () => new Response(null, { status: 403 }))
  const { show, command, told } = openBridge()
  show(surfaceOf(1))
  command(1, { type: 'play' })
  const [video] = view.videos
  video?.tell('loadedmetadata', LOADED)
  told.length = 0
  // Browsers fire pause just before ended. With `ended` already true it must leave no trace in the
  // log.
  video?.tell('pause', { paused: true, ended: true })
  video?.tell('ended')
  video?.tell('play', { paused: false, ended: false })
  video?.tell('error', { error: { code: 4, message: '' } })
  await vi.advanceTimersByTimeAsync(10)
  expect(told).toEqual(['1 ended', '1 play', '1 error http_403'])
})

// "chunk 4030" contains the digits 403 but is no status, so the media code is used. An expiry in
// the past turns an otherwise plain media error into auth_expired.
it.each([
  ['a refused address', { status: 403 }, null, 'http_403'],
  ['a refusal in the text', { code: 4, message: 'HTTP 403: refused' }, null, 'http_403'],
  ['another number with these digits', { code: 4, message: 'chunk 4030' }, null, 'html5_media_4'],
  ['an address that has run out', { code: 4 }, '2020-01-01T00:00:00Z', 'auth_expired'],
  ['nobody knows what', {}, null, 'html5_media_unknown'],
])('names %s', (_name, failure, expiresAt, code) => {
  expect(mediaFailureCode(failure, expiresAt)).toBe(code)
})

it('believes a video that lies the wrong way only once it has moved', () => {
  const { show, command, told } = openBridge()
  show(surfaceOf(1, { sourceSize: { width: 540, height: 960 } }))
  command(1, { type: 'play' })
  const [video] = view.videos
  video?.tell('loadedmetadata', { ...LOADED, videoWidth: 960, videoHeight: 540 })
  // Landscape contradicts the declared 540x960. The sample at 0.5 has none before it to confirm
  // the size; the one at 1 agrees with it at a later time, and only then is 960x540 told.
  video?.tell('timeupdate', { currentTime: 0.5 })
  expect(told).not.toContain('1 size 960x540')
  video?.tell('timeupdate', { currentTime: 1 })
  expect(told).toContain('1 size 960x540')
})

it('shows no video that nobody would hear of, and says so once', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { show } = openBridge(false)
  show(surfaceOf(1))
  show(surfaceOf(2))
  // Two surfaces without an owner give no video at all and a single warning.
  expect([view.videos.length, warn.mock.calls.length]).toEqual([0, 1])
})
