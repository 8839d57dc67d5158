/*
 * Plays two pieces of music in turn over a crowd sound, and reports the playing state, the title
 * and failures through callbacks. The sounds are made at the first start and kept through pauses.
 * Their events drive the rest: "playing" raises the music, "progress" fades it near its end and
 * "ended" brings the other piece.
 */
import type { createMixedSound, MixedSound, MixedSoundEvent } from '@/platform/mixed-sound'

const folder = '/static/launch/premiere-v3'
export const LOBBY_MUSIC_TRACKS = [
  { title: '舒缓叙事', url: `${folder}/lobby-bgm-calm.mp3`, volume: 0.5 },
  { title: '期待时刻', url: `${folder}/lobby-bgm-anticipation.mp3`, volume: 0.21 },
] as const
const CROWD_URL = `${folder}/lobby-crowd.mp3`
const LOUDEST_CROWD = 0.35
export const QUIET_CROWD_PERCENT = 30
const FADE_MS = 700

interface LobbyMusicPorts {
  createSound: typeof createMixedSound
  onPlaying(isPlaying: boolean): void
  onTrack(title: string): void
  onError(): void
}

/** Two pieces that take turns, over the talk of the people who wait. */
export function createLobbyMusicPlayer({ createSound, onPlaying, onTrack, onError }: LobbyMusicPorts) {
  let sounds: { music: MixedSound; crowd: MixedSound } | undefined
  // Whether sound should be heard now. Events that arrive while it is false are dropped.
  let isWanted = false
  let isFadingOut = false
  let track: (typeof LOBBY_MUSIC_TRACKS)[number] = LOBBY_MUSIC_TRACKS[0]
  let crowdPercent = QUIET_CROWD_PERCENT

  const crowdVolume = (): number => (crowdPercent / 100) * LOUDEST_CROWD

  function pause(): void {
    isWanted = false
    sounds?.music.pause()
    sounds?.crowd.pause()
    onPlaying(false)
  }

  function close(): void {
    sounds?.music.destroy()
    sounds?.crowd.destroy()
    sounds = undefined
  }

  /** A player that has failed refuses ever after: the next start makes new ones. */
  function fail(): void {
    // Both sounds may fail, but the first failure clears isWanted, so one error is told.
    if (!isWanted) return
    pause()
    close()
    onError()
  }

  function hearMusic(event: MixedSoundEvent): void {
    if (!isWanted || !sounds) return
    if (event === 'playing') {
      isFadingOut = false
      onPlaying(true)
      sounds.music.setVolume(track.volume, FADE_MS)
    } else if (event === 'progress') fadeOutInTime(sounds.music)
    else if (event === 'ended') playNext(sounds.music)
    else hearEither(event)
  }

  function fadeOutInTime(music: MixedSound): void {
    const remainingMs = music.remainingMs()
    // Progress comes repeatedly, so the flag keeps a fade from starting over. With 600 ms left the
    // fade takes 600, not 700.
    if (isFadingOut || remainingMs === undefined || remainingMs > FADE_MS) return
    isFadingOut = true
    music.setVolume(0, remainingMs)
  }

  function playNext(music: MixedSound): void {
    track = LOBBY_MUSIC_TRACKS[track === LOBBY_MUSIC_TRACKS[0] ? 1 : 0]
    onTrack(track.title)
    // The new piece starts silent and is raised at its "playing" event, which also clears the
    // fading flag.
    music.setVolume(0)
    music.play(track.url)
  }

  function hearEither(event: MixedSoundEvent): void {
    // The crowd's other events, such as "playing", have no effect.
    if (event === 'failed') fail()
    else if (event === 'stopped' && isWanted) pause()
  }

  return {
    start(): void {
      if (isWanted) return
      isWanted = true
      // Read before the sounds are made. New ones need an address; kept ones resume without it.
      const isNew = !sounds
      try {
        sounds ??= { music: createSound(hearMusic), crowd: createSound(hearEither, true) }
        sounds.music.setVolume(0)
        sounds.crowd.setVolume(crowdVolume())
        sounds.music.play(isNew ? track.url : undefined)
        sounds.crowd.play(isNew ? CROWD_URL : undefined)
      } catch {
        fail()
      }
    },
    pause,
    setCrowdVolume(percent: number): void {
      // Min and max would let NaN through to the volume.
      if (!Number.isFinite(percent)) return
      crowdPercent = Math.min(100, Math.max(0, Math.round(percent)))
      sounds?.crowd.setVolume(crowdVolume())
    },
    destroy(): void {
      // Cleared first, so events raised by the closing are ignored. Unlike pause, this doesn't
      // call onPlaying.
      isWanted = false
      close()
    },
  }
}
