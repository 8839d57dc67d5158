/*
 * Sends spoken takes to one fixed chat through the app's own voice code, and keeps two lists
 * current for whoever shows them: turns still waiting, and messages in the chat. Sending,
 * retrying, discarding and recovering share one context of outbox, delivery and archive. Results
 * of a send or a retry go through follow to the recovery, which reads the outbox and writes the
 * waiting list. Once a turn is recovered, the chat is fetched again.
 */
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { fetchMessages } from '@/features/create/chat/api/message-pages'
import type { HistoryItem } from '@/features/create/chat/api/chat-records'
import { newClientRequestId } from '@/features/create/chat/history/chat-rules'
import type { PendingVoiceTurn } from '@/features/create/chat/messages/pending-voice-turns'
import { voiceBubbleFromHistory } from '@/features/create/chat/messages/voice-bubble'
import { getVoiceArchive, putVoiceArchive } from '@/features/create/chat/voice/archive/voice-archives'
import { startVoiceOutboxWorker } from '@/features/create/chat/voice/archive/voice-outbox-worker'
import type { CapturedVoiceSegment } from '@/features/create/chat/voice/capture/voice-capture-types'
import { createGuardedVoiceClient } from '@/features/create/chat/voice/delivery/guarded-voice-client'
import { createVoiceMessageApi } from '@/features/create/chat/voice/delivery/voice-message-api'
import { releaseRecording } from '@/features/create/chat/voice/outbox/own-recordings'
import { resolveVoiceOutboxFile } from '@/features/create/chat/voice/outbox/voice-outbox-files'
import {
  getVoiceOutboxEntry,
  putVoiceOutboxEntry,
  readVoiceOutbox,
} from '@/features/create/chat/voice/outbox/voice-outbox-records'
import { createPendingVoiceRecovery } from '@/features/create/chat/voice/sending/create-pending-voice-recovery'
import { discardVoiceMessage } from '@/features/create/chat/voice/sending/discard-voice-message'
import { retryVoiceMessage } from '@/features/create/chat/voice/sending/retry-voice-message'
import { sendVoiceSegment } from '@/features/create/chat/voice/sending/send-voice-segment'
import type { VoiceSendContext, VoiceSendResult } from '@/features/create/chat/voice/sending/voice-send-types'

/** A chat of the sample person that `?as=linwan` signs in. */
const chatId = 'chat-grandma-1'
/**
 * Asked anew at each use, so that every step belongs to whoever is signed in at that moment.
 */
const owner = (): string => getConsumerLoginIdentity()?.userId ?? ''

export interface Shown {
  /** What the phone still looks after. */
  waiting: PendingVoiceTurn[]
  /** What stands in the chat. */
  told: HistoryItem[]
}

/**
 * An empty text falls through to the transcript as well, because of the ||. Without a bubble or a
 * transcript the result is an empty string, never undefined.
 */
export const wordsOf = ({ text, voice }: HistoryItem): string =>
  text || (voiceBubbleFromHistory(voice)?.transcript ?? '')

