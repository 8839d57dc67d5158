/*
 * Judges how the writing of a story stands from records whose shape isn't certain.
 * `generationAttemptStatus` reduces the separate states of an attempt to one of four, and
 * `generationRecoveryAction` tells whether a failed attempt may be begun again. Both decode the
 * attempt first and choose the careful answer when its fields contradict each other or are
 * incomplete: `unknown` for the one, false for the other.
 */
import * as v from 'valibot'
import { decodeOrNull, lenient } from '@/lib/decode'
import type { NativeHandoff } from '../support/writing-contract-calls'

const text = lenient(v.nullable(v.string()))
const attemptSchema = v.object({
  status: text,
  generationStatus: text,
  importStatus: text,
  billingStatus: text,
  dispatchStatus: text,
  billingSequence: lenient(v.nullable(v.number())),
  jobId: text,
  dshTaskId: text,
  novelId: text,
})
/** One go at writing a story. */
export type GenerationAttempt = v.InferOutput<typeof attemptSchema>
export type GenerationAttemptStatus = 'running' | 'done' | 'failed' | 'unknown'

export const decodeAttempt = (value: unknown): GenerationAttempt | null => decodeOrNull(attemptSchema, value)

const isFilled = (value: string | null | undefined): boolean => Boolean(value?.trim())
const isSettled = ({ billingStatus }: GenerationAttempt): boolean =>
  billingStatus === 'settled' || billingStatus === 'not_applicable'
/**
 * `not_applicable` counts as settled and as free, so an attempt without a price can end as `done`
 * or as `failed`.
 */
const isFree = ({ billingStatus }: GenerationAttempt): boolean =>
  billingStatus === 'failed' || billingStatus === 'not_applicable'
/**
 * Accepts safe whole numbers from 1 on; 0, 1.5 and null are refused.
 */
const isSequence = (sequence: number | null | undefined): boolean =>
  Number.isSafeInteger(sequence) && Number(sequence) > 0

/** Nothing counts as ended before all that belongs to it has: the text, its import and its price. */
export function generationAttemptStatus(value: unknown, handoffStatus: unknown): GenerationAttemptStatus {
  const attempt = decodeAttempt(value)
  // Without a readable attempt the handoff can still show that work goes on, but not how it ended.
  if (!attempt) return handoffStatus === 'queued' || handoffStatus === 'running' ? 'running' : 'unknown'
  const { status, generationStatus, importStatus, billingStatus, billingSequence, novelId } = attempt
  // A failed attempt whose billing is `settled` gives `unknown`, because it wasn't free.
  if (status === 'failed') return isFree(attempt) ? 'failed' : 'unknown'
  // The status itself isn't `failed` here, so a failed part contradicts it: `done` with a failed
  // import gives `unknown`.
  if ([generationStatus, importStatus, billingStatus].includes('failed') || status === 'unknown') return 'unknown'
  if (status !== 'done') return 'running'
  const isWhole = generationStatus === 'done' && importStatus === 'done' && isSettled(attempt)
  // An attempt that calls itself done but lacks one of these proofs is `unknown`, not `running`,
  // so nobody takes it for work in progress.
  return isWhole && isSequence(billingSequence) && isFilled(novelId) ? 'done' : 'unknown'
}

interface TrackedGeneration {
  storyId: string
  nativeHandoffId: string
  taskId?: string | null
}

/** A failed go may be begun anew when it left nothing behind, and cost nothing. */
export function generationRecoveryAction(handoff: NativeHandoff | null, tracked: TrackedGeneration): boolean {
  const attempt = decodeAttempt(handoff?.attempt)
  if (!handoff || !attempt || !isSameHandoff(handoff, tracked)) return false
  const { jobId, status, importStatus, billingSequence, novelId } = attempt
  // The attempt must name its job. A tracked task has to be that same job; without one, the
  // handoff's identity is enough.
  const isMeant = isFilled(jobId) && (!tracked.taskId || tracked.taskId === jobId)
  // Compared with null itself, so an undefined novel id doesn't prove that no novel was made.
  const isOver = status === 'failed' && importStatus === 'not_started' && isFree(attempt) && novelId === null
  return isMeant && isOver && isSequence(billingSequence) && (hasFailedOnItsWay(attempt) || wasNeverSent(attempt))
}

const hasFailedOnItsWay = ({ generationStatus, dshTaskId }: GenerationAttempt): boolean =>
  generationStatus === 'failed' && isFilled(dshTaskId)

/**
 * Any task id rules this out. With a dispatch that is `not_started`, the generation may also have
 * failed; without a dispatch status, it must be `not_started` itself.
 */
function wasNeverSent({ generationStatus, dshTaskId, dispatchStatus }: GenerationAttempt): boolean {
  if (dshTaskId !== null) return false
  if (dispatchStatus === 'not_started') return generationStatus === 'not_started' || generationStatus === 'failed'
  return !dispatchStatus && generationStatus === 'not_started'
}

type HandoffIdentity = { nativeHandoffId?: unknown; storyId?: unknown } | null | undefined

export const isSameHandoff = (first: HandoffIdentity, second: HandoffIdentity): boolean =>
  Boolean(first && second) && first?.nativeHandoffId === second?.nativeHandoffId && first?.storyId === second?.storyId

/**
 * A job from `second` replaces the one of the same story in `first` but keeps its place: `[a1,
 * b1]` and `[b2, c2]` give `[a1, b2, c2]`.
 */
export const mergeGenerationJobs = <Job extends { storyId: string }>(
  first: readonly Job[],
  second: readonly Job[],
): Job[] => [...new Map([...first, ...second].map((job) => [job.storyId, job])).values()]
