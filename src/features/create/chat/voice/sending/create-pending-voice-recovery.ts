/*
 * Follows voice messages whose outcome is open, until the history shows them or they are decided.
 * The view reads the outbox and shows its entries, the reads ask what has become of them, and
 * watch and lookAgain form a chain of timers that repeats this in the background. The public
 * methods, except interrupt, work on the scope that the view gives them and do nothing without
 * one. nextLook keeps the chain single, and interrupt clears it together with the observation
 * times.
 */
import { ageMs } from '@/platform/clock'
import { storage } from '@/platform/storage'
import { createRequestRunner } from '../../requests/request-runner'
import { UNCERTAIN_VOICE_CODES } from '../delivery/voice-delivery-state'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { pruneDeliveredVoiceEntries } from '../outbox/voice-outbox-records'
import { createOutboxView, writeEntry, type RecoveryScope } from './recovery/outbox-view'
import { createOutcomeReads, VOICE_READS } from './recovery/outcome-reads'
import { pickPrimaryPendingVoice } from './recovery/project-voice-turns'
import type { PendingVoiceRecovery, PendingVoiceRecoveryOptions } from './voice-send-types'

const SOON_MS = 2000
const LATER_MS = 10_000

export function createPendingVoiceRecovery(options: PendingVoiceRecoveryOptions): PendingVoiceRecovery {
  const { requests = createRequestRunner(), observationWindowMs = 300_000 } = options
  const view = createOutboxView(options, requests)
  /** When each entry was first looked after, or last by a user. */
  const observedSince = new Map<string, number>()
  // Stays set while its look is running, not just until the timer fires, so that watch can't begin
  // a second chain meanwhile.
  let nextLook: ReturnType<typeof setTimeout> | undefined

  const noteObserved = (readKey: string): void => void observedSince.set(readKey, Date.now())
  // observeOutcome and settle are hoisted and can be passed before they appear, but noteObserved
  // is a constant and has to stand above this line.
  const reads = createOutcomeReads({ options, requests, view, observeOutcome, settle, noteObserved })

  function sync(): void {
    const own = view.scope()
    if (own) view.show(own)
  }

  function observeOutcome(result: Parameters<PendingVoiceRecovery['observeOutcome']>[0]): void {
    const own = view.scope()
    if (!own) return
    const { clientRequestId } = result
    const entry = view.read(own).entries.find((one) => one.clientRequestId === clientRequestId)
    // When a pending result couldn't be stored, the entry can't tell of it, so the view has to
    // remember it. Any other result for a known entry clears the mark of a failed checkpoint.
    if (!result.ok && result.pending && result.reason === 'not-persisted') view.noteFailedRead(own, clientRequestId)
    else if (entry) view.memoOf(own, entry).checkpointFailed = false
    view.show(own)
  }

  function arm(): VoiceOutboxEntry | undefined {
    const own = view.scope()
    if (!own) return undefined
    removeOlderRecord(own)
    const { readable, entries } = view.read(own)
    if (readable) for (const entry of entries) if (mayHaveArrived(entry)) writeEntry(own, entry, UNDER_WAY_AGAIN)
    // The writes above have outdated the first read, and the choice below has to see entries that
    // were just set back to 'delivering'.
    const latest = view.read(own)
    view.show(own, latest)
    return latest.readable ? pickPrimaryPendingVoice(latest.entries) : undefined
  }

  function acknowledgePresented(): void {
    const own = view.scope()
    if (!own) return
    const { readable, entries } = view.read(own)
    const shownIds = readable ? options.historyVoiceEventIds() : null
    for (const entry of entries) {
      const { stage, replyPresentation, userMessageEventId } = entry
      const isShown = userMessageEventId !== undefined && shownIds?.includes(userMessageEventId)
      if (stage === 'awaiting-history' && replyPresentation && isShown) view.notePresented(own, entry)
    }
    view.show(own)
  }

  async function resume({ clientRequestId, background = false }: ResumeOptions = {}): Promise<void> {
    const own = view.scope()
    if (!own) return
    const latest = view.read(own)
    view.show(own, latest)
    if (!latest.readable) return
    // A look that a user asked for also takes in entries that a background look passes over.
    // Failed ones are left out of both.
    const isMeant = (entry: VoiceOutboxEntry): boolean =>
      entry.stage !== 'failed' &&
      (clientRequestId === undefined || entry.clientRequestId === clientRequestId) &&
      (!background || view.needsBackgroundRead(own, entry))
    const looks = latest.entries.filter(isMeant).map((entry) => reads.read(own, entry, !background))
    // One that fails doesn't keep anybody from waiting for the others.
    await Promise.allSettled(looks)
    // What is still under way, perhaps from another window, is looked for again.
    if (!background && view.isCurrent(own)) watch()
    // These promises have all settled by now. Waiting for them again passes a failure on to the
    // caller, but only after the next look has been planned.
    await Promise.all(looks)
  }

  function watch(): void {
    const own = view.scope()
    if (nextLook !== undefined || !own) return
    const latest = view.read(own)
    const isOpen = (entry: VoiceOutboxEntry): boolean => view.needsBackgroundRead(own, entry)
    // Also starts the clock of an entry that is seen for the first time, so this isn't a mere
    // question.
    const isRecent = latest.entries.filter(isOpen).map((entry) => isObservedRecently(view.readKey(own, entry)))
    view.show(own, latest)
    // Rests only when a readable outbox has nothing open. While it can't be read the chain goes
    // on, since what it holds isn't known.
    if (latest.readable && !pickPrimaryPendingVoice(latest.entries, isOpen)) return
    // One recent entry sets the pace for all: with the usual window of 300000 ms, entries observed
    // for one and for ten minutes give a pause of 2 seconds, and 10 seconds once both are past
    // five minutes.
    nextLook = setTimeout(() => void lookAgain(own), isRecent.includes(true) ? SOON_MS : LATER_MS)
  }

  function isObservedRecently(readKey: string): boolean {
    if (!observedSince.has(readKey)) noteObserved(readKey)
    return ageMs(observedSince.get(readKey) ?? 0) < observationWindowMs
  }

  async function lookAgain(own: RecoveryScope): Promise<void> {
    // Remembered before the wait, because another timer may stand in nextLook afterwards, and that
    // one must not be cleared.
    const look = nextLook
    if (view.isCurrent(own)) await resume({ background: true }).catch(() => undefined)
    // Interrupted meanwhile, and perhaps watching again.
    if (look !== nextLook) return
    // watch returns at once while a look is set, so this has to come first.
    nextLook = undefined
    if (view.isCurrent(own)) watch()
  }

  function settle({ preserveClientRequestIds = [] }: SettleOptions = {}): void {
    const own = view.scope()
    if (!own) return
    const { readable, entries } = view.read(own)
    const shownIds = readable ? options.historyVoiceEventIds() : null
    for (const entry of readable ? entries : []) {
      const isPreserved = preserveClientRequestIds.includes(entry.clientRequestId)
      const businessPending = entry.stage === 'awaiting-history' && isPreserved
      // Written for false as well, so that an entry that is no longer preserved loses its mark.
      view.memoOf(own, entry).businessPending = businessPending
      if (businessPending) writeEntry(own, entry, { deliveryProgress: 'unknown' })
    }
    // An empty list is a history that was read, and it gets in here; null doesn't.
    if (shownIds) {
      // Has to come before the pruning, because it finds its entries by reading the outbox, where
      // pruned ones are missing.
      acknowledgePresented()
      pruneDeliveredVoiceEntries(own.userId, shownIds, preserveClientRequestIds)
    }
    view.show(own)
  }

  function interrupt(): void {
    // Stops a look that hasn't begun. One that is already running finds nextLook changed when it
    // returns, and plans nothing more.
    clearTimeout(nextLook)
    nextLook = undefined
    requests.cancelScope(VOICE_READS)
    observedSince.clear()
    view.forget()
  }

  return { observeOutcome, arm, sync, acknowledgePresented, resume, watch, settle, interrupt }
}

type ResumeOptions = NonNullable<Parameters<PendingVoiceRecovery['resume']>[0]>
type SettleOptions = NonNullable<Parameters<PendingVoiceRecovery['settle']>[0]>

/** Written by earlier versions, and of no use any more. */
function removeOlderRecord({ userId }: RecoveryScope): void {
  try {
    storage.remove(`lumo.createChat.pendingVoice.v1:${userId}`)
  } catch {
    // It does no harm.
  }
}

/** A failure that the server has never confirmed. */
const mayHaveArrived = ({ stage, failureConfirmed, mediaId, failureCode }: VoiceOutboxEntry): boolean =>
  stage === 'failed' && !failureConfirmed && Boolean(mediaId) && UNCERTAIN_VOICE_CODES.has(failureCode ?? 'none')

/**
 * The failure fields are named with undefined because a change that left them out would say
 * nothing about them.
 */
const UNDER_WAY_AGAIN = {
  stage: 'delivering',
  failureCode: undefined,
  failureStage: undefined,
  failureReason: undefined,
} satisfies Partial<VoiceOutboxEntry>
