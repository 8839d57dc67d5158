import { SILENCE } from './element-audio'
import { createVideo, playWithSound } from './video-sound'

/**
 * "paused" was asked for; "stopped" is the system's own doing, for a call or another app. "progress" comes several times a
 * second while it plays.
 */
export type AudioPlayerEvent = 'ready' | 'playing' | 'waiting' | 'progress' | 'paused' | 'stopped' | 'ended' | 'failed'

/** One sound, beside any others. */
export interface AudioPlayer {
  play(): void
  pause(): void
  seek(seconds: number): void
  positionSeconds(): number
  /** 0 while it isn't known. */
  durationSeconds(): number
  /** Nothing is heard of it afterwards. */
  destroy(): void
}

interface Sound {
  url: string
  startSeconds?: number
  listener(event: AudioPlayerEvent): void
}

let woken: HTMLMediaElement | undefined

/** Where a browser refuses sound until somebody touches the page, only a `<video>` may play without it. */
function createElement(): HTMLMediaElement {
  const video = createVideo()
  video.playsInline = true
  return video
}

/** Call it inside the tap that asks for a sound which comes later: some browsers refuse it otherwise. */
export function wakeAudioPlayer(): void {
  if (woken || typeof Audio === 'undefined') return
  woken = createElement()
  woken.src = SILENCE
  woken.play().catch(() => undefined)
}

function takeElement(): HTMLMediaElement {
  const element = woken ?? createElement()
  woken = undefined
  return element
}

/** Undefined where there are no sounds. */
export function createAudioPlayer({ url, startSeconds = 0, listener }: Sound): AudioPlayer | undefined {
  if (typeof Audio === 'undefined') return undefined
  const audio = takeElement()
  const events = new AbortController()
  let isPlayWanted = false

  const on = (type: keyof HTMLMediaElementEventMap, act: () => void): void =>
    audio.addEventListener(type, act, { signal: events.signal })
  on('loadedmetadata', () => {
    if (startSeconds > 0) audio.currentTime = startSeconds
  })
  on('canplay', () => listener('ready'))
  on('playing', () => listener('playing'))
  on('waiting', () => listener('waiting'))
  on('timeupdate', () => !audio.paused && listener('progress'))
  on('ended', () => audio.ended && listener('ended'))
  on('error', () => listener('failed'))
  on('pause', () => {
    // A sound that has come to its end pauses as well.
    if (audio.paused && !audio.ended) listener(isPlayWanted ? 'stopped' : 'paused')
  })
  audio.src = url

  return {
    play(): void {
      isPlayWanted = true
      playWithSound(audio).catch((error: unknown) => {
        const isReplaced = error instanceof DOMException && error.name === 'AbortError'
        if (!isReplaced && !events.signal.aborted) listener('failed')
      })
    },
    pause(): void {
      isPlayWanted = false
      audio.pause()
    },
    seek: (seconds) => void (audio.currentTime = seconds),
    positionSeconds: () => audio.currentTime,
    durationSeconds: () => (Number.isFinite(audio.duration) ? audio.duration : 0),
    destroy(): void {
      events.abort()
      audio.pause()
      audio.removeAttribute('src')
      audio.load()
    },
  }
}
