import type { RequestRunner } from '../../../requests/request-runner'
import { currentAttemptId } from '../../delivery/voice-delivery-state'
import type { VoiceOutboxEntry } from '../../outbox/voice-outbox-entry'
import { updateVoiceOutboxRecord } from '../../outbox/voice-outbox-records'
import type { PendingVoiceRecoveryOptions } from '../voice-send-types'
import { projectPendingVoiceTurns, type ReadMarks } from './project-voice-turns'

/** What is known of an entry only until the page begins anew. */
interface Memo {
  /** Whether the chat shows the reply. */
  presentation?: 'presented' | 'failed'
  /** A step couldn't be written down. */
  checkpointFailed?: boolean
  /** Something that follows from the message isn't decided. */
  businessPending?: boolean
}

/** The page and the user that a piece of work belongs to. */
export interface RecoveryScope {
  key: string
  userId: string
}

export interface OutboxRead {
  /** False: these are the entries of the last time. */
  readable: boolean
  entries: VoiceOutboxEntry[]
}

export type OutboxView = ReturnType<typeof createOutboxView>

/** The outbox together with what the page has seen of it. */
export function createOutboxView(options: PendingVoiceRecoveryOptions, requests: RequestRunner) {
  const memos = new Map<string, Memo>()
  let latest: { scope: string; entries: VoiceOutboxEntry[] } | undefined

  function scope(): RecoveryScope | undefined {
    const userId = options.principalUserId()
    return userId ? { userId, key: JSON.stringify([options.currentEpoch(), userId]) } : undefined
  }

  /** A new attempt, and a message that has arrived, begin with nothing. */
  function memoOf({ key }: RecoveryScope, entry: VoiceOutboxEntry): Memo {
    const { chatId, clientRequestId, retryAttemptId, voiceMessageId, attempts, userMessageEventId } = entry
    const names = [key, chatId, clientRequestId, retryAttemptId, voiceMessageId, attempts, userMessageEventId]
    const memoKey = JSON.stringify(names)
    const memo = memos.get(memoKey) ?? {}
    memos.set(memoKey, memo)
    return memo
  }

  const readKey = ({ key }: RecoveryScope, entry: VoiceOutboxEntry): string =>
    JSON.stringify(['voice-read', key, entry.chatId, entry.clientRequestId, currentAttemptId(entry)])

  function read(own: RecoveryScope): OutboxRead {
    let readable = true
    try {
      latest = { scope: own.key, entries: options.readOutbox(own.userId) }
    } catch {
      readable = false
    }
    const known = latest?.scope === own.key ? latest.entries : []
    return { readable, entries: known.map((entry) => withMemo(entry, memoOf(own, entry))) }
  }

  function needsBackgroundRead(own: RecoveryScope, entry: VoiceOutboxEntry): boolean {
    const { stage, dispatchAttempted, deliveryProgress } = entry
    const { presentation, businessPending } = memoOf(own, entry)
    return (
      (stage === 'delivering' && dispatchAttempted !== false) ||
      (stage === 'awaiting-history' && presentation !== 'presented') ||
      businessPending === true ||
      deliveryProgress === 'unknown'
    )
  }

  function show(own: RecoveryScope, { readable, entries }: OutboxRead = read(own)): void {
    const marksOf = (entry: VoiceOutboxEntry): ReadMarks => {
      const recoveryBusy = requests.isInteractive(readKey(own, entry))
      const isQuiet = memoOf(own, entry).presentation === 'presented' || isOnItsWay(entry)
      if (readable && isQuiet) return { readState: 'idle', recoveryBusy }
      return { readState: readable && recoveryBusy ? 'loading' : 'failed', recoveryBusy }
    }
    const shown = options.readEntries()
    const turns = projectPendingVoiceTurns(entries, shown, marksOf)
    // Most looks find nothing new, and the chat would draw the same entries again.
    if (JSON.stringify(turns) !== JSON.stringify(shown)) options.setEntries(turns)
  }

  /** The outcome couldn't be read, or not be written down. The bubble offers to look again. */
  function noteFailedRead(own: RecoveryScope, clientRequestId: string): void {
    const { readable, entries } = read(own)
    const entry = entries.find((one) => one.clientRequestId === clientRequestId)
    const memo = entry && memoOf(own, entry)
    if (!memo || entry.stage === 'failed' || memo.presentation === 'presented') return
    if (entry.replyPresentation) memo.presentation = 'failed'
    else memo.checkpointFailed = true
    const isArrived = entry.replyPresentation !== undefined
    if (readable) writeEntry(own, entry, isArrived ? { replyPresentation: 'failed' } : { deliveryProgress: 'unknown' })
  }

  /** The chat shows the message with its reply. */
  function notePresented(own: RecoveryScope, entry: VoiceOutboxEntry): void {
    memoOf(own, entry).presentation = 'presented'
    writeEntry(own, entry, { replyPresentation: undefined })
  }

  return {
    scope,
    memoOf,
    readKey,
    read,
    needsBackgroundRead,
    show,
    noteFailedRead,
    notePresented,
    isCurrent: (own: RecoveryScope): boolean => scope()?.key === own.key,
    forget(): void {
      memos.clear()
      latest = undefined
    },
  }
}

export const writeEntry = (
  { userId }: RecoveryScope,
  { clientRequestId }: VoiceOutboxEntry,
  change: Partial<VoiceOutboxEntry>,
): void => void updateVoiceOutboxRecord(userId, clientRequestId, change)

function withMemo(entry: VoiceOutboxEntry, { checkpointFailed, presentation }: Memo): VoiceOutboxEntry {
  if (entry.stage === 'delivering' && checkpointFailed) return { ...entry, deliveryProgress: 'unknown' }
  if (entry.stage !== 'awaiting-history' || !presentation) return entry
  return { ...entry, replyPresentation: presentation === 'failed' ? 'failed' : undefined }
}

function isOnItsWay({ stage, deliveryProgress, replyPresentation }: VoiceOutboxEntry): boolean {
  if (stage === 'failed' || deliveryProgress === 'unknown') return false
  if (stage === 'delivering') return deliveryProgress !== undefined
  return stage !== 'awaiting-history' || replyPresentation !== 'failed'
}
