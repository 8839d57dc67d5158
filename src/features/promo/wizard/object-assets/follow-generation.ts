/*
 * Follows one generation by polling until it has candidates. awaitCandidates starts from an
 * operation at hand or, when given a mode, from a first request by begin; then it judges the
 * newest state, pauses and reads again. It ends with the operation, with null when the run is no
 * longer current, or with an error whose text tells why. The caller supplies the Followed object,
 * through which the loop learns of being given up and reports each state it reads.
 */
import { monotonicNowMs } from '@/platform/clock'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoOperation } from '../../workbench/records/operation'
import { isPromoOperationUnstarted, isPromoRunResumable, isPromoRunStopped } from '../../workbench/run-states'
import { PromoWorkbenchError, toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { PromoGenerationRun } from './generation-run'

const ROUND_MS = 3000
const LONGEST_ROUND_MS = 12_000
const GIVE_UP_AFTER_MS = 300_000
const MOST_EMPTY_READS = 3
const NO_RESULT = '暂未取得生成结果，请稍后重试'

/** "replay" may get a halted generation going again, "read" only looks. */
export type FollowMode = 'replay' | 'read'

export interface Followed {
  workbench: PromoAssetWorkbenchApi
  run: PromoGenerationRun
  /** Its answer is still awaited. */
  isCurrent(): boolean
  /** Nobody needs to hear of this run any more. */
  drop(): void
  /** Every state that was read. */
  observed(operation: PromoOperation): void
  /** Ends early when the run is given up. */
  pause(ms: number): Promise<void>
}

/** The workbench hasn't heard yet what became of this generation. */
export function isAwaited(workbench: PromoAssetWorkbenchApi, key: string): boolean {
  const pending = workbench.pending()
  const isGeneration = pending?.action === 'generate' || pending?.action === 'resume'
  return isGeneration && pending.command.operation_key === key
}

/**
 * Asking again can't help with these kinds, so they end the polling, while readAgain takes other
 * failures for an empty read.
 */
const mustPassOn = (failure: unknown): boolean => ['forbidden', 'invalid'].includes(toPromoWorkbenchError(failure).kind)

/**
 * As long as the workbench awaits the answer to its own request, recovering that request is the
 * way to the operation; afterwards a plain read by key will do.
 */
const read = ({ workbench, run, isCurrent }: Followed): Promise<PromoOperation | null> =>
  isAwaited(workbench, run.key)
    ? (workbench.recover(true, isCurrent) as Promise<PromoOperation | null>)
    : workbench.generation(run.key, run.requirementId)

async function begin(followed: Followed, mode: FollowMode): Promise<PromoOperation | null> {
  const { workbench, run, isCurrent, drop } = followed
  const { key: operation_key, requirementId: requirement_id } = run
  // Noted before the request, since the request itself may settle what is pending.
  const wasAwaited = isAwaited(workbench, run.key)
  try {
    return await (mode === 'read'
      ? read(followed)
      : workbench.retryGeneration({ operation_key, requirement_id }, isCurrent))
  } catch (failure) {
    // The request was open before and nothing is pending now, so it was settled by this failure
    // and there is no run left to go on with.
    if (wasAwaited && !workbench.pending()) {
      drop()
      throw failure
    }
    if (mustPassOn(failure)) throw failure
    // With nothing left to recover the loop would wait in vain. If the answer is still awaited,
    // null lets it go on as an empty read.
    if (!isAwaited(workbench, run.key)) throw new PromoWorkbenchError(NO_RESULT)
    return null
  }
}

async function readAgain(followed: Followed): Promise<PromoOperation | null> {
  try {
    return await read(followed)
  } catch (failure) {
    if (mustPassOn(failure)) throw failure
    return null
  }
}

function note(operation: PromoOperation, { run, observed }: Followed): void {
  if (operation.operation_key !== run.key || operation.requirement_id !== run.requirementId) {
    throw new PromoWorkbenchError('当前生成任务已变化', 'invalid')
  }
  observed(operation)
}

function refuseHalted(operation: PromoOperation, drop: () => void): void {
  const { state, run } = operation
  if (isPromoRunStopped(operation)) {
    // A run that can be resumed is kept, so that somebody can go on with it; only one beyond that
    // is dropped.
    if (!isPromoRunResumable(operation)) drop()
    throw new PromoWorkbenchError('生成未完成，请检查后重试')
  }
  if (state === 'blocked') throw new PromoWorkbenchError('生成已暂停，请稍后重试')
  if (state !== 'unknown') return
  const needsPeople = run?.issue_code === 'image_manual_review'
  throw new PromoWorkbenchError(needsPeople ? '生成结果待核查，请稍后重试' : NO_RESULT)
}

/** Waits for the first candidates of a generation. Null when nobody waits for them any more. */
export async function awaitCandidates(
  followed: Followed,
  first: PromoOperation | null,
  mode?: FollowMode,
): Promise<PromoOperation | null> {
  const { workbench, run, isCurrent, drop, pause } = followed
  // A monotonic clock keeps the five minutes right even if the time of the device is changed. The
  // limit is checked between rounds and doesn't cut off a running read.
  const deadline = monotonicNowMs() + GIVE_UP_AFTER_MS
  let emptyReads = 0
  if (mode) run.phase = 'checking'
  let operation = mode ? await begin(followed, mode) : first
  while (isCurrent() && monotonicNowMs() < deadline) {
    run.phase = operation ? 'generating' : 'checking'
    if (operation) {
      note(operation, followed)
      if (operation.state === 'awaiting_confirmation' && operation.candidates.length > 0) return operation
      refuseHalted(operation, drop)
    }
    // The wait is 3 s after a useful read, 6 s after one empty read and 12 s after two.
    await pause(Math.min(ROUND_MS * 2 ** emptyReads, LONGEST_ROUND_MS))
    if (!isCurrent()) return null
    operation = await readAgain(followed)
    // An operation that hasn't started while the workbench still has something pending tells no
    // more than no answer, so it counts as empty too. Any other read sets the count back to 0.
    const isEmpty = !operation || (isPromoOperationUnstarted(operation) && workbench.pending() !== null)
    emptyReads = isEmpty ? emptyReads + 1 : 0
    if (emptyReads === MOST_EMPTY_READS) throw new PromoWorkbenchError(NO_RESULT)
  }
  // The time ran out while somebody was still waiting, which is an error to show; a run given up
  // meanwhile ends quietly with null.
  if (isCurrent()) throw new PromoWorkbenchError('生成还在进行，可稍后继续查看')
  return null
}
