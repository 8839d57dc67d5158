/*
 * Connects recorder, file picker, preview and consent with the draft of whoever is on the page. No
 * sample is kept here: takes and picked files are told to the draft line, and the view is computed
 * from what the draft then holds. Recording and picking pass through the consent question first,
 * and start only if nothing else is going on. When the page gets another line or is closed,
 * `leave` drops the recorder and the running action, while a take that was finished before is
 * still saved for its owner.
 */
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { createSerialQueue } from '@/api/serial-queue'
import { promptPermissionSettings } from '@/components/permission/permission-prompts'
import { onHide } from '@/platform/page-host'
import { permissionBlock } from '@/platform/permissions'
import type { DraftAction, VoiceView } from './apply-view'
import { createCeremonyRecordingPicker, createPremiereCeremonyNative } from './ceremony-native'
import type { DraftLine } from './draft-line'
import { isOutcomeOpen, type CeremonyVoiceMode } from './draft-rules'
import { createCeremonyRecorder, type CeremonyRecorder } from './recorder'
import type { ApplyStatusKind } from './use-application-submission'
import { useTakePreview } from './use-take-preview'
import { useTakeWaveform } from './use-take-waveform'
import { useVoiceConsent } from './use-voice-consent'
import type { VoicePage } from './voice-page'

/** Why a file that was picked isn't the sample now. */
interface PickProblem {
  message: string
  kind: ApplyStatusKind
}
const NOT_STORED: PickProblem = { message: '音频保存失败，请检查浏览器存储空间后重试', kind: 'warning' }
const NOT_READ: PickProblem = { message: '音频读取失败，请选择不超过 30 秒的 MP3 或 M4A 文件', kind: 'fault' }

/**
 * Outside the composable, so that a line keeps its queue when its page is closed and opened again.
 * The weak keys let go of lines that nobody uses any more.
 */
const queues = new WeakMap<DraftLine, ReturnType<typeof createSerialQueue>>()

/** A sample that is slow to be saved would else replace a newer one, when its author has left and come back. */
function inTurnOf(line: DraftLine): ReturnType<typeof createSerialQueue> {
  const queue = queues.get(line) ?? createSerialQueue()
  queues.set(line, queue)
  return queue
}