/** All that the chat page does for what was spoken, without the chat. */
export function openSpeaking(shown: Shown, notify: (message: string) => void) {
  const client = createGuardedVoiceClient(() => true)
  const context: VoiceSendContext = {
    identity: { newClientRequestId, newVoiceMessageId: newClientRequestId },
    store: { write: putVoiceOutboxEntry },
    delivery: createVoiceMessageApi({ client }),
    archive: {
      enqueue({ voiceMessageId, filePath, filename, mimeType }) {
        const recording = { ownerId: owner(), voiceMessageId, chatId, filePath, filename, mimeType }
        // A recording that is already archived counts as enqueued and is left alone. Writing it
        // again would set its state back to pending and its attempts to 0.
        const isKnown = getVoiceArchive(owner(), voiceMessageId) !== undefined
        return isKnown || putVoiceArchive({ ...recording, state: 'pending', attempts: 0, retryAt: 0 })
      },
      wake: startVoiceOutboxWorker,
    },
    // A direct upload is turned down; the recording goes through archive.enqueue.
    upload: () => Promise.reject(new Error('The sound follows its message')),
    // A file that can't be resolved becomes an empty path, so the caller gets a string in either
    // case.
    persistRecording: async ({ filePath, filename }) => (await resolveVoiceOutboxFile(filePath, filename)) ?? '',
    releaseRecording: (path) => releaseRecording(owner(), path),
    // recovery is declared further down, so this must not run before that line has been reached.
    // It is called during a send, which starts later.
    onProgress() {
      recovery.sync()
      recovery.watch()
    },
  }

  const recovery = createPendingVoiceRecovery({
    // With a constant epoch, nothing that was begun earlier becomes outdated by a newer one.
    currentEpoch: () => 0,
    principalUserId: owner,
    readEntries: () => shown.waiting,
    // The list is replaced, not changed in place. void keeps the assigned value from being
    // returned.
    setEntries: (turns) => void (shown.waiting = turns),
    readOutbox: readVoiceOutbox,
    // The entry goes in twice: as the sound to send and as the record to resume from. The
    // recovery's own signal and check are passed under the names that the sending uses, so both
    // end together.
    recover: (userId, entry, { signal: readSignal, isCurrent: isActive }) =>
      sendVoiceSegment({ ...context, readSignal, isActive }, { userId, chatId, segment: entry, resume: entry }),
    async onRecovered() {
      // Reads from the beginning, at most 200 messages, and replaces what was told as a whole.
      // Nothing is merged, so no message can be doubled.
      shown.told = (await fetchMessages({ chatId, afterSeq: 0, limit: 200 })).items
      return {}
    },
    notify,
    // Items that answer no voice turn add an empty array, which flatMap drops. What remains are
    // the ids of turns that have a reply in the chat.
    historyVoiceEventIds: () => shown.told.flatMap((item) => item.replyToUserMessageEventId ?? []),
  })

  // The recovery hears of every outcome, but the person only of a final failure. A result with ok
  // false and pending true stays quiet, since that turn is still being looked after.
  function follow(result: VoiceSendResult): void {
    recovery.observeOutcome(result)
    if (!result.ok && !result.pending) notify(result.message)
    recovery.watch()
  }

  return {
    async send({ filePath, durationMs, recordedAt, cleanup }: CapturedVoiceSegment): Promise<void> {
      // Only the ending is taken over: a path ending in 7.wav becomes take.wav. The type is fixed,
      // so the captured sound has to be WAV.
      const filename = `take.${filePath.split('.').pop()}`
      const segment = { filePath, filename, mimeType: 'audio/wav', durationMs, recordedAt }
      follow(await sendVoiceSegment(context, { userId: owner(), chatId, segment }))
      // The outbox may still point to this very file, and cleaning up would then take the sound
      // from a turn that is waiting. So it is done only when no entry has this path.
      if (!readVoiceOutbox(owner()).some((entry) => entry.filePath === filePath)) cleanup?.()
    },
    async retry({ clientRequestId }: PendingVoiceTurn): Promise<void> {
      // The turn comes from a list that may be older than the outbox, so its entry is looked up
      // again. If it is gone, nothing is sent.
      const entry = getVoiceOutboxEntry(owner(), clientRequestId)
      if (entry) follow(await retryVoiceMessage(context, { userId: owner(), entry }))
    },
    async discard({ clientRequestId }: PendingVoiceTurn): Promise<void> {
      const entry = getVoiceOutboxEntry(owner(), clientRequestId)
      // Without an entry this is undefined and nothing is reported. The sync below runs in any
      // case, so the waiting list follows the outbox even then.
      const discarded = entry && (await discardVoiceMessage(context, { userId: owner(), entry }))
      if (discarded?.ok === false && discarded.message) notify(discarded.message)
      recovery.sync()
    },
    /** Looks after what an earlier visit has left. */
    async recover(): Promise<void> {
      startVoiceOutboxWorker()
      // Resuming depends on arm, but watching starts either way.
      if (recovery.arm()) await recovery.resume()
      recovery.watch()
    },
  }
}
