/*
 * Plays the part of the video element and the audio element against a stage player. The video
 * tests bind a film, call the handlers that the surface offers, and compare the snapshot with what
 * should be believed of those reports. Time is faked, because the player weighs a reported
 * position against the time since its seek.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPremiereStagePlayer, type StageSource } from './stage-player'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const film = { premiereId: 'p1', programItemId: 'item-1', mediaId: 'film-1', mediaGeneration: 1, deliveryId: 'd1' }
const video: StageSource = { kind: 'video', sourceUrl: 'https://media.test/a.mp4' }

function openPlayer() {
  const player = createPremiereStagePlayer('stage')
  const at = (currentTime: number) => ({ detail: { currentTime, duration: 60 } })
  return {
    player,
    /** The video shows this second. */
    show(second: number): void {
      // The handlers are fetched anew at each call, so that the reports go to the film that is
      // bound at that moment.
      const handlers = player.surface.value?.handlers
      handlers?.play()
      handlers?.framePresented(second)
      handlers?.timeUpdate(at(second))
    },
    seen: () => {
      const { state, firstFrameObserved, positionSeconds } = player.snapshot.value
      return [state, firstFrameObserved, positionSeconds]
    },
  }
}

it('begins where it is told, also on a phone that begins a film where it likes', () => {
  const { player, show, seen } = openPlayer()
  player.bind(film, video, 42)
  expect(player.surface.value?.sourceOptions).toMatchObject({ startAtSeconds: 42 })
  player.surface.value?.handlers.ready()
  show(0)
  expect(seen()).toEqual(['buffering', false, 0])
  // The first picture was at 0, far from 42, so the player seeks by itself and calls the film
  // buffering until 42 is shown.
  expect(player.command.value).toMatchObject({ type: 'play', positionSeconds: 42 })
  show(42)
  expect(seen()).toEqual(['playing', true, 42])
})

it('takes no place for the one it seeks that a video tells late', async () => {
  const { player, show, seen } = openPlayer()
  player.bind(film, video, 0)
  player.surface.value?.handlers.ready()
  show(10)
  player.seek(16)
  await vi.advanceTimersByTimeAsync(200)
  // After 0.2 seconds, 10.2 is just where the film would be had it never left 10, so it isn't
  // taken for an arrival. The first frame was seen before the seek and stays so.
  show(10.2)
  expect(seen()).toEqual(['buffering', true, 10.2])
  await vi.advanceTimersByTimeAsync(2800)
  show(16)
  expect(seen()).toEqual(['playing', true, 16])
})

it('hears nothing of a film that was replaced or ended', () => {
  const { player, seen } = openPlayer()
  player.bind(film, video, 0)
  // Handlers kept from the first film stand for events that its element sends after the second was
  // bound.
  const old = player.surface.value?.handlers
  player.bind({ ...film, mediaId: 'film-2' }, video, 0)
  old?.ready()
  old?.error({ detail: { errCode: 'html5_network' } })
  expect(seen()).toEqual(['preparing', false, 0])
  player.unbind()
  expect([player.surface.value, player.snapshot.value.identity]).toEqual([null, null])
})

it('plays a sound from where it is told, and says where there are none', () => {
  const { player } = openPlayer()
  const sound: StageSource = { kind: 'audio', sourceUrl: 'https://media.test/a.mp3' }
  const elements: HTMLAudioElement[] = []
  // The player makes its audio element itself, so the mocked `play` is where the test gets hold of
  // it.
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async function (this: HTMLAudioElement) {
    elements.push(this)
  })
  player.bind(film, sound, 7)
  elements[0]?.dispatchEvent(new Event('loadedmetadata'))
  elements[0]?.dispatchEvent(new Event('playing'))
  expect([play.mock.calls.length, elements[0]?.currentTime]).toEqual([1, 7])
  expect(player.snapshot.value).toMatchObject({ state: 'audio-playing', audioBound: true, positionSeconds: 7 })
  // Without an `Audio` constructor no sound can be made, and the snapshot has to give the reason.
  vi.stubGlobal('Audio', undefined)
  player.bind(film, sound, 0)
  expect(player.snapshot.value.unavailableReason).toBe('audio_context_unavailable')
})
