/*
 * Lets a voice fill the composer's draft or be kept as a recording, and gives the page what it
 * shows and calls. `startVoice` opens a take, asks for the microphone where the route doesn't, and
 * starts the route; `stopVoice` stops the route and waits for the report that reaches `takes`.
 * While the start waits, its take can be dropped, so it checks that its own is still the current
 * one. A new take can't start while one is there, a result is awaited or the recorder recovers.
 */
import { computed, ref } from 'vue'
import { ensureMicrophonePermission } from '@/components/permission/microphone-permission'
import { monotonicNowMs } from '@/platform/clock'
import { chooseRoute } from './capture-routes'
import type { Recognizers } from './take-contents'
import { createTakeResults } from './take-results'
import { createTakes, LIMIT_SECONDS, type Take } from './takes'
import {
  recordFailed,
  voiceProblem,
  type VoiceFailure,
  type VoiceRecorder,
  type VoiceResult,
} from './voice-capture-types'

export interface VoiceCaptureOptions extends Recognizers {
  /** Told once how a take has ended, also when nobody waits for it. */
  onVoiceResult?(result: VoiceResult): void
  /** Fails when the answer can't be known. */
  requestPermission?(isCurrent: () => boolean): Promise<boolean>
  onStopTimeoutMs?: number
  recognizeTimeoutMs?: number
  /** Records instead of what the phone offers. */
  recorder?: VoiceRecorder
  /** Keeps a take as it was spoken, for `takeRecordedSegment`. Else it becomes text in the draft. */
  deferRecognition?: boolean
}

const COUNTDOWN_SECONDS = 10

