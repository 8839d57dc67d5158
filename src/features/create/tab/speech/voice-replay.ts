/*
 * Plays one voice message at a time and shows its state in a single view. A tap enters through
 * `toggle`, which pauses, resumes or begins; `play` hands the address to the playback controller,
 * whose callbacks write to the view. Errors go through `recover`, which may continue with a fresh
 * address at the second the view still holds. `current` is the replay that taps refer to, and an
 * address that arrives for another one is dropped.
 */
import { shallowRef } from 'vue'
import { showToast } from '@/platform/messages'
import { wakeReaderAudio } from '@/platform/reader-audio'
import { useVoice } from '@/platform/use-voice'
import { tryOrDefault } from '../../chat/requests/detached'
import { IDLE_VOICE_PLAYBACK, type VoicePlaybackState } from '../../chat/speech/voice-playback'
import {
  createVoicePlaybackController,
  logVoiceReplayError,
  type VoicePlaybackError,
} from '../../chat/voice-message-playback'
import type { VoiceReplay, VoiceReplayRequest } from './voice-replay-types'

interface VoiceReplayOptions {
  isRecording?(): boolean
  /** Stops replies that are read aloud, or soon will be. */
  interruptOthers(): void
  /** Gives a fresh address, or fails. */
  refreshUrl(request: VoiceReplayRequest): Promise<string>
}

interface Replay {
  readonly request: VoiceReplayRequest
  /**
   * Empty as long as no address is known. It is replaced in place, so the replay stays the same
   * object as `current`.
   */
  url: string
  operation: 'play' | 'resume'
  /** Whether a fresh address is worth a try. */
  mayRefresh: boolean
}

/**
 * Any other code, such as `playback_timeout`, fails at once.
 */
const HELPED_BY_FRESH_URL = ['download_expired', 'download_failed', 'download_invalid', 'playback_failed']

export function createVoiceReplayController({
  isRecording,
  interruptOthers,
  refreshUrl,
}: VoiceReplayOptions): VoiceReplay {
  const view = shallowRef<VoicePlaybackState>(IDLE_VOICE_PLAYBACK)
  const playback = createVoicePlaybackController()
  let current: Replay | undefined

  function show(changes: Partial<VoicePlaybackState>): void {
    // A new object each time, because a `shallowRef` doesn't notice changes inside its value.
    view.value = { ...view.value, ...changes }
  }

  function interrupt(): void {
    // An address that is still on its way finds another `current` when it arrives, and is ignored.
    current = undefined
    playback.stop()
    view.value = IDLE_VOICE_PLAYBACK
  }

  // Starts at the second in the view, so it serves new and continued messages alike: `interrupt`
  // has reset the view before a new one, while a pause or an error leaves the second in place.
  function play(replay: Replay): void {
    const { request, url } = replay
    show({ voiceMessageId: request.voiceMessageId, state: 'loading' })
    void playback.start({
      url,
      fromSeconds: view.value.positionSeconds,
      callbacks: {
        onPlay: () => show({ state: 'playing' }),
        onProgress: (positionSeconds) => show({ positionSeconds, progress: progressOf(request, positionSeconds) }),
        onPaused: () => show({ state: 'paused' }),
        onEnded: () => show({ state: 'ended', progress: 1, positionSeconds: request.durationMs / 1000 }),
        onError: (error) => void recover(replay, error),
      },
    })
  }

  async function recover(replay: Replay, error: VoicePlaybackError): Promise<void> {
    // Logged before the refresh is spent, so the first error of a new replay counts as attempt 1.
    log(replay, error)
    if (!replay.mayRefresh || !HELPED_BY_FRESH_URL.includes(error.code)) return fail(error.code)
    // Spent before the wait, so an error on the replacement ends in `fail` instead of asking
    // again.
    replay.mayRefresh = false
    show({ state: 'loading' })
    await playFresh(replay)
  }

  /** Goes on at the same second. */
  async function playFresh(replay: Replay): Promise<void> {
    // A failed request counts as no address.
    const url = await refreshUrl(replay.request).catch(() => '')
    // Another tap or an interruption may have come during the wait.
    if (replay !== current) return
    if (url) return play(Object.assign(replay, { url }))
    log(replay, { stage: 'resolve_url', code: replay.url ? 'refresh_url_unavailable' : 'audio_url_unavailable' })
    fail('download_expired')
  }

  const fail = (errorCode: VoicePlaybackError['code']): void => show({ state: 'failed', errorCode })

  function resume(replay: Replay): void {
    // After a call there is nothing left of the file, and its address may have expired meanwhile.
    const isKept = playback.resume()
    Object.assign(replay, { operation: 'resume', mayRefresh: !isKept })
    if (!isKept) play(replay)
  }

  function begin(request: VoiceReplayRequest): void {
    tryOrDefault(interruptOthers, undefined)
    // Must come before `current` is set, since it clears it. It also puts the view back to idle,
    // so the new message starts from the beginning.
    interrupt()
    const url = request.audioUrl?.trim() ?? ''
    const replay: Replay = { request, url, operation: 'play', mayRefresh: true }
    current = replay
    if (url) return play(replay)
    show({ voiceMessageId: request.voiceMessageId, state: 'loading' })
    void playFresh(replay)
  }

  // Loading counts as speaking too, so another voice can also stop a message that hasn't begun to
  // sound.
  useVoice(() => ['loading', 'playing'].includes(view.value.state), interrupt)

  return {
    view,
    toggle(request) {
      if (isRecording?.()) return void showToast({ text: '请先结束录音，再播放讲述。' })
      wakeReaderAudio()
      const isSame = current?.request.voiceMessageId === request.voiceMessageId
      if (!current || !isSame) return begin(request)
      if (view.value.state === 'paused') return resume(current)
      // While it loads, and after an end or a failure, a tap starts over. The address used last
      // goes first, as it may be a fresh one that the request doesn't know.
      if (view.value.state !== 'playing') return begin({ ...request, audioUrl: current.url || request.audioUrl })
      playback.pause()
      show({ state: 'paused' })
    },
    interrupt,
  }
}

function progressOf({ durationMs }: VoiceReplayRequest, positionSeconds: number): number {
  // With 10,000 ms, second 2.5 gives 0.25 and second 12 is held at 1. A duration of 0 gives 0
  // instead of a division by zero.
  return durationMs > 0 ? Math.min(1, Math.max(0, (positionSeconds * 1000) / durationMs)) : 0
}

function log({ request, operation, mayRefresh }: Replay, error: { stage: string; code: string }): void {
  const { voiceMessageId } = request
  logVoiceReplayError({ voiceMessageId, operation, attempt: mayRefresh ? 1 : 2 }, error)
}
