import type { ReaderAudioListener, ReaderAudioModule } from './shell'

interface Playing {
  id: string
  listener: ReaderAudioListener
  startMs: number
  isPlayWanted: boolean
}

/** Anything that a browser can start: a hundredth of a second without a sound. */
export const SILENCE = `data:audio/wav;base64,UklGRnQAAABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YVAAAACA${'gICA'.repeat(26)}gA==`

/** Plays one file after the other on one element: browsers let a sound begin by itself only where a tap has begun one. */
export function createElementAudio(audio: HTMLAudioElement): ReaderAudioModule & { wake(): void } {
  let playing: Playing | undefined

  const timeMs = (): number => Math.round(audio.currentTime * 1000)
  const say = (event: Parameters<ReaderAudioListener>[0]): void => playing?.listener(event, timeMs())
  const find = (id: string): Playing | undefined => (playing?.id === id ? playing : undefined)

  audio.addEventListener('loadedmetadata', () => {
    if (playing && playing.startMs > 0) audio.currentTime = playing.startMs / 1000
    say('ready')
  })
  audio.addEventListener('playing', () => say('playing'))
  audio.addEventListener('timeupdate', () => !audio.paused && say('progress'))
  audio.addEventListener('ended', () => say('ended'))
  audio.addEventListener('error', () => say('error'))
  audio.addEventListener('pause', () => {
    // A file that has come to its end pauses as well, and a late event may speak of an earlier file.
    if (audio.paused && !audio.ended) say(playing?.isPlayWanted ? 'system-paused' : 'paused')
  })

  function close(): void {
    playing = undefined
    audio.pause()
  }

  return {
    /** Call it inside the tap that asks for sound which comes later. */
    wake(): void {
      if (playing) return
      audio.src = SILENCE
      audio.play().catch(() => undefined)
    },
    prepareReaderAudio(id, path, startMs, listener) {
      close()
      playing = { id, listener, startMs, isPlayWanted: false }
      audio.src = path
      audio.load()
    },
    playReaderAudio(id) {
      const own = find(id)
      if (!own) return
      own.isPlayWanted = true
      audio.play().catch((error: unknown) => {
        const reason = error instanceof DOMException ? error.name : ''
        if (reason === 'AbortError' || playing !== own) return
        // A browser that wants a tap first.
        say(reason === 'NotAllowedError' ? 'system-paused' : 'error')
      })
    },
    pauseReaderAudio(id) {
      const own = find(id)
      if (!own) return
      own.isPlayWanted = false
      audio.pause()
    },
    closeReaderAudio(id) {
      if (find(id)) close()
    },
  }
}
