import type { FlowCore, FlowOf } from './flow-core'
import {
  FIRST_RECOVERY_MS,
  nextPoll,
  nextRecovery,
  nextRecoveryDelay,
  type PollFacts,
  type PollTask,
  type RecoveryFacts,
  type RecoveryTask,
} from './next-poll'

interface PollingParts {
  core: FlowCore
  flow: FlowOf<never>
  facts(): PollFacts
  /** A task that can't run right now is tried again later. */
  mustWait(task: PollTask): boolean
  tasks: Readonly<Record<PollTask, () => Promise<unknown>>>
  recoveryFacts(): RecoveryFacts
  recoveryTasks: Readonly<Record<RecoveryTask, () => Promise<unknown>>>
}

const LONGEST_PAUSE_MS = 60_000

/**
 * One timer reads again what the server is busy with, and less often while that fails. Another looks after steps that nobody has
 * heard of.
 */
export function createFlowPolling({ core, flow, ...parts }: PollingParts) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let recoveryTimer: ReturnType<typeof setTimeout> | undefined
  let recoveryDelayMs = FIRST_RECOVERY_MS
  let failures = 0

  function arm(): void {
    clearTimeout(timer)
    const poll = nextPoll(parts.facts())
    if (!poll) return
    // Nothing else that is read tells there whether it has failed.
    if (poll.task !== 'production' || !flow.hasFailed) failures = 0
    const isCurrent = core.capture('workbench', 'productionId')
    const pauseMs = Math.min(LONGEST_PAUSE_MS, poll.afterMs * 2 ** failures)
    timer = setTimeout(() => {
      if (!isCurrent()) return
      if (parts.mustWait(poll.task)) return arm()
      void parts.tasks[poll.task]().finally(() => {
        if (!isCurrent()) return
        failures += 1
        arm()
      })
    }, pauseMs)
  }

  const observedAt = (): number => flow.workbench?.confirmationSnapshot()?.observedAt ?? 0

  async function recover(task: RecoveryTask): Promise<void> {
    const isCurrent = core.capture('workbench', 'productionId')
    const former = observedAt()
    await parts.recoveryTasks[task]()
    if (!isCurrent()) return
    recoveryDelayMs = nextRecoveryDelay(recoveryDelayMs, observedAt() > former)
    armRecovery()
  }

  function armRecovery(): void {
    clearTimeout(recoveryTimer)
    const facts = parts.recoveryFacts()
    const task = nextRecovery(facts)
    const isNothingOpen = !facts.isAssetPending && !facts.isPreparationPending && !facts.isHandingOver
    if (isNothingOpen) recoveryDelayMs = FIRST_RECOVERY_MS
    if (!task) return
    const isCurrent = core.capture('workbench', 'productionId')
    recoveryTimer = setTimeout(() => {
      if (isCurrent()) void recover(task)
    }, recoveryDelayMs)
  }

  function stop(): void {
    clearTimeout(timer)
    clearTimeout(recoveryTimer)
  }

  return {
    /** Something has ended: what comes next may be another thing. */
    settled(): void {
      arm()
      armRecovery()
    },
    /** What will be looked at again. It depends on more than what ends with `settled`. */
    dueRecovery: (): RecoveryTask | null => nextRecovery(parts.recoveryFacts()),
    armRecovery,
    stop,
    reset(): void {
      stop()
      recoveryDelayMs = FIRST_RECOVERY_MS
    },
  }
}

export type FlowPolling = ReturnType<typeof createFlowPolling>
