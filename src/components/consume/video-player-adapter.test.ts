/*
 * Checks the video player adapter against made-up playback contexts. Binding renders a surface,
 * and the tests then call its handlers as a playing video would. They compare what the contexts
 * were told, what the adapter reported to its subscriber and what it said of visible pictures,
 * each kept in a list of its own. Surface ids carry the generation, so "video-2" belongs to the
 * second binding.
 */
import { expect, it } from 'vitest'
import { createVideoPlayerAdapter, type PlaybackContext } from './video-player-adapter'
import type { FirstVisibleFrameReport, VideoSurface } from './video-surface'

const binding = { mediaId: 'rain', sourceUrl: 'https://media.tavlo.test/rain.mp4', mediaGeneration: 3, generation: 1 }

/** An adapter whose surfaces are kept, with a log of what their contexts were told and of what it reported. */
function openAdapter(abilities: ('stop' | 'seekAndPlay')[] = ['stop', 'seekAndPlay']) {
  const surfaces: (VideoSurface | null)[] = []
  const commands: string[] = []
  const events: string[] = []
  const seen: string[] = []

  function createContext(surfaceId: string): PlaybackContext {
    // Without seconds, join leaves a space at the end, which trim takes off: "video-1 play", but
    // "video-1 seek 30".
    const order = (name: string) => (seconds?: number) =>
      void commands.push([surfaceId, name, seconds].join(' ').trim())
    commands.push(`${surfaceId} opened`)
    // An ability that isn't listed is missing from the context, not a function that does nothing.
    const extra = Object.fromEntries(abilities.map((name) => [name, order(name)]))
    return { play: order('play'), pause: order('pause'), seek: order('seek'), ...extra }
  }

  const adapter = createVideoPlayerAdapter({
    surfaceIdPrefix: 'video',
    renderSurface: (surface) => surfaces.push(surface),
    createContext,
    onVisibleFrame: ({ generation }) => seen.push(`picture ${generation}`),
    onFirstVisibleFrame: ({ surfaceId }) => seen.push(`report of ${surfaceId}`),
  })
  // The media is taken out and the remaining values are joined in the order of their keys, so "1
  // progress 3 60 3" reads position, length, buffer end.
  adapter.subscribe(({ type, generation, mediaId: _mediaId, ...detail }) =>
    events.push(`${generation} ${type} ${Object.values(detail).join(' ')}`.trim()),
  )
  const bind = (generation: number): VideoSurface => {
    adapter.bind({ ...binding, generation })
    // Works only because the surface is rendered before bind returns.
    const surface = surfaces.at(-1)
    if (!surface) throw new Error('nothing is shown')
    return surface
  }
  return { adapter, bind, surfaces, commands, events, seen }
}

const at = (currentTime: unknown, duration?: unknown, bufferedUntil?: unknown) => ({
  detail: { currentTime, duration, bufferedUntil },
})

it('commands the surface of the present source, and stops the one before it', () => {
  const { adapter, bind, surfaces, commands } = openAdapter()
  // Nothing is bound yet, so this leaves no line in the log; neither does the play after
  // unbinding.
  adapter.play()
  expect(bind(1)).toMatchObject({ surfaceId: 'video-1', mediaGeneration: 3 })
  adapter.play()
  adapter.pause()
  bind(2)
  adapter.seek(30, true)
  adapter.unbind()
  adapter.play()
  expect(commands).toEqual([
    'video-1 opened',
    'video-1 play',
    'video-1 pause',
    'video-1 stop',
    'video-2 opened',
    'video-2 seekAndPlay 30',
    'video-2 stop',
  ])
  expect(surfaces.map((surface) => surface?.surfaceId)).toEqual(['video-1', 'video-2', undefined])
})

it('makes do with a surface that can only play, pause and seek', () => {
  // Without "stop" a surface is paused, and without "seekAndPlay" it is sent to the place and then
  // played. The targets -1 and infinity reach no surface.
  const { adapter, bind, commands } = openAdapter([])
  bind(1)
  adapter.seek(-1)
  adapter.seek(Number.POSITIVE_INFINITY, true)
  adapter.seek(30, true)
  adapter.dispose()
  expect(commands).toEqual(['video-1 opened', 'video-1 seek 30', 'video-1 play', 'video-1 pause'])
})

it('tells the first frame once, whoever notices it first', () => {
  const { bind, events } = openAdapter()
  const { handlers } = bind(1)
  // A length that arrives at 3 doesn't count as a frame, nor does time 0. The first time update
  // past 0 does, so the frame presented at 0.3 adds nothing.
  handlers.durationChange(at(3, 60))
  handlers.timeUpdate(at(0, Number.NaN, 'much'))
  handlers.timeUpdate(at(0.2, 60, 0.1))
  handlers.framePresented(0.3)
  expect(events.splice(0)).toEqual([
    '1 progress 3 60 3',
    '1 progress 0 0 0',
    '1 progress 0.2 60 0.2',
    '1 first-frame 0.2',
  ])
  // A new binding tells its own first frame, and a time below 0 becomes 0.
  bind(2).handlers.framePresented(-0.04)
  expect(events).toEqual(['2 first-frame 0'])
})

it('passes on a position only where there is one', () => {
  const { bind, events } = openAdapter()
  const { handlers } = bind(1)
  handlers.waiting(12)
  handlers.waiting({ type: 'waiting' })
  handlers.error({ detail: { errMsg: 'HTTP 403' } }, 12)
  handlers.error({})
  expect(events).toEqual(['1 buffering 12', '1 buffering', '1 failed http_403 12', '1 failed video_error'])
})

it('lets a replaced surface report under its own number, and a disposed one no more', () => {
  const { adapter, bind, events } = openAdapter()
  const [first, second] = [bind(1), bind(2)]
  // The adapter passes this on under number 1; the controller is what drops reports of an older
  // binding.
  first.handlers.pause()
  adapter.dispose()
  second.handlers.play()
  expect(events).toEqual(['1 paused'])
  expect(() => adapter.bind(binding)).toThrow('video player adapter is disposed')
})

it('says once that a picture can be seen, and only of the surface that is shown', () => {
  const { bind, seen } = openAdapter()
  const [first, second] = [bind(1), bind(2)]
  const reportOf = ({ surfaceId, mediaId, generation }: VideoSurface) =>
    ({ surfaceId, mediaId, generation }) as FirstVisibleFrameReport
  first.handlers.firstVisibleFrame(reportOf(first))
  second.handlers.firstVisibleFrame(reportOf(first))
  // A report with another surface id is passed on but makes no picture. The right one, sent twice,
  // is passed on twice and makes one.
  second.handlers.firstVisibleFrame({ ...reportOf(second), surfaceId: 'other' })
  second.handlers.firstVisibleFrame(reportOf(second))
  second.handlers.firstVisibleFrame(reportOf(second))
  expect(seen).toEqual(['report of video-1', 'report of other', 'picture 2', 'report of video-2', 'report of video-2'])
})

it.each([
  [{ mediaId: ' ', generation: 0 }, 'video binding mediaId is required'],
  [{ sourceUrl: '' }, 'video binding sourceUrl is required'],
  [{ generation: 1.5 }, 'video binding generation must be a positive safe integer'],
])('refuses the source %o', (changes, message) => {
  expect(() => openAdapter().adapter.bind({ ...binding, ...changes })).toThrow(message)
})
