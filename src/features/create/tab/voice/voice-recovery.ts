/*
 * Connects the recovery of interrupted voice messages with the open conversation. `begin` looks
 * again at failed messages, resumes the sending of open ones and settles what the history already
 * tells; each recovered message leads through `onRecovered` to a fresh read of the chat. Late
 * sounds set off a look at failed messages by themselves. Since a visit can end during any wait,
 * the steps check after awaiting whether they still matter.
 */
import { onScopeDispose } from 'vue'
import { pause } from '@/lib/pause'
import { showToast } from '@/platform/messages'
import { answeredVoiceEventIds } from '../../chat/messages/visible-messages'
import type { createAutoReadTargetTracker } from '../../chat/speech/auto-read-target'
import { soundListeners } from '../../chat/voice/archive/archive-work'
import { startVoiceOutboxWorker } from '../../chat/voice/archive/voice-outbox-worker'
import { readVoiceOutbox } from '../../chat/voice/outbox/voice-outbox-records'
import { createPendingVoiceRecovery } from '../../chat/voice/sending/create-pending-voice-recovery'
import { sendVoiceSegment } from '../../chat/voice/sending/send-voice-segment'
import type { HistoryReadOutcome, RecoveredVoiceContext, VoiceSent } from '../../chat/voice/sending/voice-send-types'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import { findOpenAnswers } from './awaited-deliveries'
import { refreshFailedVoices } from './failed-voices'
import type { VoiceContexts } from './send-contexts'
import type { SpokenInput } from './spoken-input'
import type { SpokenTurns } from './spoken-turns'

interface RecoveryOptions {
  visit: Visit
  room: ConversationRoom
  input: SpokenInput
  spoken: SpokenTurns
  contexts: VoiceContexts
  replyTarget: ReturnType<typeof createAutoReadTargetTracker>
}

/** A server listens to a sound before it answers. */
const LISTENING_MS = 5000

