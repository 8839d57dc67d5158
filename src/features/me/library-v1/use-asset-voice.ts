/*
 * Keeps a sound for the character in view until the library has saved it. A recording arrives as a
 * take from the recorder, a picked file passes a probe, and both end in choose, the one place that
 * sets chosen and gives back the file it replaces. save first prepares the media and then attaches
 * it to the asset. The player follows audioUrl, which falls back to the saved voice when nothing
 * waits. Another asset id resets it all, so a sound can't pass from one asset to the next.
 */
import { computed, onScopeDispose, shallowReadonly, shallowRef, watch } from 'vue'
import { anyFileChooser } from '@/platform/choose-file'
import { fileFacts } from '@/platform/file-facts'
import { showToastText } from '@/platform/messages'
import { removeVoiceFile } from '@/platform/recorder/voice-take'
import type { AssetMediaSource } from './asset-library-port'
import { createLibraryOperationKey, type AssetLibraryRecord, type AssetMediaRef } from './asset-records'
import { createAssetVoiceRecorder, type VoiceRecorderPhase } from './asset-voice-recorder'
import type { LibraryRoom } from './library-room'
import { outcomeOf } from './port-outcome'
import { probeAudioFile } from './probe-audio-file'
import { useVoicePlayer } from './use-voice-player'

const AUDIO_ENDINGS = ['.mp3', '.m4a', '.wav', '.aac', '.ogg', '.webm']
const LONGEST_SECONDS = 10

interface VoiceOptions {
  asset(): AssetLibraryRecord | null
  onSaved(asset: AssetLibraryRecord): void
}

