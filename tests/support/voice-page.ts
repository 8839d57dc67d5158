/*
 * Puts the app's voice modules together around state that a test can read and change: whether the
 * page is active or in front, its pending turns and its toasts. A take goes through speak into
 * sendVoiceSegment with the shared context. What is left in the outbox is taken up again by the
 * recovery or by tapRetry, and the history read from the service shows what has arrived. Opening
 * starts neither the worker nor the recovery; arrive does that.
 */
import { onTestFinished, vi } from 'vitest'
import type { PendingVoiceTurn } from '@/features/create/chat/messages/pending-voice-turns'
import type {
  PendingVoiceRecoveryOptions,
  VoiceSendContext,
} from '@/features/create/chat/voice/sending/voice-send-types'
import type { openVoicePhone } from './voice-phone'

type Phone = Awaited<ReturnType<typeof openVoicePhone>>

interface ChatMessage {
  seq: number
  role: string
  kind?: string
  userMessageEventId?: string
  replyToUserMessageEventId?: string
}

export const CHAT = 'chat-grandma-1'

/** The chat page after the app was started anew: what it knew is gone, what it has stored is there. */
export async function restartVoicePage(phone: Phone) {
  // After the reset, imports build new modules with empty memory, while the phone's storage and
  // files live outside them and stay. signIn is handed the new consumer-auth because the phone's
  // own import is still the old one. It has to run before openVoicePage, which reads the user id.
  vi.resetModules()
  await phone.signIn('linwan', await import('@/api/consumer-auth'))
  return openVoicePage(phone)
}

