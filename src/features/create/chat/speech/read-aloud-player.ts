import { createVoicePlaybackController, type VoicePlaybackError } from '../voice-message-playback'
import { downloadVoice, type VoiceDownload } from './download-voice'

/** Why a piece of speech wasn't heard to its end. "stopped": somebody else speaks, such as a caller. */
export type SpeechFailure = VoicePlaybackError['code'] | 'stopped'

export type ReadAloudPlayer = ReturnType<typeof createReadAloudPlayer>

/** With these the next try may succeed. */
const RETRYABLE_DOWNLOAD_STATUSES = [408, 429, 500, 502, 503, 504]

/** Plays pieces of speech, one after the other. */
export function createReadAloudPlayer() {
  const ahead = createDownloadAhead()
  const playback = createVoicePlaybackController(ahead.download)

  return {
    /** Settles when the piece has ended, with what went wrong. It never settles once the player is stopped. */
    play(url: string, onPlay: () => void): Promise<SpeechFailure | undefined> {
      return new Promise((resolve) => {
        const callbacks = {
          onPlay,
          onPaused: () => resolve('stopped'),
          onEnded: () => resolve(undefined),
          onError: (error: VoicePlaybackError) => resolve(speechFailureOf(error)),
        }
        void playback.start({ url, callbacks })
      })
    },
    /** Fetches what is going to be played next. */
    prepare: ahead.prepare,
    stop(): void {
      playback.stop()
      ahead.drop()
    },
  }
}

function speechFailureOf({ code, httpStatus = 0 }: VoicePlaybackError): SpeechFailure {
  return RETRYABLE_DOWNLOAD_STATUSES.includes(httpStatus) ? 'download_failed' : code
}

function createDownloadAhead() {
  let next: { url: string; ending: AbortController; loaded: Promise<VoiceDownload> } | undefined

  function drop(): void {
    const unused = next
    next = undefined
    unused?.ending.abort()
    void unused?.loaded.then((loaded) => loaded.ok && loaded.file.remove())
  }

  return {
    drop,
    prepare(url: string): void {
      if (next?.url === url) return
      drop()
      const ending = new AbortController()
      next = { url, ending, loaded: downloadVoice(url, ending.signal) }
    },
    download(url: string, signal: AbortSignal): Promise<VoiceDownload> {
      if (next?.url !== url) return downloadVoice(url, signal)
      const { ending, loaded } = next
      next = undefined
      signal.addEventListener('abort', () => ending.abort(), { once: true })
      return loaded
    },
  }
}