/** The composer's draft, and the voice that fills it. One take at a time; each ends in exactly one result. */
export function useVoiceCapture(options: VoiceCaptureOptions = {}) {
  const { onStopTimeoutMs = 3000, recognizeTimeoutMs = 20_000, deferRecognition = false } = options
  const composer = createComposer()
  const results = createTakeResults(options.onVoiceResult)
  const takes = createTakes({
    ...options,
    results,
    deferRecognition,
    recognizeTimeoutMs,
    // An arrow function, as `route` is assigned after `takes`, which it needs.
    levels: () => route.levels(),
    onText: composer.append,
    stop: () => void stopVoice(),
  })
  const route = chooseRoute(options.recorder, takes, onStopTimeoutMs)
  const { isRecording, isRecognizing, limitReached, meter } = takes
  const { OK } = results

  async function askToRecord(own: Take): Promise<VoiceFailure | undefined> {
    const isCurrent = (): boolean => own === takes.current()
    const { requestPermission = () => ensureMicrophonePermission({ isCurrent }) } = options
    try {
      return (await requestPermission(isCurrent)) ? undefined : voiceProblem('permission_denied', '需要麦克风权限')
    } catch {
      return voiceProblem('record_failed', '暂时无法请求麦克风权限，请稍后重试')
    }
  }

  async function startVoice(): Promise<VoiceResult> {
    if (route.isRecovering()) return voiceProblem('busy', '录音器正在恢复，请稍后再试')
    if (!canStartVoice()) return voiceProblem('busy', '')
    const own = takes.open()
    // A browser asks by itself, and the button shows at once that it was tapped.
    isRecording.value = route.asksItself
    const refusal = route.asksItself ? undefined : await askToRecord(own)
    // Dropped while the question was open. The recorder hasn't started, and there is nothing to
    // tell.
    if (own !== takes.current()) return OK
    // No `end` here: the caller gets the refusal as the answer, and `onVoiceResult` hears nothing
    // of it.
    if (refusal) takes.forget()
    return refusal ?? begin(own)
  }

  async function begin(own: Take): Promise<VoiceResult> {
    // Bound before `start`, since a recorder may report within it and reports for an unbound take
    // are ignored.
    own.isBound = true
    // The user may have taken a while to allow it.
    own.startedAt = monotonicNowMs()
    try {
      // Listening begins at one of three moments: when the recorder says so, just before `start`
      // if it doesn't report that, or after `start` in a browser, which asks for the microphone
      // meanwhile.
      own.awaitsStart = route.reportsStart()
      if (!own.awaitsStart && !route.asksItself) takes.listen(own)
      await route.start()
      if (route.asksItself && own === takes.current()) takes.listen(own)
    } catch (error) {
      if (own !== takes.current()) return OK
      takes.end(refusedBy(error))
    }
    own.isKnownToRun = true
    // A failure during the start is returned here as its answer.
    return results.takeFailure() ?? OK
  }

  function stopVoice(): Promise<VoiceResult> {
    const awaited = results.awaited()
    if (awaited) return awaited
    const failure = results.takeFailure()
    if (failure) {
      results.tell(failure)
      return Promise.resolve(failure)
    }
    const own = takes.current()
    if (own && (isRecording.value || isRecognizing.value || own.awaitsStart)) return endTake(own)
    // Either there is no take, or it still waits for permission; once it is forgotten,
    // `startVoice` sees that and starts no recorder.
    takes.forget()
    return Promise.resolve(OK)
  }

  function endTake(own: Take): Promise<VoiceResult> {
    // Before `route.stop`, because the report can come within it and the result would find nobody
    // waiting.
    const result = results.await()
    if (isRecognizing.value) return result
    meter.stop()
    own.stoppedAt = Date.now()
    isRecording.value = false
    // Set before `route.stop` as well: a report within it clears this timer through `recorded`.
    takes.endWithin(own, onStopTimeoutMs, recordFailed(), route.abort)
    try {
      if (!route.stop()) drop()
    } catch {
      if (own === takes.current()) takes.end(recordFailed())
    }
    return result
  }

  function drop(): void {
    // Comes first, so that `end` finds no segment and doesn't take the drop for a success that
    // concerns the page.
    takes.takeSegment()?.cleanup?.()
    results.forgetFailure()
    const own = takes.current()
    if (!own) return
    takes.end(OK)
    // After `end`, so that a report caused by the abort finds no take to change.
    if (own.isBound) route.abort()
  }

  function cancelVoice(): Promise<VoiceResult> {
    if (!limitReached.value) drop()
    return Promise.resolve(OK)
  }

  /** The app was left, or the screen locked: what was said up to now is kept as if it had been stopped. */
  function leaveVoice(): void {
    const isSpoken = isRecording.value || isRecognizing.value || results.awaited() !== undefined
    // Stopping keeps a deferred take. A segment that already waits for the page is spared by the
    // check below, so leaving twice loses nothing.
    if (deferRecognition && takes.current() && isSpoken) void stopVoice()
    else if (!takes.hasSegment()) drop()
  }

  const canStartVoice = (): boolean => !takes.current() && !results.awaited() && !route.isRecovering()

  function toggleMode(): void {
    if (isRecording.value || (isRecognizing.value && !deferRecognition)) return
    if (!results.awaited() && takes.current()) drop()
    composer.inputMode.value = composer.inputMode.value === 'voice' ? 'text' : 'voice'
  }

  const recordingCountdownSeconds = computed(() => Math.max(0, LIMIT_SECONDS - meter.elapsedSeconds.value))
  // At 169 seconds 11 are left and nothing shows; from 170 on it counts from 10 down to 1.
  const recordingCountdownVisible = computed(() => {
    const seconds = recordingCountdownSeconds.value
    return isRecording.value && !limitReached.value && seconds >= 1 && seconds <= COUNTDOWN_SECONDS
  })
  const { draft, draftRevision, inputMode, replaceDraft } = composer
  const { waveform, elapsedSeconds } = meter
  return {
    draft,
    draftRevision,
    inputMode,
    replaceDraft,
    toggleMode,
    isRecording,
    isRecognizing,
    /** Not while a browser still asks whether it may listen. */
    isHeard: (): boolean => isRecording.value && takes.current()?.isKnownToRun === true,
    elapsedSeconds,
    waveform,
    limitReached,
    recordingCountdownSeconds,
    recordingCountdownVisible,
    startVoice,
    stopVoice,
    cancelVoice,
    canStartVoice,
    leaveVoice,
    release: drop,
    takeRecordedSegment: takes.takeSegment,
  }
}

function createComposer() {
  const draft = ref('')
  const draftRevision = ref(0)
  const inputMode = ref<'voice' | 'text'>('voice')
  function replaceDraft(text: string): void {
    if (text === draft.value) return
    draft.value = text
    // Rises with real changes only; an equal text has returned above.
    draftRevision.value += 1
  }
  return {
    draft,
    draftRevision,
    inputMode,
    replaceDraft,
    append(text: string): void {
      replaceDraft(draft.value ? `${draft.value} ${text}` : text)
      inputMode.value = 'text'
    },
  }
}

function refusedBy(error: unknown): VoiceFailure {
  // Browsers give the error this name when the user or a policy denies the microphone.
  const isRefusal = error instanceof Error && error.name === 'NotAllowedError'
  return isRefusal ? voiceProblem('permission_denied', '请允许使用麦克风') : recordFailed()
}