/** Finds out what became of messages whose sending was cut off, and shows them in the open chat until then. */
export function createVoiceRecovery({ visit, room, input, spoken, contexts, replyTarget }: RecoveryOptions) {
  const { conversation } = room
  const { principalUserId, currentChatId, awaitedChat, messages, restoreState } = conversation
  // Counted up by `interrupt` and read by the recovery as its epoch.
  let visits = 0

  const pending = createPendingVoiceRecovery({
    requests: room.requests,
    currentEpoch: () => visits,
    // Until the user is known, the owner of the awaited chat stands in.
    principalUserId: () => principalUserId.value || (awaitedChat.value?.ownerId ?? ''),
    readEntries: () => spoken.turns.value,
    setEntries: spoken.show,
    readOutbox(userId) {
      return readVoiceOutbox(userId).filter(({ chatId }) => conversation.isInTalk(chatId))
    },
    recover(userId, entry, { signal, isCurrent }) {
      // The entry gets the token of the input it was last sent under. There is none after
      // `forget`, or when this page hasn't sent it.
      const context = contexts({ signal, isCurrent, token: input.tokenOf(entry.clientRequestId) })
      const { chatId, filePath, filename, mimeType, durationMs } = entry
      const segment = { filePath, filename, mimeType, durationMs }
      return sendVoiceSegment(context, { userId, chatId, segment, resume: entry })
    },
    onRecovered,
    notify: (text) => showToast({ text }),
    // Null means that the history can't be judged yet, which is not the same as an empty list,
    // where it shows no answers.
    historyVoiceEventIds: () => (restoreState.value === 'ready' ? shownWithReplies() : null),
  })

  /** The messages that the history shows with everything that was said to them. */
  function shownWithReplies(): string[] {
    const isShown = ({ seq, content }: { seq?: number; content: string }): boolean =>
      messages.value.some((row) => row.role === 'assistant' && row.seq === seq && row.content === content)
    return [...answeredVoiceEventIds(messages.value)].filter((eventId) => {
      const turn = spoken.turns.value.find(({ userMessageEventId }) => userMessageEventId === eventId)
      // Each reply of the pending turn must stand in the history with the same seq and the same
      // content. Without a turn, or without replies in it, there is nothing to miss, and the event
      // counts as shown.
      return (turn?.replies ?? []).every(isShown)
    })
  }

  /** Reads what the chat has come to. False when it couldn't be read, or matters no more. */
  async function refresh(
    isCurrent = (): boolean => true,
    asked: Parameters<typeof conversation.refreshLatest>[0] = {},
  ) {
    const isSameVisit = visit.captureVisit()
    const isLive = (): boolean => isCurrent() && isSameVisit()
    if (!isLive()) return false
    // After a failed restore there is no list to refresh, so the whole room is restored. That path
    // gives no result of its own, which is why the state is looked at again below.
    if (restoreState.value === 'failed') await room.restore()
    else if (!(await conversation.refreshLatest(asked))) return false
    if (!isLive() || conversation.restoreState.value === 'failed') return false
    pending.acknowledgePresented()
    room.keepSnapshot()
    return true
  }

  async function onRecovered(
    sent: VoiceSent | undefined,
    { signal, isCurrent, userMessageEventId, acknowledgePresented }: RecoveredVoiceContext,
  ): Promise<HistoryReadOutcome> {
    // The receipt is remembered before the read and accepted after it, when the rows that the read
    // has brought can be passed along.
    if (sent) replyTarget.rememberReceipt(sent)
    const eventId = sent?.result.voiceMessage.userMessageEventId ?? userMessageEventId
    const entry = readVoiceOutbox(principalUserId.value).find((one) => one.userMessageEventId === eventId)
    // Set only if the message belongs to another chat than the open one: with 'b' open, an entry
    // of 'a' gives 'a', an entry of 'b' gives undefined.
    const chatId = entry && entry.chatId !== currentChatId.value ? entry.chatId : undefined
    const isRead = await refresh(isCurrent, { userMessageEventId: eventId, chatId, signal })
    // Leaves before anything is acknowledged for this event, so an unread answer isn't taken for a
    // presented one.
    if (!isRead) return { historyReadSucceeded: false }
    if (entry && chatId) {
      const { voiceMessageId: messageId } = entry
      conversation.tellTurnEnd({ messageId, medium: 'voice', chatId, outcome: 'answered' })
    }
    // For another chat the successful read is enough. In the open one the rows must really hold an
    // answer to the event.
    if (eventId && (chatId || answeredVoiceEventIds(messages.value).has(eventId))) acknowledgePresented(eventId)
    if (sent) replyTarget.accept(sent, messages.value)
    const preserveClientRequestIds = await findOpenAnswers(room, isCurrent)
    return { preserveClientRequestIds, historyReadSucceeded: true }
  }

  async function recoverAll(isCurrent: () => boolean): Promise<void> {
    // Stands before the check for user and chat, so the worker is started even if either is still
    // unknown.
    pending.arm()
    startVoiceOutboxWorker()
    const [userId, chatId] = [principalUserId.value, currentChatId.value]
    if (!userId || !chatId) return
    // Comes before the second `arm`, whose result decides whether there is something to resume.
    await refreshFailedVoices(contexts(), userId, conversation.isInTalk)
    if (!isCurrent()) return
    if (pending.arm()) {
      await pending.resume()
      if (!isCurrent()) return
      pending.watch()
    }
    const preserveClientRequestIds = await findOpenAnswers(room, isCurrent)
    // Messages whose answers are still open are named, so that settling keeps them.
    if (isCurrent()) pending.settle({ preserveClientRequestIds })
  }

  /** A message that has failed for want of its sound may be answered once that has arrived late. */
  async function lookAtFailed(): Promise<void> {
    const isCurrent = visit.captureVisit()
    // Looks once right away, and once more five seconds after the first look has ended, since the
    // answer may not be there when the sound has just arrived.
    for (const afterMs of [0, LISTENING_MS]) {
      await pause(afterMs)
      if (!isCurrent() || !principalUserId.value) return
      await refreshFailedVoices(contexts(), principalUserId.value, conversation.isInTalk)
      if (!isCurrent()) return
      pending.sync()
      pending.watch()
    }
  }

  // What `add` returns is run when the surrounding scope ends, so this has to be called within an
  // effect scope. Errors are swallowed, because nobody awaits this look.
  onScopeDispose(soundListeners.add(() => void lookAtFailed().catch(() => undefined)))

  return {
    pending,
    refresh,
    /** Call it once the open chat has been read. */
    async begin(): Promise<void> {
      const isCurrent = visit.captureVisit()
      try {
        await recoverAll(isCurrent)
      } catch {
        // A recovery that breaks off still brings the turns in line with the outbox, unless the
        // visit has changed meanwhile.
        if (isCurrent()) pending.sync()
      }
    },
    interrupt(): void {
      // The epoch moves on first, so whatever the interruption sets off already finds the old one
      // past.
      visits += 1
      pending.interrupt()
    },
  }
}