/** Lets an author give a sample of their own voice. The sample that is there is always the draft's. */
export function useCeremonyVoice(page: VoicePage) {
  const native = createPremiereCeremonyNative()
  const pick = createCeremonyRecordingPicker(native)
  // Made at the first take and bound to one line, hence it has to go when the line changes.
  const recorder = shallowRef<CeremonyRecorder | null>(null)
  const action = shallowRef<DraftAction>()
  const warn = (message: string): void => page.showStatus(message, 'warning')

  const draft = computed(() => page.line()?.draft.value ?? null)
  const take = computed(() => draft.value?.recording ?? null)
  const isRecording = computed(() => recorder.value?.isRecording.value ?? false)
  // `action` lasts until the recorder has answered the start, and `isRecording` takes over from
  // there. With one of them alone, a second action could slip in.
  const isActing = computed(() => action.value !== undefined || isRecording.value)
  const preview = useTakePreview(warn)
  const waveform = useTakeWaveform(() => take.value)

  const isHeldUp = (): boolean => isActing.value || page.isBusy()
  const consent = useVoiceConsent(page, isHeldUp)
  const isOpen = (): boolean => draft.value !== null && isOutcomeOpen(draft.value)
  /** Nothing where the author's own voice isn't wanted, or has to wait. */
  const ownLine = (): DraftLine | null => (page.fields().voiceMode === 'custom' && !isHeldUp() ? page.line() : null)

  /** Somebody else is here, or nobody. What was spoken to its end still gets to its owner. */
  function leave(): void {
    recorder.value?.dispose()
    recorder.value = null
    // `during` doesn't clear it once the visit is over, so it has to happen here.
    action.value = undefined
    rest()
  }

  function rest(): void {
    consent.close()
    preview.stop()
  }

  // Sync, because a later flush would leave a moment in which the next person's page still holds
  // the recorder of the one before.
  watch(page.line, leave, { flush: 'sync' })
  onHide(() => {
    // The recorder itself stays, as the same person may come back and record again.
    recorder.value?.giveUp()
    rest()
  })
  onScopeDispose(leave)

  // Callers get their line from `ownLine` first, which is null while another action runs. What
  // `work` throws goes on to the caller, after the action was cleared.
  async function during(name: DraftAction, work: (isCurrent: () => boolean) => Promise<unknown>): Promise<void> {
    const isCurrent = page.captureVisit()
    action.value = name
    preview.stop()
    page.showStatus('', 'info')
    try {
      await work(isCurrent)
    } finally {
      // After a change of person, `action` may belong to the next one's work, which a late end
      // must not clear.
      if (isCurrent()) action.value = undefined
    }
  }

  const recorderFor = (line: DraftLine): CeremonyRecorder =>
    (recorder.value ??= createCeremonyRecorder({
      accountId: line.accountId,
      native,
      // `save` runs within the turn, so storing the file and telling the draft can't mix with
      // another sample of this line. There is no check of the visit: a finished take belongs to
      // `line`, whoever is here now.
      commitRecording: (save) => inTurnOf(line)(async () => line.tell({ type: 'spoke', recording: await save() })),
      onCaptureSettled: (isKept) => void (isKept || warn('录音未能保存，请重新录制')),
    }))

  async function record(): Promise<void> {
    const line = ownLine()
    if (!line) return
    if (isOpen()) return warn('提交结果待恢复确认前不可重录')
    await during('requesting-microphone', async (isCurrent) => {
      const block = permissionBlock('microphone')
      // A block that is known beforehand leads to the settings, and the recorder isn't even made.
      if (block) return promptPermissionSettings(block, 'microphone-ceremony', isCurrent)
      const result = await recorderFor(line).start()
      if (!result.ok && isCurrent()) warn(result.message)
    })
  }

  async function chooseAudio(): Promise<void> {
    const line = ownLine()
    if (!line || !pick) return
    if (isOpen()) return warn('请先确认提交结果，再更换音色样本')
    await during('choosing-audio', async (isCurrent) => {
      const problem = await takePicked(line, isCurrent)
      if (problem && isCurrent()) page.showStatus(problem.message, problem.kind)
    })
  }

  /** Gives what went wrong. */
  async function takePicked(line: DraftLine, isCurrent: () => boolean): Promise<PickProblem | null> {
    // The picker's failures are told apart by their text: one that contains this code is about
    // storing, any other counts as unreadable.
    const picked = await pick?.(line.accountId).catch((error: unknown) => {
      return error instanceof Error && error.message.includes('ceremony_recording_store_failed') ? NOT_STORED : NOT_READ
    })
    // Null or undefined means that nothing was picked, which is no problem. An object with a
    // `message` is already a problem and is passed on.
    if (!picked || 'message' in picked) return picked ?? null
    // Unlike a spoken take, a picked file goes along with `isCurrent`, so that it isn't kept for a
    // visit that has ended.
    const keep = () => line.tell({ type: 'picked', recording: picked }, isCurrent)
    return inTurnOf(line)(keep).then(
      () => null,
      () => NOT_STORED,
    )
  }

  // Doesn't ask for `isOpen`, unlike recording and picking: a sample can be deleted even while the
  // outcome of the application is unknown.
  async function deleteRecording(): Promise<void> {
    const line = ownLine()
    if (!line || !take.value) return
    const isCurrent = page.captureVisit()
    preview.stop()
    await line.tell({ type: 'voice-deleted' }).catch(() => isCurrent() && warn('录音删除失败，请重试'))
  }

  async function play(): Promise<void> {
    if (!ownLine() || !take.value) return
    page.showStatus('', 'info')
    await preview.play(take.value)
  }

  function updateVoiceMode(voiceMode: CeremonyVoiceMode): void {
    // Refuses silently, so a caller can't tell from it whether the mode was changed.
    if (isHeldUp() || isOpen()) return
    preview.stop()
    page.showStatus('', 'info')
    page.change({ voiceMode })
  }

  return {
    view: computed<VoiceView>(() => ({
      recorderState: { phase: phaseOf(), recording: take.value },
      hasUploadedSample: Boolean(draft.value?.sampleAssetId),
      // What is being said isn't known yet, and an older sample doesn't look like it.
      waveform: isRecording.value ? null : waveform.value,
      playbackProgress: preview.progress.value,
      appRequired: !__PHONE__,
      canChooseAudio: pick !== undefined,
    })),
    action,
    /** Neither sending nor leaving gets in the way of it. */
    isActing,
    consent,
    // `record` looks for its line again when it runs. Between question and yes, the author may
    // have gone back to the standard voice, and then nothing is recorded.
    record: () => consent.ask(record),
    chooseAudio: () => consent.ask(chooseAudio),
    stop: () => recorder.value?.stop(),
    play,
    stopPlayback: preview.stop,
    deleteRecording,
    updateVoiceMode,
  }

  function phaseOf(): VoiceView['recorderState']['phase'] {
    // Comes first, because an older sample may still be in the draft during a new take and would
    // make it look `recorded`.
    if (isRecording.value) return 'recording'
    if (preview.isPlaying.value) return 'playing'
    return take.value ? 'recorded' : 'idle'
  }
}
