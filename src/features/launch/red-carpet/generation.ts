/*
 * Ties photo choice, ordering, polling, probing and cancelling together around one shared core
 * that holds the state. A viewer loads the capability, consents, picks a photo and starts; the
 * order then goes out under a fresh key and polling follows the job to its end. Work that waits
 * takes a check from `core.capture()` first and drops its result when that check fails. A change
 * of owner empties everything through `invalidate`.
 */
import { createGenerationCore } from './generation-core'
import {
  createGenerationState,
  isPhotoUnderWay,
  type RedCarpetGenerationOptions,
  type RedCarpetGenerationState,
} from './generation-state'
import { createJobCancelling, type PendingOrder } from './job-cancel'
import { createJobPolling } from './job-polling'
import { ANOTHER_JOB, createJobProbe, NOT_PROBED } from './job-probe'
import { createPhotoChoice } from './photo-choice'
import type { RedCarpetCapability } from './red-carpet-records'

const IN_UPGRADE = '红毯 AI 正在升级中，请稍后再来'

/**
 * One viewer's way to photos of the red carpet. Each press of "start" orders one job at most: when the answer is lost, the
 * job is looked up by its key and never ordered again.
 */
export function createRedCarpetGenerationController(options: RedCarpetGenerationOptions) {
  const { api, picker } = options
  // `invalidate` uses `polling`, `probe` and `cancelling`, which are set only below, so the core
  // must not call it while it is being created.
  const core = createGenerationCore({ owner: options.owner, publish: options.publish, onOwnerChange: invalidate })
  const polling = createJobPolling(options, core)
  const probe = createJobProbe(options, core, polling)
  const cancelling = createJobCancelling(options, core, polling)
  // Kept outside the state so that cancelling can wait for the job of an order that is still out.
  let order: PendingOrder | undefined

  function beginAgain(state: RedCarpetGenerationState): void {
    // Comes first, so that answers still out belong to an older action before the new state is
    // shown.
    core.beginAction()
    polling.stop()
    polling.restartCount()
    picker.cancel()
    order = undefined
    core.show(state)
  }

  function invalidate(): void {
    core.takeOwner()
    probe.forget()
    cancelling.forget()
    // Made without a capability, unlike in `reset`: what one person may do says nothing about the
    // next.
    beginAgain(createGenerationState())
  }

  async function loadCapability(): Promise<void> {
    if (!core.hasOwner()) return
    // After `invalidate` has taken over the next owner, `isCurrent` alone may hold again;
    // comparing the owners still drops an answer meant for the one before.
    const startOwner = options.owner()
    const result = await api.capability()
    if (!core.isCurrent() || options.owner() !== startOwner) return
    if (result.ok) core.change({ capability: result.data, message: result.data.enabled ? '' : IN_UPGRADE })
    else core.change({ capability: null, message: '暂时无法读取红毯生成服务，请稍后重试' })
    // Runs even when the capability could not be read, so a job left behind is still found.
    await probe.run()
  }

  async function refresh(): Promise<void> {
    if (!core.isCurrent()) return
    polling.restartCount()
    if (core.state().pollingExhausted) core.change({ pollingExhausted: false })
    // The two rarely both ask: the probe is idle once a key or job is held, and the poll is idle
    // unless photos are under way or finished.
    await Promise.all([polling.poll(), probe.run()])
  }

  function canStart(): boolean {
    const { phase, photo, consent } = core.state()
    // These two need a `reset` first. `failed` is not among them, so the same photo can be ordered
    // again.
    const isAtEnd = phase === 'succeeded' || phase === 'cancelled'
    return (
      core.hasOwner() && core.isVisible() && photo !== null && consent && !isPhotoUnderWay(core.state()) && !isAtEnd
    )
  }

  /** Why no photo can be ordered now; empty when one can. */
  function findObstacle(capability: RedCarpetCapability): string {
    const { photo } = core.state()
    if (probe.finding() === 'blocked') return ANOTHER_JOB
    if (!capability.enabled) return IN_UPGRADE
    if (probe.finding() === 'unverified') return NOT_PROBED
    if (!options.context() && !capability.diagnosticsAllowed) return '请从有效票券进入红毯'
    // A photo of exactly the allowed size passes: with a limit of 1000, 1000 is fine and 1001 is
    // not.
    return photo && photo.sizeBytes > capability.maxInputBytes ? '照片超过当前大小限制，请重新选择' : ''
  }

  async function start(): Promise<void> {
    if (!canStart()) return
    const isWanted = core.capture()
    // `loadCapability` ends with a probe of its own, hence the either-or.
    if (!core.state().capability) await loadCapability()
    else if (probe.needsAnswer()) await probe.run()
    const { capability } = core.state()
    // Checked again, since consent, visibility or phase may have changed during the wait.
    if (!isWanted() || !canStart() || !capability) return
    const message = findObstacle(capability)
    if (message) core.change({ message })
    else await submit()
  }

  async function submit(): Promise<void> {
    const { photo } = core.state()
    if (!photo) return
    core.beginAction()
    polling.stop()
    polling.restartCount()
    const requestKey = options.key()
    // Set before anything is awaited, so a second press finds an order under way and stops at
    // `canStart`.
    core.change({ phase: 'submitting', requestKey, job: null, message: '', pollingExhausted: false })
    // Must follow `beginAction`, or the order would judge its own answer outdated.
    const isWanted = core.capture()
    order = api.create({ photo, requestKey, context: options.context() }).then((result) => {
      // The job is handed on even when nobody here wants it any more, because `dispose` needs its
      // id to cancel it.
      if (!isWanted()) return result.ok ? result.data : null
      if (result.ok) core.showJob(result.data)
      // A look may have found the job before its answer was lost.
      else if (!core.state().job) {
        core.change({ phase: result.outcome === 'unknown' ? 'unknown' : 'failed', message: result.message })
      }
      polling.schedule()
      return result.ok ? result.data : null
    })
    await order
  }

  /** False when nobody knows yet whether the job has stopped. */
  async function reset(): Promise<boolean> {
    if (!core.isCurrent()) return false
    if (!(await cancelling.run(order)) || !core.isCurrent()) return false
    const { job, capability } = core.state()
    // Otherwise the next probe could bring the same job back.
    if (job) probe.putAside(job)
    beginAgain(createGenerationState(capability))
    return true
  }

  function setVisible(isVisible: boolean): void {
    if (!core.isCurrent() || isVisible === core.isVisible()) return
    core.setVisible(isVisible)
    if (isVisible) {
      void (core.state().capability || core.state().requestKey || core.state().job ? refresh() : loadCapability())
      return
    }
    polling.stop()
    // Coming back runs a refresh with a fresh count, so the hint to ask by hand no longer applies.
    if (core.state().pollingExhausted) core.change({ pollingExhausted: false })
  }

  function dispose(): void {
    // Read before `core.dispose()`, since the cancel that follows works from this snapshot.
    const state = core.state()
    const isLeftRunning = core.isCurrent() && isPhotoUnderWay(state)
    core.dispose()
    polling.stop()
    picker.cancel()
    picker.dispose()
    if (isLeftRunning) void cancelling.cancelUnseen(state, order)
  }

  return {
    getState(): RedCarpetGenerationState {
      // Called for its effect, not its result: it gives the core the chance to notice another
      // owner before the state is read.
      core.isCurrent()
      return core.state()
    },
    ...createPhotoChoice(picker, core),
    loadCapability,
    refresh,
    start,
    reset,
    setVisible,
    invalidate,
    dispose,
    leave: async (): Promise<void> => {
      // Stops the job but leaves the state as it is, unlike `reset`.
      if (core.isCurrent()) await cancelling.run(order)
    },
  }
}
