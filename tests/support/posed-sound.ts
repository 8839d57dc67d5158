import type { AudioPlayerEvent, createAudioPlayer } from '@/platform/audio-player'

const STEP_MS = 250

interface Sound {
  url: string
  /** What has been heard of it. */
  from: number
  to: number
}

/** Sounds that play on the test's clock. `secondsOf` gives the length of what stands at an address, 0 if nothing does. */
export function createPosedSounds(secondsOf: (url: string) => number, startMs = 300) {
  const heard: Sound[] = []
  let playing: { tell(event: AudioPlayerEvent): void } | undefined

  const createContext: typeof createAudioPlayer = ({ url, startSeconds = 0, listener }) => {
    const sound: Sound = { url, from: startSeconds, to: startSeconds }
    let timer: ReturnType<typeof setTimeout> | undefined
    const own = {
      tell(event: AudioPlayerEvent): void {
        clearTimeout(timer)
        listener(event)
      },
    }
    function start(): void {
      const seconds = secondsOf(url)
      if (seconds === 0) return own.tell('failed')
      heard.push(sound)
      timer = setInterval(() => {
        sound.to = Math.min(seconds, sound.to + STEP_MS / 1000)
        if (sound.to < seconds) listener('progress')
        else own.tell('ended')
      }, STEP_MS)
      listener('playing')
    }
    playing = own
    return {
      play: () => void (timer = setTimeout(start, startMs)),
      pause: () => clearTimeout(timer),
      seek: (seconds) => void (sound.to = seconds),
      positionSeconds: () => sound.to,
      durationSeconds: () => secondsOf(url),
      destroy: () => clearTimeout(timer),
    }
  }

  return {
    createContext,
    heard,
    /** As a call does, or a broken file. */
    interrupt: (event: 'stopped' | 'failed') => playing?.tell(event),
  }
}
