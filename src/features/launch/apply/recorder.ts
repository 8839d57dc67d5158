import { shallowReadonly, shallowRef } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import type { Failure } from '@/lib/result'
import { takeVoice } from '@/platform/one-voice'
import type { PermissionAnswer } from '@/platform/permissions'
import { removeRecordedFile, startPhoneTake, type PhoneTake } from '@/platform/recorder/phone-take'
import { keepScreenAwake } from '@/platform/screen-awake'
import { isHarmonyOsApp, readSystemInfo } from '@/platform/system-info'
import type { CeremonyNativeBridge } from './ceremony-native'
import { LONGEST_TAKE_MS, type CeremonyRecording } from './ceremony-recording'

interface CeremonyRecorderOptions {
  accountId: string
  native: CeremonyNativeBridge
  /** Writes down what is being spoken, once it is saved. Gives null when nobody wants it any more. */
  commitRecording(save: () => Promise<CeremonyRecording>): Promise<unknown>
  /** Not called once the recorder was disposed. */
  onCaptureSettled(isKept: boolean): void
}

type RecorderFailure = Failure<'invalid_state' | 'permission_denied' | 'permission_unknown' | 'native_error'>
export type CeremonyRecorder = ReturnType<typeof createCeremonyRecorder>

const CANNOT_RECORD = '当前客户端暂无法录音，请重新进入后重试'
const ALWAYS_DENIED = '麦克风权限被拒绝，请在系统设置中允许后重试'
const DENIALS: Partial<Record<PermissionAnswer, string>> = {
  'denied-present': '录音需要麦克风权限，您可在再次录音时选择允许',
  'denied-always': ALWAYS_DENIED,
  denied: ALWAYS_DENIED,
}

const failure = (kind: RecorderFailure['kind'], message: string): RecorderFailure => ({ ok: false, kind, message })

/**
 * Records samples of an author's voice, one at a time, and hands each over. What was spoken to its end is kept, also if the
 * page is left; what is cut off is lost, and takes nothing else with it.
 */
export function createCeremonyRecorder({ accountId, native, ...options }: CeremonyRecorderOptions) {
  const isRecording = shallowRef(false)
  /** As long as it can be cut off. */
  let speaking: PhoneTake | undefined
  let [isStarting, isGivenUp, isDisposed] = [false, false, false]

  /** Lets the system ask, and begins. */
  async function start(): Promise<{ ok: true } | RecorderFailure> {
    if (isDisposed || isStarting || isRecording.value) return failure('invalid_state', CANNOT_RECORD)
    isStarting = true
    try {
      const answer = await native.requestMicrophonePermission()
      const denial = DENIALS[answer]
      if (denial) return failure('permission_denied', denial)
      if (answer !== 'granted') return failure('permission_unknown', '无法确认麦克风权限，请稍后重试')
      return await begin()
    } catch (error) {
      return failure('native_error', chineseTextOr(error instanceof Error && error.message, CANNOT_RECORD))
    } finally {
      isStarting = false
    }
  }

  async function begin(): Promise<{ ok: true } | RecorderFailure> {
    if (isDisposed) return failure('invalid_state', CANNOT_RECORD)
    // A voice message that is being played would be heard in the sample.
    takeVoice(() => undefined)()
    isGivenUp = false
    const format = isHarmonyOsApp(readSystemInfo()) ? 'm4a' : 'mp3'
    const started = await startPhoneTake({ format, sampleRate: 16_000, duration: LONGEST_TAKE_MS })
    if (isDisposed) {
      started.cancel()
      return failure('invalid_state', CANNOT_RECORD)
    }
    speaking = started
    isRecording.value = true
    // Nobody touches it while they read aloud, and some are off within 30 s.
    keepScreenAwake(true)
    void finish(started)
    if (isGivenUp) started.cancel()
    return { ok: true }
  }

  async function finish({ file }: PhoneTake): Promise<void> {
    const isKept = await options.commitRecording(() => save(file)).then(Boolean, () => false)
    speaking = undefined
    isRecording.value = false
    keepScreenAwake(false)
    if (!isDisposed) options.onCaptureSettled(isKept)
  }

  async function save(file: PhoneTake['file']): Promise<CeremonyRecording> {
    const { tempFilePath, duration } = await file
    speaking = undefined
    // The recorder ends by itself after the longest time, so a clock that says more is wrong.
    const durationMs = Number.isFinite(duration) ? Math.min(duration, LONGEST_TAKE_MS) : undefined
    try {
      return await native.saveRecording(tempFilePath, accountId, durationMs)
    } finally {
      removeRecordedFile(tempFilePath)
    }
  }

  /** What was spoken to its end stays. */
  function giveUp(): void {
    isGivenUp = true
    speaking?.cancel()
  }

  return {
    /** Until the take is kept. */
    isRecording: shallowReadonly(isRecording),
    start,
    stop(): void {
      speaking?.stop()
      speaking = undefined
    },
    giveUp,
    dispose(): void {
      isDisposed = true
      giveUp()
    },
  }
}
