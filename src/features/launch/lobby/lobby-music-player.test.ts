/*
 * Tests the lobby player against fake sounds that record what they are told and let a test raise
 * their events by hand. The helper open() starts a player and collects its sounds in the order
 * they are made, so index 0 is the music and 1 the crowd. After a failure the next pair follows at
 * 2 and 3.
 */
import { expect, it, vi } from 'vitest'
import type { MixedSoundEvent } from '@/platform/mixed-sound'
import { createLobbyMusicPlayer } from './lobby-music-player'

function createFakeSound(say: (event: MixedSoundEvent) => void) {
  // The methods are added to this same object, so a test can read or change a field and the player
  // sees it.
  const heard = { volume: 1, url: '', isPlaying: false, left: 40_000, isGone: false }
  return Object.assign(heard, {
    say,
    // Without an address it goes on with the last one, which is how the player resumes.
    play(url = heard.url) {
      heard.url = url
      heard.isPlaying = true
    },
    pause: () => void (heard.isPlaying = false),
    // Ignores the fade time, so tests see the target volume at once.
    setVolume: (volume: number) => void (heard.volume = volume),
    remainingMs: () => heard.left,
    destroy: () => void (heard.isGone = true),
  })
}

function open() {
  const sounds: ReturnType<typeof createFakeSound>[] = []
  const createSound = (listener: (event: MixedSoundEvent) => void) => {
    const sound = createFakeSound(listener)
    sounds.push(sound)
    return sound
  }
  const soundAt = (index: number) => {
    const sound = sounds[index]
    if (!sound) throw new Error('no such sound')
    return sound
  }
  const told = { onPlaying: vi.fn<(isPlaying: boolean) => void>(), onTrack: vi.fn(), onError: vi.fn() }
  const player = createLobbyMusicPlayer({ createSound, ...told })
  player.start()
  return { player, sounds, soundAt, told }
}

it('lets one piece fade into the other, each as loud as it should be', () => {
  const { soundAt, told } = open()
  const music = soundAt(0)
  expect([music.volume, music.url]).toEqual([0, expect.stringContaining('calm')])
  music.say('playing')
  expect(music.volume).toBe(0.5)
  // Less than the 700 ms of a fade, so the next progress event starts one.
  music.left = 600
  music.say('progress')
  expect(music.volume).toBe(0)
  music.say('ended')
  expect([music.volume, music.url]).toEqual([0, expect.stringContaining('anticipation')])
  music.say('playing')
  expect(music.volume).toBe(0.21)
  expect(told.onTrack).toHaveBeenLastCalledWith('期待时刻')
})

it('tells of a sound that fails once, and tries again with new players', () => {
  const { player, sounds, soundAt, told } = open()
  soundAt(1).say('failed')
  // The first failure has already turned the player off, so this one isn't told again.
  soundAt(0).say('failed')
  expect([told.onError.mock.calls.length, sounds.map((sound) => sound.isGone)]).toEqual([1, [true, true]])
  player.start()
  // Two destroyed sounds and two new ones.
  expect(sounds).toHaveLength(4)
  expect(soundAt(2)).toMatchObject({ isPlaying: true, url: soundAt(0).url })
})

it('stays silent when a sound begins after it was turned off, and begins again where a call has stopped it', () => {
  const { player, sounds, soundAt, told } = open()
  player.pause()
  soundAt(0).say('playing')
  // The false comes from pause(); the late "playing" event is ignored.
  expect(told.onPlaying).toHaveBeenLastCalledWith(false)
  player.start()
  soundAt(0).say('playing')
  soundAt(0).say('stopped')
  // The music alone was stopped, yet the crowd has to fall silent with it.
  expect([told.onPlaying.mock.lastCall, soundAt(1).isPlaying]).toEqual([[false], false])
  player.start()
  expect(sounds.map((sound) => sound.isPlaying)).toEqual([true, true])
})

// 57.6 is rounded to 58, and 58% of 0.35 is 0.203. Values outside 0 to 100 are clamped, while NaN
// changes nothing and leaves the opening 30%, or 0.105.
it.each([
  [57.6, 0.203],
  [140, 0.35],
  [-5, 0],
  [Number.NaN, 0.105],
])('keeps the crowd within its limits at %s percent', (percent, volume) => {
  const { player, soundAt } = open()
  player.setCrowdVolume(percent)
  expect(soundAt(1).volume).toBeCloseTo(volume)
})
