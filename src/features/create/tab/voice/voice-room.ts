import { watch } from 'vue'
import type { ConversationAutoRead } from '../../chat/conversation/conversation-types'
import { createAutoReadTargetTracker } from '../../chat/speech/auto-read-target'
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { createTextTurns } from '../turns/text-turns'
import type { Visit } from '../visit/visit'
import { watchSpokenPreset } from './preset-reads'
import { createRecording } from './recording'
import { createVoiceRecovery } from './voice-recovery'
import { createVoiceContexts } from './send-contexts'
import { createVoiceSending } from './sending'
import { watchSpokenEnds } from './spoken-ends'
import { createSpokenInput } from './spoken-input'
import { watchSpokenStates } from './spoken-states'
import type { SpokenTurns } from './spoken-turns'
import type { TakeOrigin } from './take-origin'

export interface VoiceRoomOptions {
  spoken: SpokenTurns
  turns: Pick<ReturnType<typeof createTextTurns>, 'composer' | 'inputLocked' | 'sendLocked'>
  /** Reads replies aloud. */
  autoRead?: Pick<ConversationAutoRead, 'captureRequest' | 'expectRef'>
  /** Something new is said, also when it was told before. What has gone stale holds nobody up any more. */
  onTurn?(): void
  /** The summary that "yes" would confirm now. */
  voiceReviewIntent?(): VoiceOutboxEntry['review']
  /** The question that is being answered now. */
  voiceReplyTarget?(): TakeOrigin['creationDeliveryRef']
  /** The server has a message that may confirm something. */
  handOffVoiceReview?(entry: VoiceOutboxEntry): unknown
}

const NOTHING_IS_READ: NonNullable<VoiceRoomOptions['autoRead']> = {
  captureRequest: () => ({ autoRead: false, generation: 0 }),
  expectRef: () => undefined,
}

/** Telling instead of typing: from the tap on the microphone until the message stands in the chat's history. */
export function createVoiceRoom(visit: Visit, room: ConversationRoom, options: VoiceRoomOptions) {
  const { spoken, turns } = options
  const { conversation } = room
  const input = createSpokenInput()
  const replyTarget = createAutoReadTargetTracker(options.autoRead ?? NOTHING_IS_READ)
  const isSendLocked = (): boolean => turns.sendLocked.value

  const contexts = createVoiceContexts({
    visit,
    room,
    onProgress: lookOn,
    onReceipt: options.handOffVoiceReview,
  })
  const recovery = createVoiceRecovery({ visit, room, input, spoken, contexts, replyTarget })
  const sending = createVoiceSending({
    visit,
    room,
    input,
    spoken,
    contexts,
    replyTarget,
    isSendLocked,
    recovery: recovery.pending,
    refresh: () => recovery.refresh(),
    onTurn: () => options.onTurn?.(),
    recordAgain() {
      if (recording.capture.inputMode.value === 'text') recording.switchInputMode()
      void recording.start()
    },
  })
  const recording = createRecording({
    visit,
    room,
    input,
    isSendLocked,
    composer: turns.composer,
    isInputLocked: () => turns.inputLocked.value,
    onStart() {
      options.onTurn?.()
      replyTarget.clear()
    },
    readPurpose: () => ({
      review: options.voiceReviewIntent?.(),
      creationDeliveryRef: options.voiceReplyTarget?.(),
    }),
    onTake: sending.sendTake,
  })
  const states = watchSpokenStates({ visit, room, spoken, onChange: lookOn })
  const preset = watchSpokenPreset({ visit, room, spoken })
  watchSpokenEnds(room, spoken)
  watch(conversation.messages, replyTarget.acceptHistory)

  /** Shows how far the messages are, and goes on looking after those that are under way. */
  function lookOn(): void {
    recovery.pending.sync()
    recovery.pending.watch()
  }

  /** The message that was told last has no reply yet, and nobody has said anything since. */
  function isAwaited(): boolean {
    return spoken.turns.value.some(({ clientRequestId, readState = 'idle', bubble, reply }) => {
      const token = input.tokenOf(clientRequestId)
      const { state, agentProcessing, recoveryPending, replyReadFailed } = bubble
      const isOnItsWay = state === 'uploading' || state === 'sending' || agentProcessing === true
      if (token === undefined || !conversation.isInputIntentCurrent(token)) return false
      return !reply && readState === 'idle' && !recoveryPending && !replyReadFailed && isOnItsWay
    })
  }

  function rest(): void {
    input.forget()
    replyTarget.clear()
    recovery.interrupt()
    states.stop()
    preset.stop()
  }

  return {
    recording,
    sending,
    /** Nothing else may be sent meanwhile. */
    isHolding: (): boolean => input.isBusy.value || recording.capture.isRecording.value || isAwaited(),
    /** Looks after what was told earlier. Call it once the open chat has been read. */
    recover: recovery.begin,
    /** Shows what waits in the chat that is open now. */
    showWaiting: recovery.pending.sync,
    /** The page is covered. */
    rest,
    /** Another chat is opened, or somebody else comes. */
    forget(): void {
      recording.leave()
      rest()
      spoken.forget()
    },
  }
}
