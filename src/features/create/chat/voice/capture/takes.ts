/*
 * Keeps the state of one voice take and decides when it is over. The take that `open` makes is
 * also its token: what has waited compares its own take with `current` and changes nothing once
 * they differ. After `open` the caller sets `isBound`, `listen` starts the clock and the meter,
 * and `recorded` passes the recording to `keep` or `recognize`. Each way to a result runs through
 * `end`, which clears the take and settles `results`.
 */
import { ref } from 'vue'
import { monotonicNowMs } from '@/platform/clock'
import { showToast } from '@/platform/messages'
import { recognizeTake, saveTake, type Recognizers } from './take-contents'
import type { createTakeResults } from './take-results'
import {
  recordFailed,
  VOICE_RECORDING_LIMIT_MS,
  VOICE_TOO_SHORT_MESSAGE,
  voiceProblem,
  type CapturedVoiceSegment,
  type RecorderReport,
  type VoiceFailure,
  type VoiceResult,
} from './voice-capture-types'
import { createVoiceMeter, type MeterSource } from './voice-meter'

export interface Take {
  /** On the clock that only grows. */
  startedAt: number
  /** On the phone's clock. */
  stoppedAt?: number
  /** Its recorder has yet to say that it listens. */
  awaitsStart?: boolean
  /** Its recorder has yet to say how it ended. */
  isBound?: boolean
  /** Its start was answered. A failure after that is told to the page. */
  isKnownToRun?: boolean
}

export interface TakesOptions extends Recognizers {
  results: ReturnType<typeof createTakeResults>
  deferRecognition: boolean
  recognizeTimeoutMs: number
  levels(): MeterSource
  onText(text: string): void
  /** Ends the take as its speaker does. */
  stop(): void
}

export const LIMIT_SECONDS = VOICE_RECORDING_LIMIT_MS / 1000
const SHORTEST_MS = 800

/** The one take that is there, from its first moment to its result. What still comes of an earlier one changes nothing. */
export function createTakes(options: TakesOptions) {
  const { results, recognizeTimeoutMs } = options
  const isRecording = ref(false)
  const isRecognizing = ref(false)
  const limitReached = ref(false)
  const meter = createVoiceMeter(LIMIT_SECONDS)
  let current: Take | undefined
  let segment: CapturedVoiceSegment | undefined
  let deadline: ReturnType<typeof setTimeout> | undefined

  function end(result: VoiceResult): void {
    // Read before `current` is cleared below. Success concerns the page if a segment waits for it,
    // a failure if the start had already been answered; before that, `startVoice` returns the
    // failure itself.
    const concernsPage = result.ok ? segment !== undefined : current?.isKnownToRun === true
    clearTimeout(deadline)
    current = undefined
    isRecording.value = false
    isRecognizing.value = false
    meter.stop()
    results.settle(result, concernsPage || limitReached.value)
    if (limitReached.value) results.forgetFailure()
  }

  /** The result of a take that has no other one by then. */
  function endWithin(own: Take, limitMs: number, result: VoiceFailure, giveUp = (): void => undefined): void {
    clearTimeout(deadline)
    deadline = setTimeout(() => {
      if (own !== current) return
      end(result)
      // Runs after `end`, so a report that giving up sets off finds no bound take and is merely
      // cleaned up.
      giveUp()
    }, limitMs)
  }

  function markFull(): void {
    if (limitReached.value) return
    limitReached.value = true
    meter.elapsedSeconds.value = LIMIT_SECONDS
    showToast({ text: '语音已发送' })
  }

  function listen(own: Take): void {
    own.awaitsStart = false
    own.startedAt = monotonicNowMs()
    isRecording.value = true
    meter.start(options.levels(), own.startedAt, () => {
      markFull()
      options.stop()
    })
  }

  function recorded(report: RecorderReport): void {
    const own = current
    // A second report, or one that comes after the end, belongs to no bound take and is just
    // cleaned up.
    if (!own?.isBound) return report.cleanup?.()
    own.isBound = false
    clearTimeout(deadline)
    // The recorder has the same limit and may stop a moment before the meter's next tick, so the
    // limit is checked here too.
    if (monotonicNowMs() - own.startedAt >= VOICE_RECORDING_LIMIT_MS) markFull()
    meter.stop()
    isRecording.value = false
    const durationMs = report.duration ?? monotonicNowMs() - own.startedAt
    if ((report.tempFilePath || report.audio) && durationMs >= SHORTEST_MS) {
      return void (options.deferRecognition ? keep(own, report, durationMs) : recognize(own, report, durationMs))
    }
    report.cleanup?.()
    end(voiceProblem('too_short', VOICE_TOO_SHORT_MESSAGE))
  }

  async function keep(own: Take, report: RecorderReport, durationMs: number): Promise<void> {
    // Taken before the wait below, so that saving doesn't move the time. A recorder that stopped
    // by itself left no `stoppedAt`.
    const recordedAt = own.stoppedAt ?? Date.now()
    const kept = report.tempFilePath ? report : await save(own, report)
    // The take timed out or was dropped while it was being saved, so nobody else will own the
    // file.
    if (own !== current) return kept?.cleanup?.()
    const { tempFilePath: filePath, capture, cleanup } = kept ?? {}
    if (!filePath) return end(recordFailed())
    const more = { ...(capture !== undefined && { capture }), ...(cleanup && { cleanup }) }
    // Must be set before `end`, which looks at it to decide whether the page is concerned.
    segment = { filePath, durationMs, recordedAt, ...more }
    end(results.OK)
  }

  function save(own: Take, report: RecorderReport): Promise<RecorderReport | undefined> {
    isRecognizing.value = true
    endWithin(own, recognizeTimeoutMs, voiceProblem('record_failed', '录音保存超时，请重新录制或改用文字'))
    return saveTake(report)
  }

  async function recognize(own: Take, report: RecorderReport, durationMs: number): Promise<void> {
    isRecognizing.value = true
    // Longer takes may take longer: 2000 ms of speech with a limit of 20,000 ms gives 22 seconds.
    endWithin(own, durationMs + recognizeTimeoutMs, voiceProblem('failed', '语音识别超时，请稍后重试'))
    const result = await recognizeTake(report, options)
    if (own !== current) return
    if (result.ok) options.onText(result.text)
    end(result.ok ? results.OK : result)
  }

  return {
    isRecording,
    isRecognizing,
    limitReached,
    meter,
    end,
    endWithin,
    listen,
    recorded,
    current: (): Take | undefined => current,
    open(): Take {
      results.startOver()
      meter.elapsedSeconds.value = 0
      limitReached.value = false
      // Not bound yet: recorder events are ignored until `begin` binds it.
      current = { startedAt: monotonicNowMs() }
      return current
    },
    /** A take that has no result, and never will. */
    forget: (): void => void (current = undefined),
    started(): void {
      // A take that was stopped before its recorder reported a start must not show as recording
      // again.
      if (current?.isBound && current.stoppedAt === undefined) listen(current)
    },
    brokeOff(): void {
      if (!current?.isBound) return
      // A recording worth keeping is fetched by stopping the recorder; a shorter one fails at
      // once.
      if (monotonicNowMs() - current.startedAt >= SHORTEST_MS) options.stop()
      else end(recordFailed())
    },
    failed(): void {
      if (current?.isBound) end(recordFailed())
    },
    hasSegment: (): boolean => segment !== undefined,
    takeSegment(): CapturedVoiceSegment | undefined {
      const taken = segment
      segment = undefined
      return taken
    },
  }
}
