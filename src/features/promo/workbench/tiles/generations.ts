/*
 * Answers which generation of a requirement counts now, and puts states into words for the
 * creator. Apart from latestTaskGeneration, the lookups trust the order of the list: the last
 * operation of a requirement is its newest. upsertOperation keeps that order by replacing an
 * operation in its place and appending only new ones.
 */
import type { PromoOperation } from '../records/operation'
import { isPromoRunResumable, isPromoRunStopped } from '../run-states'

const STATE_TEXTS: Readonly<Record<string, string>> = {
  preparing: '正在准备生成',
  queued: '等待生成',
  running: '正在生成',
  waiting: '生成等待中',
  awaiting_confirmation: '候选已生成，等待确认',
  blocked: '生成暂时中断',
  unknown: '生成结果待核查',
  cancelled: '本次生成已结束',
}

/**
 * A state without an entry gets a neutral text instead of undefined.
 */
export const generationStateText = ({ state }: { state: string }): string => STATE_TEXTS[state] ?? '生成状态待核对'

export function upsertOperation(operations: readonly PromoOperation[], operation: PromoOperation): PromoOperation[] {
  const at = operations.findIndex((one) => one.operation_key === operation.operation_key)
  return at < 0 ? [...operations, operation] : operations.map((one, index) => (index === at ? operation : one))
}

const ofRequirement = (operations: readonly PromoOperation[], requirementId: string): PromoOperation[] =>
  operations.filter((operation) => operation.requirement_id === requirementId)

export const latestGeneration = (operations: readonly PromoOperation[], requirementId: string): PromoOperation | null =>
  ofRequirement(operations, requirementId).at(-1) ?? null

/** The generation that may still bring pictures. One that has failed is in nobody's way: they can ask for something else. */
export function activeGeneration(operations: readonly PromoOperation[], requirementId: string): PromoOperation | null {
  const latest = latestGeneration(operations, requirementId)
  // Only the newest is judged. If it has stopped or awaits confirmation the answer is null, even
  // when an older one is still running.
  return !latest || latest.state === 'awaiting_confirmation' || isPromoRunStopped(latest) ? null : latest
}

/** The newest generation, where it has failed and can be resumed. */
export function haltedGeneration(operations: readonly PromoOperation[], requirementId: string): PromoOperation | null {
  const latest = latestGeneration(operations, requirementId)
  return latest && isPromoRunStopped(latest) && isPromoRunResumable(latest) ? latest : null
}

/** The newest task, as its highest revision tells it. */
export function latestTaskGeneration(
  operations: readonly PromoOperation[],
  requirementId: string,
): PromoOperation | null {
  let pick: PromoOperation | null = null
  for (const operation of ofRequirement(operations, requirementId)) {
    if (!operation.task) continue
    // Revisions compare only within one task. A lower revision of the picked task is passed over,
    // an equal one replaces it, and an operation of another task takes over by its later position.
    const isOlder = pick?.task?.id === operation.task.id && pick.task.revision > operation.task.revision
    if (!isOlder) pick = operation
  }
  return pick
}
