/*
 * Plays posed sounds through the ceremony player and checks the statuses it tells and the stretch
 * that was heard. Time is faked, so loading delays, playing and giving up are all counted in
 * milliseconds. The helper joins the player to the sounds and collects its statuses.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPosedSounds } from '../../../../../tests/support/posed-sound'
import { ceremonyAudioPercent, createCeremonyAudioPlayer, type CeremonyAudioOptions } from './ceremony-audio'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const PREMIERE = { premiereId: 'p1', outputKind: 'opening' } as const

function open(options: CeremonyAudioOptions = {}, startMs = 300) {
  // Sounds last 10 seconds, except the broken one, and begin startMs after they are asked for.
  const sounds = createPosedSounds((url) => (url === 'broken' ? 0 : 10), startMs)
  const player = createCeremonyAudioPlayer({ createContext: sounds.createContext, ...options })
  const told: string[] = []
  player.subscribe(({ outputKind, status }) => {
    const line = `${outputKind} ${status}`
    // Repeats are dropped, so the list holds changes of status and not every report of the
    // position.
    if (told.at(-1) !== line) told.push(line)
  })
  return { player, sounds, told }
}

it('plays a speech from where it was left to its end', async () => {
  const { player, told, sounds } = open()
  void player.play({ ...PREMIERE, audioUrl: 'speech', startAtSeconds: 4 })
  // After 300 ms of loading, some 3 seconds are played from second 4 on: 7 of 10 gives 70 percent.
  await vi.advanceTimersByTimeAsync(3400)
  expect(ceremonyAudioPercent(player.getSnapshot())).toBe(70)
  await vi.advanceTimersByTimeAsync(9000)
  expect(told).toEqual(['opening loading', 'opening playing', 'opening ended'])
  expect(sounds.heard).toEqual([{ url: 'speech', from: 4, to: 10 }])
  expect(ceremonyAudioPercent(player.getSnapshot())).toBe(100)
})

it('lets only the last of two tracks sound', async () => {
  const addresses: ((url: string) => void)[] = []
  const { player, told, sounds } = open({
    resolveAudioUrl: () => new Promise((resolve) => void addresses.push(resolve)),
  })
  void player.play(PREMIERE)
  void player.play({ premiereId: 'p1', outputKind: 'credits' })
  // Both addresses arrive after the second play call, the outdated one first. It must not start a
  // sound.
  for (const [index, resolve] of addresses.entries()) resolve(`track ${index + 1}`)
  await vi.advanceTimersByTimeAsync(1000)
  expect(sounds.heard.map(({ url }) => url)).toEqual(['track 2'])
  player.stop()
  // Longer than the track would last, to show that nothing is told after idle.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(told).toEqual(['opening loading', 'credits loading', 'credits playing', 'null idle'])
})

// The numbers are the wait before the check and, in one row, the delay before the sound begins.
// There it would take 60 seconds, and the player has given up by 8. The last row gives no address,
// so the rejecting resolver is asked.
it.each([
  ['there is no address', { audioUrl: null }, 0],
  ['nothing stands at it', { audioUrl: 'broken' }, 300],
  ['it never begins', { audioUrl: 'speech' }, 8000, 60_000],
  ['the premiere is unknown', { audioUrl: 'speech', premiereId: ' ' }, 0],
  ['the address can’t be read', {}, 0],
])('is unavailable when %s', async (_, changes, afterMs, startMs = 300) => {
  const { player } = open({ resolveAudioUrl: () => Promise.reject(new Error('offline')) }, startMs)
  void player.play({ ...PREMIERE, ...changes })
  await vi.advanceTimersByTimeAsync(afterMs)
  expect(player.getSnapshot().status).toBe('unavailable')
})

it('knows what was heard when a call takes the sound away', async () => {
  const { player, sounds } = open()
  void player.play({ ...PREMIERE, audioUrl: 'speech' })
  // 300 ms of loading and 5 seconds of sound; that position must outlast the interruption.
  await vi.advanceTimersByTimeAsync(5300)
  sounds.interrupt('stopped')
  expect(player.getSnapshot()).toMatchObject({ status: 'unavailable', positionSeconds: 5 })
})
