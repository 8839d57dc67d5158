import { ensureMicrophonePermission, type MicrophoneScope } from '@/components/permission/microphone-permission'
import { confirmPermissionNotice } from '@/components/permission/permission-prompts'
import { takeVoice } from '@/platform/one-voice'
import {
  findTakeRecorder,
  removeVoiceFile,
  type VoiceFile,
  type TakeRecorder,
  type VoiceTake,
} from '@/platform/recorder/voice-take'

/** "stopping": it was asked for, and the file is on its way. */
export type VoiceRecorderPhase = 'idle' | 'requesting' | 'recording' | 'stopping'

interface AssetVoiceRecorderOptions {
  /** What the microphone is wanted for. */
  purpose?: MicrophoneScope
  /** From now on the file is the listener's. */
  onTake(take: VoiceFile): void
  onPhase(phase: VoiceRecorderPhase): void
  onError(message: string): void
}

export type AssetVoiceRecorder = ReturnType<typeof createAssetVoiceRecorder>

const LONGEST_MS = 60_000
const FILE_WITHIN_MS = 5000

/** Records one voice at a time. Each ends in a take or a message, and in nothing when it was interrupted. */
export function createAssetVoiceRecorder(options: AssetVoiceRecorderOptions) {
  const { purpose = 'microphone-cast', onTake, onPhase, onError } = options
  let phase: VoiceRecorderPhase = 'idle'
  /** Grows with every recording and every end of one: news of an earlier one no longer counts. */
  let attempt = 0
  let isDisposed = false
  let speaking: VoiceTake | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function enter(next: VoiceRecorderPhase): void {
    if (isDisposed || next === phase) return
    phase = next
    onPhase(next)
  }

  /** Gives up the recording, or the open question for the microphone. */
  function interrupt(): void {
    attempt += 1
    clearTimeout(timer)
    const given = speaking
    speaking = undefined
    given?.cancel()
    enter('idle')
  }

  function fail(): void {
    interrupt()
    if (!isDisposed) onError('录音失败或麦克风权限未允许，请重试')
  }

  async function start(): Promise<void> {
    if (isDisposed || phase !== 'idle') return
    attempt += 1
    const own = attempt
    const isCurrent = (): boolean => own === attempt && !isDisposed
    enter('requesting')
    try {
      const recorder = findTakeRecorder()
      if (!recorder) return fail()
      const isAllowed = await mayListen(recorder, purpose, isCurrent)
      if (!isCurrent()) return
      if (!isAllowed) return enter('idle')
      // Other voices of the app stop: they would be heard in the recording.
      takeVoice(() => undefined)()
      const take = await recorder.open()
      if (!isCurrent()) return take.cancel()
      speaking = take
      timer = setTimeout(stop, LONGEST_MS)
      enter('recording')
      void deliver(take, isCurrent)
    } catch {
      if (isCurrent()) fail()
    }
  }

  async function deliver({ file }: VoiceTake, isCurrent: () => boolean): Promise<void> {
    const taken = await file.catch(() => undefined)
    if (!isCurrent()) return taken && removeVoiceFile(taken.filePath)
    if (!taken) return fail()
    clearTimeout(timer)
    speaking = undefined
    enter('idle')
    onTake(taken)
  }

  function stop(): void {
    if (phase !== 'recording') return
    clearTimeout(timer)
    timer = setTimeout(fail, FILE_WITHIN_MS)
    enter('stopping')
    speaking?.stop()
  }

  return {
    /** Ends once it listens, was refused or has failed. */
    start,
    stop,
    interrupt,
    dispose(): void {
      isDisposed = true
      interrupt()
    },
  }
}

const mayListen = ({ asksItself }: TakeRecorder, scope: MicrophoneScope, isCurrent: () => boolean): Promise<boolean> =>
  asksItself ? confirmPermissionNotice(scope) : ensureMicrophonePermission({ scope, isCurrent })
