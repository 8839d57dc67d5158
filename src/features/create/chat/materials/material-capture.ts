/*
 * Picks the user messages whose material is worth following, polls the server until the count for
 * one of them settles, and puts that count under the last reply to the message. A CaptureTarget is
 * the thread through it all: it is made from the chat rows, handed to the poller's read and
 * commit, and used again to find the reply in the rows. Rows aren't changed in place; marked
 * copies are remembered in a module-wide WeakMap. A poller follows one target at a time, since
 * each start ends the run before it.
 */
import * as v from 'valibot'
import { decodeOrNull, lenientOrNull, numberOrZero, textOrEmpty, wholeNumber } from '@/lib/decode'
import { monotonicNowMs } from '@/platform/clock'
import { creationPath, requestCreation } from '../api/creation-request'
import type { ChatDisplayMessage } from '../messages/display-message'
import type { MaterialCount } from '../messages/material-count'

/** A user's message from which material is being gathered. */
export interface CaptureTarget {
  ownerId: string
  chatId: string
  messageSeq: number
  userMessageEventId: string
}

const INTERVIEW = 'story-interview'
/**
 * Caps written messages only; spoken ones are followed however many there are.
 */
const MOST_TEXTS = 6

/**
 * A JSON array keeps the borders between the parts, so "a" with "bc" can't give the same key as
 * "ab" with "c".
 */
export const materialAssessmentKey = ({ ownerId, chatId, messageSeq, userMessageEventId }: CaptureTarget): string =>
  JSON.stringify([ownerId, chatId, messageSeq, userMessageEventId])

/**
 * Zero is a valid seq, so callers must not test a seq for truthiness.
 */
const isSeq = (seq: unknown): seq is number => Number.isSafeInteger(seq) && Number(seq) >= 0

/** All spoken messages, and the newest written ones. */
export function collectReplyFeedbackTargets(
  rows: readonly ChatDisplayMessage[],
  ownerId: string,
  chatId: string,
  activePreset: string,
): CaptureTarget[] {
  if (!ownerId || !chatId) return []
  const told = rows.filter((row) => isOwnMessage(row, chatId))
  // The defaults only satisfy the types: isOwnMessage has already refused rows without a valid seq
  // or an event id.
  const targetOf = ({ seq = 0, userMessageEventId = '' }: ChatDisplayMessage): CaptureTarget => ({
    ownerId,
    chatId,
    messageSeq: seq,
    userMessageEventId,
  })
  // A written message counts if it was sent under the interview preset or if that preset is active
  // now. The filter makes a new array, so sorting here leaves the order of told alone.
  const written = told
    .filter(({ voice, source }) => !voice && (source?.presetId === INTERVIEW || activePreset === INTERVIEW))
    .sort((one, other) => (other.seq ?? 0) - (one.seq ?? 0))
  // Spoken messages come first in row order, then the written ones from the newest down. With a
  // spoken 1 and written 2 to 9 this gives 1, 9, 8, 7, 6, 5, 4.
  return [...told.filter(({ voice }) => voice), ...written.slice(0, MOST_TEXTS)].map(targetOf)
}

function isOwnMessage(
  { role, seq, userMessageEventId, metadata, source }: ChatDisplayMessage,
  chatId: string,
): boolean {
  if (role !== 'user' || metadata?.historyReadOnly || !isSeq(seq) || !userMessageEventId) return false
  if (!source) return true
  // A row that names a source must point back to this very chat and seq; one that points elsewhere
  // is not followed here.
  const isFromHere = source.sessionId === chatId && source.messageSeq === seq
  return isFromHere && (source.presetId === undefined || source.presetId === INTERVIEW)
}

/** A reply that says the same as before is the same record, so that it isn't drawn again. */
const markedReplies = new WeakMap<ChatDisplayMessage, ChatDisplayMessage>()

/**
 * An undefined count falls back to the one the reply already carries, so marking without a count
 * doesn't wipe an earlier one.
 */
