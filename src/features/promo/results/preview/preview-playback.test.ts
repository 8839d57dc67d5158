/*
 * Runs the player in an effect scope without a real video: the tests call the surface's handlers
 * as the video would, and read the last command that the player gave. The source is a shared ref,
 * so changing it swaps the video. A tick is awaited after each start, because play is commanded
 * only then.
 */
import { effectScope, nextTick, shallowRef, type EffectScope } from 'vue'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { usePreviewPlayback } from './preview-playback'

let scope: EffectScope
let player: ReturnType<typeof usePreviewPlayback>
const source = shallowRef('')
beforeEach(async () => {
  scope = effectScope()
  source.value = 'https://media.test/1.mp4'
  player = scope.run(() => usePreviewPlayback(() => source.value))!
  await nextTick()
})
afterEach(() => scope.stop())

/**
 * Looked up anew at each use, since another source brings other handlers. A test that needs the
 * old ones keeps them.
 */
const video = () => player.surface.value!.handlers
const told = () => [player.command.value?.type, player.command.value?.positionSeconds]
const tellTime = (currentTime: number) => video().timeUpdate({ detail: { currentTime, duration: 30 } })

it('begins by itself, and again at its start once it has ended', () => {
  expect(told()).toEqual(['play', undefined])
  tellTime(29.8)
  video().ended()
  // The last time told was 29.8, and the end moves the position to the full 30.
  expect(player.playback.value).toMatchObject({ isEnded: true, positionSeconds: 30 })
  player.toggle()
  expect(told()).toEqual(['play', 0])
})

it('waits for a tap within a page, also with the next address', async () => {
  const quiet = scope.run(() => usePreviewPlayback(() => source.value, { startsByItself: false }))!
  await nextTick()
  source.value = 'https://media.test/2.mp4'
  // The new address starts the player again, and the option holds for that start too.
  await nextTick()
  expect(quiet.command.value?.type).not.toBe('play')
  quiet.toggle()
  expect(quiet.command.value?.type).toBe('play')
  // Its page is left while it loads.
  quiet.pause()
  // Nothing has reported that it plays yet, so pausing must work on what was merely told to play.
  expect(quiet.command.value?.type).toBe('pause')
})

it('plays again from its start after a finger has dragged it to its end', () => {
  tellTime(4)
  player.scrub(30)
  // Dragging moves the finger's mark and leaves the position at 4 until seek() is called.
  expect([player.scrubSeconds.value, player.playback.value.positionSeconds]).toEqual([30, 4])
  player.seek(30)
  expect([player.playback.value.isEnded, told()]).toEqual([true, ['seek', 30]])
  player.toggle()
  expect(told()).toEqual(['play', 0])
})

// A refused start keeps the surface and the position of 4, so a tap goes on from there. A real
// failure binds a new surface and begins at 0.
it.each([
  ['waits for a tap where the phone wants one', 'html5_play_rejected', false],
  ['begins anew after a failure', 'network', true],
])('%s', async (_name, errCode, isFailure) => {
  tellTime(4)
  const before = player.surface.value
  video().error({ detail: { errCode } })
  expect(player.playback.value.hasFailed).toBe(isFailure)
  player.toggle()
  await nextTick()
  expect([player.surface.value !== before, told()[0]]).toEqual([isFailure, 'play'])
  expect(player.playback.value.positionSeconds).toBe(isFailure ? 0 : 4)
})

it('hears nothing of the video before', async () => {
  // Kept from before the change, so that its late events can be sent after the new video is bound.
  const old = video()
  source.value = 'https://media.test/2.mp4'
  await nextTick()
  old.play()
  old.timeUpdate({ detail: { currentTime: 20, duration: 30 } })
  expect(player.playback.value).toMatchObject({ isPlaying: false, positionSeconds: 0 })
})
