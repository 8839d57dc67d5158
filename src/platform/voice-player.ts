import { readerAudio, type ReaderAudioEvent } from './reader-audio'

/** What a file tells once it is ready. Times are places in the file. */
export interface VoicePlayerEvents {
  playing(timeMs: number): void
  /** After an interruption, the file has to be prepared anew. */
  paused(timeMs: number, by: 'user' | 'system' | 'interruption'): void
  progress(timeMs: number): void
  ended(): void
  failed(failure: VoicePlayerFailure): void
}

export type VoicePlayerFailure = 'broken' | 'timeout'

interface Handle {
  id: string
  isReady: boolean
  /** Ends the preparation, or once that is done, the playback. */
  fail(failure: VoicePlayerFailure | 'closed'): void
  watchdog?: ReturnType<typeof setTimeout>
}

const PREPARE_LIMIT_MS = 12_000
const PLAY_LIMIT_MS = 10_000

let lastId = 0

/** Plays a voice from a file, one at a time. What an earlier file still says is not heard. */
export function createVoicePlayer(events: VoicePlayerEvents) {
  let current: Handle | undefined

  function watch(handle: Handle, limitMs: number): void {
    clearTimeout(handle.watchdog)
    handle.watchdog = setTimeout(() => handle.fail('timeout'), limitMs)
  }

  function close(): void {
    const handle = current
    current = undefined
    if (!handle) return
    clearTimeout(handle.watchdog)
    if (!handle.isReady) handle.fail('closed')
    try {
      readerAudio.closeReaderAudio(handle.id)
    } catch {
      // Nobody listens to it any more.
    }
  }

  /** Settles when the file can be played from there, or can't. */
  function prepare(path: string, startMs: number): Promise<'ready' | 'closed' | VoicePlayerFailure> {
    close()
    lastId += 1
    const id = String(lastId)
    return new Promise((resolve) => {
      const handle: Handle = {
        id,
        isReady: false,
        fail(failure) {
          clearTimeout(handle.watchdog)
          if (!handle.isReady) resolve(failure)
          else if (failure !== 'closed') events.failed(failure)
        },
      }
      const listen = (event: ReaderAudioEvent, timeMs: number): void => {
        if (current !== handle) return
        if (event === 'ready') {
          clearTimeout(handle.watchdog)
          handle.isReady = true
          resolve('ready')
        } else if (event === 'error') handle.fail('broken')
        else hear(handle, event, timeMs)
      }
      current = handle
      watch(handle, PREPARE_LIMIT_MS)
      try {
        readerAudio.prepareReaderAudio(id, path, startMs, listen)
      } catch {
        handle.fail('broken')
      }
    })
  }

  function hear(handle: Handle, event: Exclude<ReaderAudioEvent, 'ready' | 'error'>, timeMs: number): void {
    if (event === 'progress') return events.progress(timeMs)
    if (event === 'ended') return events.ended()
    if (event === 'paused') return events.paused(timeMs, 'user')
    clearTimeout(handle.watchdog)
    if (event === 'playing') events.playing(timeMs)
    else events.paused(timeMs, event === 'interrupted' ? 'interruption' : 'system')
  }

  return {
    prepare,
    close,
    /** May throw, like `pause`. */
    play(): void {
      if (!current?.isReady) return
      watch(current, PLAY_LIMIT_MS)
      readerAudio.playReaderAudio(current.id)
    },
    pause(): void {
      if (!current?.isReady) return
      clearTimeout(current.watchdog)
      readerAudio.pauseReaderAudio(current.id)
    },
  }
}
