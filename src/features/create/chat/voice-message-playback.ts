/*
 * Plays a voice recording by downloading it to a temporary file, preparing the player on that file
 * and starting it. `current` holds the one playback in force, and the player's events reach its
 * callbacks only through it. After each wait `start` compares `current` with its own playback, so
 * one that was stopped or replaced meanwhile goes no further. Errors carry the stage that was
 * reached, and a separate function logs replay errors on iOS.
 */
import { detectAppPlatform, readSystemInfo } from '@/platform/system-info'
import type { TemporaryFile } from '@/platform/temporary-file'
import { createVoicePlayer, type VoicePlayerFailure } from '@/platform/voice-player'
import { writeLog } from '@/platform/log'
import type { VoicePlaybackErrorCode } from './speech/voice-playback'
import { downloadVoice, nativeErrorCode, type VoiceDownload, type VoiceDownloadFailure } from './speech/download-voice'

export interface VoicePlaybackError extends Omit<VoiceDownloadFailure, 'code'> {
  stage: 'download' | 'create_player' | 'start_playback' | 'playing'
  code: VoicePlaybackErrorCode
  fileType?: string
}

export interface VoicePlaybackCallbacks {
  onPlay(): void
  onProgress?(positionSeconds: number): void
  /** By the system, or by a call. */
  onPaused(): void
  onEnded(): void
  onError(error: VoicePlaybackError): void
}

interface PlaybackRequest {
  url: string
  fromSeconds?: number
  callbacks: VoicePlaybackCallbacks
}

/**
 * `stage` moves from 'download' through 'create_player' and 'start_playback' to 'playing'. It goes
 * out with an error and also decides whether `resume` is possible. `file` is missing until the
 * download is done.
 */
interface Playback {
  readonly callbacks: VoicePlaybackCallbacks
  readonly ending: AbortController
  stage: VoicePlaybackError['stage']
  file?: TemporaryFile
}

type Download = (url: string, signal: AbortSignal) => Promise<VoiceDownload>

/** Plays one recording at a time, from a file of its own. A playback that its caller stops reports nothing more. */
export function createVoicePlaybackController(download: Download = downloadVoice) {
  let current: Playback | undefined
  const player = createVoicePlayer({
    playing() {
      if (!current) return
      current.stage = 'playing'
      current.callbacks.onPlay()
    },
    progress: (timeMs) => current?.callbacks.onProgress?.(timeMs / 1000),
    paused(timeMs, by) {
      // A pause by the user is passed over: neither progress nor `onPaused` is reported for it.
      if (by === 'user') return
      // Taken before `stop`, which clears `current`; otherwise nobody could be told. After an
      // interruption the file is removed, so `resume` answers false from then on.
      const { callbacks } = current ?? {}
      callbacks?.onProgress?.(timeMs / 1000)
      if (by === 'interruption') stop()
      callbacks?.onPaused()
    },
    ended() {
      const { callbacks } = current ?? {}
      stop()
      callbacks?.onEnded()
    },
    failed: failPlayback,
  })

  // `current` is cleared first, so that whatever closing the player or aborting the download sets
  // off finds no playback to report to. It does no harm to call this when nothing plays.
  function stop(): void {
    const playback = current
    current = undefined
    player.close()
    playback?.ending.abort()
    playback?.file?.remove()
  }

  function fail(error: Omit<VoicePlaybackError, 'stage'>): void {
    if (!current) return
    // Both are read before `stop` lets go of the playback. The stage is the one in which the error
    // struck.
    const { callbacks, stage } = current
    stop()
    callbacks.onError({ stage, ...error })
  }

  function failPlayback(failure?: VoicePlayerFailure, error?: unknown): void {
    const code = failure === 'timeout' ? 'playback_timeout' : 'playback_failed'
    // The file type is worked out before `fail` runs, while `current` still has its file.
    fail({ code, nativeCode: nativeErrorCode(error), fileType: fileTypeOf(current?.file?.path ?? '') })
  }

  function play(): void {
    // Until the player reports that it is playing, the stage is no longer 'playing', so a second
    // `resume` in between answers false.
    if (current) current.stage = 'start_playback'
    try {
      player.play()
    } catch (error) {
      failPlayback('broken', error)
    }
  }

  return {
    async start({ url, fromSeconds = 0, callbacks }: PlaybackRequest): Promise<void> {
      stop()
      const own: Playback = { callbacks, ending: new AbortController(), stage: 'download' }
      current = own
      const loaded = await download(url, own.ending.signal)
      // `stop` couldn't remove this file, because it wasn't yet noted in the playback when that
      // ran. It has to be removed here or it would stay behind.
      if (current !== own) return loaded.ok ? loaded.file.remove() : undefined
      if (!loaded.ok) {
        // Takes `ok` off, so that it doesn't travel along in the reported error.
        const { ok: _ok, ...failure } = loaded
        return fail(failure)
      }
      own.file = loaded.file
      own.stage = 'create_player'
      // The player counts in milliseconds: 2.5 seconds become 2500, and a negative start becomes
      // 0.
      const outcome = await player.prepare(loaded.file.path, Math.max(0, fromSeconds) * 1000)
      if (current !== own || outcome === 'closed') return
      if (outcome === 'ready') play()
      else failPlayback(outcome)
    },
    pause(): void {
      try {
        player.pause()
      } catch {
        // Silence is what was wanted.
        stop()
      }
    },
    /** Goes on with what was paused. False when its file is gone. */
    resume(): boolean {
      if (current?.stage !== 'playing') return false
      play()
      return true
    },
    stop,
  }
}

const FILE_TYPES = new Set(['wav', 'm4a', 'mp3', 'aac', 'ogg', 'caf', 'mp4', 'webm'])

/**
 * Looks at the ending alone and ignores case: 'take.WAV' gives 'wav', while 'take.xyz' and a path
 * without an ending give 'unknown'.
 */
function fileTypeOf(path: string): string {
  const type = /\.([a-z\d]+)$/i.exec(path)?.[1]?.toLowerCase() ?? ''
  return FILE_TYPES.has(type) ? type : 'unknown'
}

interface ReplayAttempt {
  voiceMessageId: string
  operation: 'play' | 'resume'
  attempt: number
}

/** Where playing fails in the field, it does so on this system. */
export function logVoiceReplayError(replay: ReplayAttempt, error: { stage: string; code: string }): void {
  if (detectAppPlatform(readSystemInfo()) !== 'ios') return
  writeLog({
    level: 'warning',
    source: 'features/create/chat/voice-message-playback',
    message: `[creation_voice_replay_error] ${JSON.stringify({ ...replay, ...error })}`,
  })
}