function markReply(reply: ChatDisplayMessage, materialCount = reply.materialCount): ChatDisplayMessage {
  const known = markedReplies.get(reply)
  // Counts are compared by identity: an equal count in a new object makes a new record. Only the
  // latest marking of a reply is kept.
  if (known && known.materialCount === materialCount) return known
  // The reserved flag is set even without a count, while materialCount is added only when there is
  // one.
  const marked = { ...reply, materialCountReserved: true, ...(materialCount && { materialCount }) }
  markedReplies.set(reply, marked)
  return marked
}

/**
 * The rows, with the counts under the last replies to messages. The very same list when there are none. A long talk has
 * hundreds of spoken messages, and this runs with every piece of a reply, so each row is looked at once.
 */
export function replaceAssistantReplies(
  rows: readonly ChatDisplayMessage[],
  targets: readonly CaptureTarget[],
  countOf: (target: CaptureTarget) => MaterialCount | undefined = () => undefined,
): readonly ChatDisplayMessage[] {
  // Keyed by event id, so of two targets for the same message the later one wins.
  const wanted = new Map(targets.map((target) => [target.userMessageEventId, target]))
  const lastReplies = new Map<string, ChatDisplayMessage>()
  const marked = new Map<ChatDisplayMessage, ChatDisplayMessage>()
  // Walks from the end, so the first assistant row met for a message is its last reply, and the
  // message itself comes up after its replies. The walk stops once every target has been found.
  for (let index = rows.length - 1; index >= 0 && wanted.size > 0; index -= 1) {
    const row = rows[index]
    const eventId = (row?.role === 'user' ? row.userMessageEventId : row?.replyToUserMessageEventId) ?? ''
    const target = wanted.get(eventId)
    if (!row || !target) continue
    if (row.role === 'assistant') {
      if (!lastReplies.has(eventId)) lastReplies.set(eventId, row)
    } else if (row.seq === target.messageSeq) {
      const reply = lastReplies.get(eventId)
      if (reply) marked.set(reply, markReply(reply, countOf(target)))
      // Settled even when no reply was seen; assistant rows further up can no longer be taken for
      // this message.
      wanted.delete(eventId)
    }
  }
  return marked.size > 0 ? rows.map((row) => marked.get(row) ?? row) : rows
}

export const replaceAssistantReply = (
  rows: readonly ChatDisplayMessage[],
  target: CaptureTarget,
  materialCount?: MaterialCount,
): readonly ChatDisplayMessage[] => replaceAssistantReplies(rows, [target], () => materialCount)

/** How much has been gathered from a message so far, as the server tells it. */
export const fetchMaterialSummary = ({ chatId, messageSeq }: CaptureTarget, signal?: AbortSignal): Promise<unknown> =>
  requestCreation(`${creationPath`/chats/${chatId}/material-summary`}?messageSeq=${messageSeq}`, { signal })

/**
 * -1 lies below every valid seq, so a reply without readable capture data can't pass the queue
 * check in stableCount.
 */
const NOTHING_QUEUED = { lastQueuedSeq: -1, readyThroughSeq: -1, status: '', pendingCount: 0, failedCount: 0 }
const summarySchema = v.object({
  targetStatus: textOrEmpty,
  stable: v.fallback(v.optional(v.boolean(), false), false),
  materialCount: lenientOrNull(v.object({ total: wholeNumber, nonCorrection: wholeNumber, scenes: wholeNumber })),
  capture: v.fallback(
    v.object({
      lastQueuedSeq: v.fallback(v.number(), -1),
      readyThroughSeq: v.fallback(v.number(), -1),
      status: textOrEmpty,
      pendingCount: numberOrZero,
      failedCount: numberOrZero,
    }),
    NOTHING_QUEUED,
  ),
})
type Summary = v.InferOutput<typeof summarySchema>

export type CaptureOutcome = 'ready' | 'timeout' | 'deferred'

/**
 * commit may run several times for one target while the server is behind. finish runs at most once
 * a run, and not at all when the run was stopped or is no longer active.
 */
interface CaptureHandlers {
  read(target: CaptureTarget, signal: AbortSignal): Promise<unknown>
  commit(target: CaptureTarget, count: MaterialCount): void
  finish?(target: CaptureTarget, outcome: CaptureOutcome): void
}

interface CaptureTimes {
  /** On the clock that only grows. */
  deadline?: number
  /**
   * The length of this run alone. Reaching it ends in 'deferred', unless the deadline comes no
   * later; then it is 'timeout'.
   */
  sliceMs?: number
  intervalMs?: number
}

