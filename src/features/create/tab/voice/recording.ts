import { watch } from 'vue'
import { androidVoiceRecorder } from '@/platform/android-voice-recorder'
import { writeLog } from '@/platform/log'
import { showToast } from '@/platform/messages'
import { takeVoice } from '@/platform/one-voice'
import { isPermissionNoticeOpen } from '@/platform/permission-notice'
import { keepScreenAwake } from '@/platform/screen-awake'
import { nativePlatformName } from '@/platform/system-info'
import { createVoiceStream } from '../../chat/voice-stream-runtime'
import { useVoiceCapture } from '../../chat/voice/capture/use-voice-capture'
import type { CapturedVoiceSegment, VoiceRecorder, VoiceResult } from '../../chat/voice/capture/voice-capture-types'
import type { VoiceCaptureIdentity } from '../../chat/voice/sending/voice-send-types'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { ComposerText } from '../turns/composer-text'
import type { Visit } from '../visit/visit'
import { createAndroidRecorder } from './android-recorder'
import { LOG_SOURCE } from './send-contexts'
import type { SpokenInput } from './spoken-input'
import { identifyTake, type TakeOrigin } from './take-origin'

interface RecordingOptions {
  visit: Visit
  room: ConversationRoom
  input: SpokenInput
  composer: ComposerText
  isInputLocked(): boolean
  isSendLocked(): boolean
  /** What a take that begins now is for, besides telling. */
  readPurpose(): Pick<TakeOrigin, 'review' | 'creationDeliveryRef'>
  /** A recording begins: replies that wait to be read aloud no longer are. */
  onStart(): void
  /** Sends what was recorded, or keeps it. True when it has arrived. */
  onTake(taken: CapturedVoiceSegment, origin: TakeOrigin): Promise<boolean>
}

export type Recording = ReturnType<typeof createRecording>

/** One tap, up to three minutes of talk, another tap. */
export function createRecording(options: RecordingOptions) {
  const { visit, room, input, composer, onTake } = options
  const { conversation } = room
  const { principalUserId, currentChatId } = conversation
  let origin: TakeOrigin | undefined
  let lastSend: Promise<boolean> | undefined
  let isEnding = false

  const capture = useVoiceCapture({ onVoiceResult, deferRecognition: true, ...androidRecorder() })

  function androidRecorder(): { recorder?: VoiceRecorder } {
    const native = androidVoiceRecorder()
    if (!native) return {}
    const isActive = ({ ownerId, chatId }: VoiceCaptureIdentity): boolean =>
      visit.activity.active && principalUserId.value === ownerId && currentChatId.value === chatId
    const recorder = createAndroidRecorder({
      native,
      isActive,
      captureIdentity() {
        if (!origin) throw new Error('recording_owner_required')
        return identifyTake(origin)
      },
      openStream: (identity) => createVoiceStream(identity, () => isActive(identity)),
      onCaptureMetrics: (metrics) =>
        writeLog({
          level: 'info',
          source: LOG_SOURCE,
          message: `[creation_voice_capture] ${JSON.stringify(metrics)}`,
        }),
    })
    return { recorder }
  }

  function onVoiceResult(result: VoiceResult): void {
    const taken = result.ok ? capture.takeRecordedSegment() : undefined
    if (taken && origin) lastSend = onTake(taken, origin).catch(() => false)
    // A failure is told only while the page is open.
    else if (!result.ok && result.message && visit.activity.active) showToast({ text: result.message })
  }

  async function start(): Promise<void> {
    if (options.isSendLocked() || !capture.canStartVoice()) return
    const token = conversation.beginInputIntent()
    const isHere = visit.captureVisit()
    const isWanted = (): boolean => isHere() && conversation.isInputIntentCurrent(token)
    await input.during(token, () => begin(token, isWanted))
  }

  async function begin(token: number, isWanted: () => boolean): Promise<void> {
    options.onStart()
    if (!currentChatId.value) await conversation.ensureInputChat(token).catch(() => undefined)
    if (!isWanted() || options.isInputLocked() || !capture.canStartVoice()) return
    const chatId = currentChatId.value
    if (!chatId) return void showToast({ text: '刚才没连上，请再试一次。' })
    // Other voices of the app stop: nobody has to talk over them.
    takeVoice(() => undefined)()
    conversation.interruptAutoRead()
    lastSend = undefined
    const isHere = visit.captureVisit()
    origin = { ownerId: principalUserId.value, chatId, token, isHere, ...options.readPurpose() }
    const started = await capture.startVoice()
    if (started.ok || !isWanted()) return
    const isExplained =
      started.reason === 'permission_denied' && (nativePlatformName() === 'ios' || isPermissionNoticeOpen())
    if (started.message && !isExplained) showToast({ text: started.message })
  }

  async function end(): Promise<boolean> {
    if (isEnding) return false
    isEnding = true
    const isHere = visit.captureVisit()
    try {
      const stopped = await capture.stopVoice()
      return stopped.ok && isHere() && (await (lastSend ?? true))
    } finally {
      isEnding = false
    }
  }

  /** True when nothing of it is left. */
  async function cancel(): Promise<boolean> {
    if (!capture.isRecording.value || capture.limitReached.value || isEnding) return false
    const { ok } = await capture.cancelVoice()
    showToast({ text: '已取消录音' })
    return ok
  }

  // At once: a page that closes in the middle is told nothing later.
  watch(capture.isRecording, (isRecording) => keepScreenAwake(isRecording), { flush: 'sync' })
  // A text that was begun earlier is there to be gone on with.
  watch(
    composer.draft,
    (draft) => {
      if (draft.trim() && capture.inputMode.value === 'voice') capture.toggleMode()
    },
    { immediate: true },
  )

  return {
    capture,
    isRunning: (): boolean => capture.isRecording.value || capture.isRecognizing.value,
    start,
    /** True when what was told has arrived. */
    end,
    cancel,
    switchInputMode(): void {
      if (!options.isInputLocked() && !capture.isRecording.value) capture.toggleMode()
    },
    /** Call it before the page is left: what was told until now is kept. */
    leave: capture.leaveVoice,
  }
}
