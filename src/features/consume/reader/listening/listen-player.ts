import { readerAudio, type ReaderAudioEvent } from '@/platform/reader-audio'

/** What a file tells once it is ready. Times are places in the file. */
export interface ListenPlayerEvents {
  playing(timeMs: number): void
  /** After an interruption, the file has to be prepared anew. */
  paused(timeMs: number, by: 'user' | 'system' | 'interruption'): void
  progress(timeMs: number): void
  ended(): void
  failed(): void
}

interface Handle {
  id: string
  isReady: boolean
  /** Fails the preparation, or once that is done, the playback. */
  fail(message: string): void
  watchdog?: ReturnType<typeof setTimeout>
}

const PREPARE_LIMIT_MS = 12_000
const PLAY_LIMIT_MS = 10_000

let lastId = 0

/** Plays one file at a time. What an earlier one still says is not heard. */
export function createListenPlayer(events: ListenPlayerEvents) {
  let current: Handle | undefined

  function watch(handle: Handle, limitMs: number): void {
    clearTimeout(handle.watchdog)
    handle.watchdog = setTimeout(() => handle.fail('audio_player_unavailable'), limitMs)
  }

  function close(): void {
    const handle = current
    current = undefined
    if (!handle) return
    clearTimeout(handle.watchdog)
    if (!handle.isReady) handle.fail('audio_player_cancelled')
    readerAudio.closeReaderAudio(handle.id)
  }

  /** Settles when the file can be played from there. */
  function prepare(path: string, startMs: number): Promise<void> {
    close()
    lastId += 1
    const id = String(lastId)
    return new Promise((resolve, reject) => {
      const handle: Handle = {
        id,
        isReady: false,
        fail(message) {
          clearTimeout(handle.watchdog)
          if (handle.isReady) events.failed()
          else reject(new Error(message))
        },
      }
      current = handle
      watch(handle, PREPARE_LIMIT_MS)
      readerAudio.prepareReaderAudio(id, path, startMs, (event, timeMs) => {
        if (current !== handle) return
        if (event === 'ready') {
          clearTimeout(handle.watchdog)
          handle.isReady = true
          resolve()
        } else if (event === 'error') handle.fail('audio_player_unavailable')
        else hear(handle, event, timeMs)
      })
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