const LONGEST_MS = 900_000
const AFTER_FAILURE_MS = 60_000
const BEHIND_MS = 10_000
const WAITS_MS = [2000, 5000, 10_000]
const FINAL = ['captured', 'no_material', 'skipped']

/** Asks after the material of one message until its count won't change any more. */
export function createMaterialCapturePoller({ read, commit, finish }: CaptureHandlers) {
  // Does nothing until the first start, so stop may be called at any time.
  let stopRun = (): void => undefined

  function start(target: CaptureTarget, isActive: () => boolean, times: CaptureTimes = {}): void {
    stopRun()
    const { intervalMs, sliceMs = LONGEST_MS } = times
    const deadline = times.deadline ?? monotonicNowMs() + LONGEST_MS
    // Without times the deadline is read first and so can't lie after the slice's end; the two are
    // then equal and the run ends in 'timeout'.
    const sliceEnd = Math.min(deadline, monotonicNowMs() + sliceMs)
    const controller = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    let attempts = 0
    const isAlive = (): boolean => !controller.signal.aborted && isActive()
    stopRun = () => {
      controller.abort()
      clearTimeout(timer)
    }

    function end(outcome: CaptureOutcome): void {
      if (isAlive()) finish?.(target, outcome)
    }
    // A wait that would reach the end of the slice is cut to the time left and ends the run
    // without asking again. With a 5 s slice and failing reads it asks at 0 and 2 s; the next 5 s
    // wait exceeds the 3 s left, so the run ends at 5 s.
    function schedule(delayMs: number): void {
      const leftMs = sliceEnd - monotonicNowMs()
      const isOver = delayMs >= leftMs
      timer = setTimeout(
        () => (isOver ? end(sliceEnd === deadline ? 'timeout' : 'deferred') : void ask()),
        isOver ? Math.max(0, leftMs) : delayMs,
      )
    }
    // Gives the next wait, or 'ready'. A stable count is committed first, even when the server is
    // behind and asking goes on. Failures wait a minute and don't count as attempts.
    function waitFor(summary: Summary | null): number | 'ready' {
      if (summary?.targetStatus === 'failed') return AFTER_FAILURE_MS
      const counted = summary && stableCount(summary, target)
      if (summary && counted) {
        commit(target, counted)
        return isBehind(summary, target) ? (intervalMs ?? BEHIND_MS) : 'ready'
      }
      if (summary?.capture.status === 'failed') return AFTER_FAILURE_MS
      attempts += 1
      // Attempts 1, 2 and 3 wait 2, 5 and 10 s, and later ones stay at 10 s. A given intervalMs
      // replaces these steps.
      return intervalMs ?? WAITS_MS[Math.min(attempts, WAITS_MS.length) - 1] ?? BEHIND_MS
    }
    // A rejected read becomes null and is waited out like an unfinished one, so one lost request
    // doesn't end the run.
    async function ask(): Promise<void> {
      if (!isAlive()) return
      const summary = await read(target, controller.signal).then(
        (reply) => decodeOrNull(summarySchema, reply),
        () => null,
      )
      // The run may have been stopped or replaced during the read; its late reply must not be
      // committed.
      if (!isAlive()) return
      const next = waitFor(summary)
      if (next === 'ready') end('ready')
      else schedule(next)
    }
    schedule(0)
  }

  return { start, stop: (): void => stopRun() }
}

/**
 * Refuses a count until the queue has reached the message and its status is final. For message 3 a
 * lastQueuedSeq of 2 is too early, even if the reply says it is stable.
 */
function stableCount({ stable, capture, targetStatus, materialCount }: Summary, target: CaptureTarget) {
  const isKnown = stable && capture.lastQueuedSeq >= target.messageSeq && FINAL.includes(targetStatus)
  return isKnown ? materialCount : null
}

/** Other messages are still being gone through, which may bring the count up to date. */
const isBehind = ({ capture }: Summary, { messageSeq }: CaptureTarget): boolean =>
  capture.readyThroughSeq < messageSeq && (capture.status === 'pending' || capture.pendingCount > capture.failedCount)