/** A chat page that speaks with the real back end, and hands its sending what the real page does. */
export async function openVoicePage(phone: Phone) {
  // Imported here and not at the top of the file, so that a page opened after a reset gets the new
  // modules. The names match the imports by position, so a new one needs the same place in both
  // lists.
  const [sending, retrying, discarding, recovering, outbox, files, own, archives, worker, api, guarded, identity] =
    await Promise.all([
      import('@/features/create/chat/voice/sending/send-voice-segment'),
      import('@/features/create/chat/voice/sending/retry-voice-message'),
      import('@/features/create/chat/voice/sending/discard-voice-message'),
      import('@/features/create/chat/voice/sending/create-pending-voice-recovery'),
      import('@/features/create/chat/voice/outbox/voice-outbox-records'),
      import('@/features/create/chat/voice/outbox/voice-outbox-files'),
      import('@/features/create/chat/voice/outbox/own-recordings'),
      import('@/features/create/chat/voice/archive/voice-archives'),
      import('@/features/create/chat/voice/archive/voice-outbox-worker'),
      import('@/features/create/chat/voice/delivery/voice-message-api'),
      import('@/features/create/chat/voice/delivery/guarded-voice-client'),
      import('@/features/account/login-identity'),
    ])
  // Read once, so the sign-in must be done by now. A later change of user isn't noticed by this
  // page.
  const userId = identity.getConsumerLoginIdentity()?.userId ?? ''
  const page = { isActive: true, isForeground: true, turns: [] as PendingVoiceTurn[], toasts: [] as string[] }
  let history: ChatMessage[] = []
  let ids = 0

  async function readHistory(): Promise<ChatMessage[]> {
    const { chats } = (await phone.call('GET', '/dev/interviewer')) as {
      chats: { chatId: string; messages: ChatMessage[] }[]
    }
    // Keeps what was read for historyVoiceEventIds, which answers without asking the service. A
    // chat that the service doesn't know yet counts as empty.
    return (history = chats.find(({ chatId }) => chatId === CHAT)?.messages ?? [])
  }

  const isActive = (): boolean => page.isActive
  const context: VoiceSendContext = {
    identity: {
      // Both kinds of id share one counter, so two made in the same millisecond still differ, such
      // as r1 and v2. The counter begins again with a new page, and there the time keeps them
      // apart.
      newClientRequestId: () => `r${(ids += 1)}-${Date.now()}`,
      newVoiceMessageId: () => `v${(ids += 1)}-${Date.now()}`,
    },
    store: { write: outbox.putVoiceOutboxEntry },
    delivery: api.createVoiceMessageApi({ client: guarded.createGuardedVoiceClient(isActive), isCurrent: isActive }),
    archive: {
      // An archive that already holds this file is left as it is, with its attempts and its retry
      // time. One that is missing, or has another file path, is put as new with no attempts.
      enqueue: ({ voiceMessageId, chatId, filePath, filename, mimeType }) =>
        archives.getVoiceArchive(userId, voiceMessageId)?.filePath === filePath ||
        archives.putVoiceArchive({
          ownerId: userId,
          voiceMessageId,
          chatId,
          filePath,
          filename,
          mimeType,
          state: 'pending',
          attempts: 0,
          retryAt: 0,
        }),
      wake: worker.startVoiceOutboxWorker,
    },
    // Uploads fail unless a test gives its own, for example through the changes of speak.
    upload: () => Promise.reject(new Error('network_error')),
    persistRecording: async ({ filePath, filename }) => (await files.resolveVoiceOutboxFile(filePath, filename)) ?? '',
    releaseRecording: (path) => own.releaseRecording(userId, path),
    isActive,
    isForeground: () => page.isForeground,
  }

  const options: PendingVoiceRecoveryOptions = {
    currentEpoch: () => 1,
    principalUserId: () => userId,
    readEntries: () => page.turns,
    setEntries: (turns) => void (page.turns = turns),
    readOutbox: outbox.readVoiceOutbox,
    // The signal and the check of the recovery take the place of the page's, so that an
    // interrupted recovery can stop its sending. The entry is both the segment and the state to
    // resume from.
    recover: (owner, entry, { signal, isCurrent }) =>
      sending.sendVoiceSegment(
        { ...context, readSignal: signal, isActive: isCurrent },
        { userId: owner, chatId: entry.chatId, segment: entry, resume: entry },
      ),
    async onRecovered() {
      // The history has to be read before the recovery goes on, because historyVoiceEventIds gives
      // only what the last reading found.
      await readHistory()
      return { historyReadSucceeded: true }
    },
    notify: (message) => void page.toasts.push(message),
    historyVoiceEventIds: () => history.flatMap(({ replyToUserMessageEventId }) => replyToUserMessageEventId ?? []),
  }
  const recovery = recovering.createPendingVoiceRecovery(options)
  /** What still runs of it answers nobody. */
  function kill(): void {
    recovery.interrupt()
    worker.stopVoiceOutboxWorker()
  }
  // Vitest runs these hooks in reverse order, so the phone's stubbed globals are still in place
  // here. The work is stopped first, and then the entries and their archives are removed.
  onTestFinished(() => {
    kill()
    for (const { clientRequestId, voiceMessageId } of outbox.readVoiceOutbox(userId)) {
      outbox.voiceOutboxStore.remove(userId, clientRequestId)
      archives.removeVoiceArchive(userId, voiceMessageId)
    }
  })
  const take = { filePath: '/tmp/take.wav', filename: 'voice-message.wav', mimeType: 'audio/wav', durationMs: 5000 }

  return {
    page,
    context,
    options,
    recovery,
    userId,
    take,
    kill,
    ...sending,
    ...retrying,
    ...discarding,
    ...recovering,
    ...outbox,
    ...archives,
    entry: () => outbox.readVoiceOutbox(userId)[0],
    speak: (changes: Partial<VoiceSendContext> = {}) =>
      sending.sendVoiceSegment({ ...context, ...changes }, { userId, chatId: CHAT, segment: take }),
    /** What the page does when it opens. */
    async arrive(): Promise<void> {
      await readHistory()
      worker.startVoiceOutboxWorker()
      if (recovery.arm()) await recovery.resume()
    },
    /** A tap on the bubble of the message that has failed. */
    async tapRetry() {
      const entry = outbox.readVoiceOutbox(userId)[0]
      // A test that comes here too early, or whose message went through, ends with this error and
      // not with a retry of something else.
      if (entry?.stage !== 'failed') throw new Error('There is nothing to retry')
      const result = await retrying.retryVoiceMessage(context, { userId, entry })
      recovery.observeOutcome(result)
      return result
    },
    spokenMessages: async () => (await readHistory()).filter(({ kind }) => kind === 'voice'),
    /** Two seconds later. */
    lookAgain: () => recovery.resume({ background: true }),
  }
}