/** A character's voice: spoken or picked, heard, and saved. */
export function useAssetVoice(room: LibraryRoom, { asset, onSaved }: VoiceOptions) {
  const { port } = room
  /** Waits to be saved. */
  const chosen = shallowRef<AssetMediaSource | null>(null)
  /** The same, once the library has it: a save that has failed is only sent again. */
  const prepared = shallowRef<AssetMediaRef | null>(null)
  // Also tells which check counts: once another or none stands here, the result of the earlier one
  // is unwanted.
  const checking = shallowRef<{ cancel(): void } | null>(null)
  const phase = shallowRef<VoiceRecorderPhase>('idle')
  const seconds = shallowRef(0)
  let ticker: ReturnType<typeof setInterval> | undefined
  /** Whose voice is being recorded. */
  let spokenFor = ''

  // What waits to be saved comes before the saved voice, so people hear what save() would send.
  const audioUrl = computed(() => prepared.value?.url ?? chosen.value?.filePath ?? asset()?.voice?.url ?? '')
  const player = useVoicePlayer(() => audioUrl.value)
  const recorder = createAssetVoiceRecorder({
    purpose: 'microphone-asset-library',
    onPhase: follow,
    // A take can arrive after somebody has turned away. It was never chosen, so its file has to be
    // removed here.
    onTake: (take) => (isWanted() ? choose(take) : removeVoiceFile(take.filePath)),
    onError: (message) => void (room.isActive.value && showToastText(message)),
  })

  // Compares with the asset that the recording was begun for, not merely whether some asset is
  // open.
  const isWanted = (): boolean => room.isActive.value && asset()?.assetId === spokenFor
  const isIdle = (): boolean => !room.isBusy.value && phase.value === 'idle'

  /** What stood there is given back, unless the library keeps it. */
  function choose(next: AssetMediaSource | null): void {
    const before = chosen.value?.filePath
    player.stop()
    chosen.value = next
    prepared.value = null
    // The file stays if it is chosen again or if the asset's voice points to it, as it can right
    // after a save.
    if (before && before !== next?.filePath && before !== asset()?.voice?.url) removeVoiceFile(before)
  }

  function follow(next: VoiceRecorderPhase): void {
    phase.value = next
    // Cleared at each phase, so two tickers can't count at once.
    clearInterval(ticker)
    if (next !== 'recording') return
    ticker = setInterval(() => {
      seconds.value += 1
      // The seconds go up before the check, so the tenth tick stops the recording with 10 on show.
      if (seconds.value >= LONGEST_SECONDS) stopRecording()
    }, 1000)
  }

  function record(): void {
    const shown = asset()
    if (!shown || !isIdle()) return
    player.stop()
    // Set before the recorder starts, since isWanted() measures the take against it.
    spokenFor = shown.assetId
    seconds.value = 0
    void recorder.start()
  }

  function stopRecording(): void {
    // Ends the count at once, though the recorder may still need a while to hand over the take.
    clearInterval(ticker)
    recorder.stop()
  }

  function cancelRecording(): void {
    recorder.interrupt()
    seconds.value = 0
  }

  async function upload(): Promise<void> {
    if (!isIdle() || checking.value) return
    const pick = anyFileChooser()
    if (!pick) return showToastText('当前设备可使用录音采集声音')
    // Taken before the chooser opens, because much can change while somebody looks for a file.
    const isCurrent = room.capture()
    const path = await pick(AUDIO_ENDINGS).catch((error: unknown) => {
      // A cancelled choice is recognised by its message alone, in upper or lower case, and passes
      // in silence.
      const isCancelled = error instanceof Error && /cancel/i.test(error.message)
      if (!isCancelled && isCurrent()) showToastText('无法读取音频，请重试或使用录音')
      return null
    })
    // null stands for a failure that has been dealt with. An empty path is a choice without a file
    // and gets its own message below.
    if (path === null) return
    if (!isCurrent()) return removeVoiceFile(path)
    if (!path) return showToastText('无法读取音频，请重新选择')
    await check(path, isCurrent)
  }

  async function check(path: string, isCurrent: () => boolean): Promise<void> {
    const source = { filePath: path, ...(await fileFacts(path)) }
    const probe = probeAudioFile(source)
    checking.value = probe
    const problem = await probe.problem
    // Worked out before checking is emptied, or the last condition could not hold.
    const isWantedYet = isCurrent() && room.isActive.value && checking.value === probe
    // Empties only its own entry, for a later check may stand there by now.
    if (checking.value === probe) checking.value = null
    if (isWantedYet && !problem) return choose(source)
    removeVoiceFile(path)
    if (isWantedYet) showToastText(problem)
  }

  async function save(): Promise<void> {
    const shown = asset()
    const source = chosen.value
    if (!shown || !source) return
    await room.during(async (isCurrent) => {
      // Skipped when an earlier save got this far and only saveVoice failed.
      if (!prepared.value) {
        const media = await outcomeOf(port.prepareMedia(source, 'audio', createLibraryOperationKey()))
        if (!isCurrent()) return
        if (!media.ok) return showToastText(media.message)
        prepared.value = media.data
      }
      const saved = await outcomeOf(port.saveVoice(shown.assetId, prepared.value, shown.revision))
      if (!isCurrent()) return
      if (!saved.ok) return showToastText(saved.message)
      // Before choose(null), which looks at the asset's voice to decide whether the file may be
      // removed.
      onSaved(saved.data)
      choose(null)
      showToastText('声音已保存')
    })
  }

  /** Ends playing, recording and the check of a picked sound. A sound that waits to be saved stays. */
  function rest(): void {
    // Emptying checking as well makes the waiting check() remove its file without a message.
    checking.value?.cancel()
    checking.value = null
    cancelRecording()
    player.stop()
  }

  function reset(): void {
    rest()
    choose(null)
  }

  // Watches the id, not the record: a save puts a new record with the same id there and must not
  // reset anything. 'sync' clears the old sound in the same step in which the asset changes.
  watch(() => asset()?.assetId, reset, { flush: 'sync' })
  onScopeDispose(() => {
    reset()
    player.close()
    recorder.dispose()
  })

  return {
    audioUrl,
    isDirty: computed(() => chosen.value !== null),
    isRecording: computed(() => phase.value === 'recording'),
    /** Nothing else can be begun meanwhile. */
    isHeldUp: computed(() => checking.value !== null || phase.value === 'requesting' || phase.value === 'stopping'),
    seconds: shallowReadonly(seconds),
    player,
    record,
    stopRecording,
    cancelRecording,
    upload,
    save,
    rest,
    reset,
  }
}
