/*
 * Asks the server what became of asset choices that an earlier visit left pending, and repeats the
 * question with growing delays until it is answered. A check either asks about the pending
 * confirmation or restores the uses, then marks the flow as restored. The first question is kept
 * as a promise, so that a recovery which starts meanwhile can take over the answer instead of
 * asking again.
 */
import { shallowRef } from 'vue'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoReadRound } from '../../workbench/controller/read-rounds'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowCore, FlowOf } from './flow-core'

/**
 * Each retry doubles the wait up to the limit: 3, 6, 12, 24 and then 30 seconds.
 */
const FIRST_DELAY_MS = 3000
const LONGEST_DELAY_MS = 30_000

type Confirmation = ReturnType<PromoAssetWorkbenchApi['queryConfirmation']>

/** A question that is already on its way when the recovery takes over. */
interface InitialRead {
  workbench: PromoAssetWorkbenchApi
  operationKey: string
  answer: Confirmation
  isCurrent(): boolean
}

interface UsesParts {
  core: FlowCore
  flow: FlowOf<'workbenchError'>
  noteFailure(error: unknown): void
  finishHandoff(): Promise<void>
}

/**
 * A pending command with another action is not asked about; the check then counts as restored at
 * once.
 */
const isConfirmation = (action: string | undefined): boolean =>
  action === 'use' || action === 'select' || action === 'handoff'

export type FlowUses = ReturnType<typeof createUsesCheck>

/** Finds out about choices that were sent before the page was opened. Until then nothing new is begun. */
export function createUsesCheck({ core, flow, noteFailure, finishHandoff }: UsesParts) {
  const checking = core.createBusyFlag()
  const isRestored = shallowRef(false)
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let initialRead: InitialRead | undefined
  // The message this check last put into workbenchError. It is compared before clearing, so that a
  // later success does not wipe an error that another part has written.
  let ownError = ''

  async function settle(workbench: PromoAssetWorkbenchApi, round: PromoReadRound, isCurrent: () => boolean) {
    const pending = workbench.pending()
    if (!pending) return workbench.restoreUses(round)
    if (!isConfirmation(pending.action)) return
    // Not awaited yet: the running question has to be noted in initialRead before the answer
    // comes, or a recovery could not take it over.
    const answer = workbench.queryConfirmation()
    // A recovery begins by forgetting the production.
    const isWanted = core.capture('workbench', 'entry')
    initialRead = { workbench, operationKey: pending.command.operation_key, answer, isCurrent: isWanted }
    const outcome = await answer
    // A finished handoff moves the flow on only if the page is still current and its phase is
    // still 'checking'.
    const isHandedOver = pending.action === 'handoff' && outcome?.state === 'ready'
    if (isHandedOver && isCurrent() && flow.handoffPhase === 'checking') await finishHandoff()
  }

  async function check(round: PromoReadRound, isCurrent: () => boolean, delayMs = FIRST_DELAY_MS): Promise<void> {
    const { workbench } = flow
    if (!workbench || !isCurrent()) return
    const end = checking.begin()
    try {
      await settle(workbench, round, isCurrent)
      // The page may have moved on during the wait. A stale check must neither report itself as
      // restored nor touch the error.
      if (!isCurrent()) return
      isRestored.value = true
      if (ownError && flow.workbenchError === ownError) flow.workbenchError = ''
      ownError = ''
    } catch (error) {
      // The retry gets the doubled delay, while the timer set now still waits for the present one.
      if (isCurrent()) fail(error, () => void check(round, isCurrent, Math.min(2 * delayMs, LONGEST_DELAY_MS)), delayMs)
    } finally {
      end()
    }
  }

  function fail(error: unknown, again: () => void, delayMs: number): void {
    const { kind, message } = toPromoWorkbenchError(error)
    // A denied access is passed on without a message or a retry of its own. An 'invalid' error is
    // shown but not repeated; other kinds are shown and asked again.
    if (kind === 'forbidden') return noteFailure(error)
    ownError = message
    flow.workbenchError = message
    if (kind !== 'invalid') retryTimer = setTimeout(again, delayMs)
  }

  // Cancels a waiting retry and withdraws the restored mark, but leaves initialRead for a recovery
  // to take.
  function stop(): void {
    clearTimeout(retryTimer)
    isRestored.value = false
  }

  return {
    check,
    stop,
    isChecking: checking.isOn,
    isRestored: (): boolean => isRestored.value,
    noteRestored: (): void => void (isRestored.value = true),
    /** Given away once, and only while it is about what the workbench waits for. */
    takeInitialRead(workbench: Pick<PromoAssetWorkbenchApi, 'pending'>): Confirmation | undefined {
      // Cleared before it is examined, so a read that does not fit is dropped as well. It fits
      // only if it belongs to the same workbench, is still current, and the workbench still waits
      // for the same operation key.
      const read = initialRead
      initialRead = undefined
      const isWanted = read?.workbench === workbench && read.isCurrent() && workbench.pending()
      return isWanted && isWanted.command.operation_key === read.operationKey ? read.answer : undefined
    },
    forgetInitialRead: (): void => void (initialRead = undefined),
    reset(): void {
      stop()
      initialRead = undefined
      ownError = ''
    },
  }
}
