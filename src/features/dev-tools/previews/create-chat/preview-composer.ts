import { computed, proxyRefs, shallowRef, watch } from 'vue'
import { useCreateComposerShell } from '@/features/create/chat/use-create-composer-shell'
import { useVoiceCapture } from '@/features/create/chat/voice/capture/use-voice-capture'
import type { VoiceResult } from '@/features/create/chat/voice/capture/voice-capture-types'
import type { RecordingOperations } from '@/features/create/tab/screen/screen-types'
import { showToast } from '@/platform/messages'

const POSED_SECONDS = 33
const POSED_WAVEFORM = Array.from({ length: 40 }, (_, step) => 0.4 * (Math.sin(1.8 * step) + 1))

interface ComposerOptions {
  /** It looks as if somebody were speaking, and no microphone listens. */
  posesRecording: boolean
  /** It is open for writing. */
  isExpanded: boolean
  send(text: string): Promise<void>
}

/** The composer with the phone's own microphone. What is heard becomes text, and is sent as such. */
export function createPreviewComposer({ posesRecording, isExpanded, send }: ComposerOptions) {
  const shell = useCreateComposerShell()
  const capture = useVoiceCapture({ onVoiceResult: tellFailure })
  const { draft, draftRevision, inputMode, isRecording } = capture
  const isPosed = shallowRef(posesRecording)

  if (isExpanded) shell.expandFromFab()
  if (shell.expanded.value) inputMode.value = 'text'
  watch(inputMode, (mode) => (mode === 'text' ? shell.expandFromFab() : shell.collapse()))

  function tellFailure(result: VoiceResult): void {
    if (!result.ok && result.message) showToast({ text: result.message })
  }

  /** True when there was one. */
  function endPose(): boolean {
    const wasPosed = isPosed.value
    isPosed.value = false
    return wasPosed
  }

  const recording: RecordingOperations = {
    toggleInputMode() {
      if (!endPose() && !isRecording.value) return capture.toggleMode()
      if (isRecording.value) void capture.stopVoice()
      inputMode.value = 'text'
    },
    async voiceStart() {
      tellFailure(await capture.startVoice())
    },
    async voiceEnd() {
      if (endPose()) return
      const { ok } = await capture.stopVoice()
      if (ok) await send(draft.value)
    },
    voiceCancel() {
      endPose()
      void capture.cancelVoice()
    },
  }

  return {
    view: {
      // What was said becomes text before anything else can be said.
      composer: proxyRefs({ draft, draftRevision, inputLocked: false, sendLocked: capture.isRecognizing }),
      recording: proxyRefs({
        // The controls of a recording stand where the field would be.
        inputMode: computed(() => (isPosed.value ? 'voice' : inputMode.value)),
        isRecording: computed(() => isPosed.value || isRecording.value),
        elapsedSeconds: computed(() => (isPosed.value ? POSED_SECONDS : capture.elapsedSeconds.value)),
        waveform: computed(() => (isPosed.value ? POSED_WAVEFORM : capture.waveform.value)),
        limitReached: capture.limitReached,
        countdownSeconds: capture.recordingCountdownSeconds,
        countdownVisible: capture.recordingCountdownVisible,
      }),
    },
    recording,
    replaceDraft: capture.replaceDraft,
    release: capture.release,
  }
}
