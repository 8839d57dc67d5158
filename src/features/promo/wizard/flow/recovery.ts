import { shallowReactive, shallowRef } from 'vue'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { isAccessDenied } from '../../workbench/workbench-error'
import type { PromoCreationRecord } from '../../creations/creation-record'
import { promoPreparationStatus } from '../../creations/preparation'
import {
  createPromoPreparationClient,
  type PromoPreparationClient,
} from '../../creations/preparation-client/create-preparation-client'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import type { FlowCore, FlowOf } from './flow-core'
import type { FlowProduction } from './production'
import type { FlowUses } from './uses-check'
import { stageOf } from './video-facts'

type Own = 'client' | 'production' | 'workspace' | 'isRecovering' | 'itemRef' | 'comment' | 'pageError'

interface RecoveryParts {
  core: FlowCore
  /** The production that the workbench belongs to. */
  boundId(): string
  flow: FlowOf<Own>
  production: Pick<FlowProduction, 'apply' | 'drop'>
  uses: FlowUses
  invalidate(): void
  noteFailure(error: unknown): void
  applyWorkspace(workspace: PromoWorkspace): void
  closeAll(): void
  stopPolls(): void
  refreshCharacterReview(): void
  /** Of reading the assets. */
  forgetFailures(): void
  settled(): void
}

/** Checks what is open, and can be asked to do so again. */
export interface RecoveryRunner {
  readonly retryable: boolean
  retry(): Promise<void>
}

/** The server no longer shows the story as it was, but it still says what became of a choice. */
const SOURCE_CHANGED: readonly unknown[] = ['promo_review_source_forbidden', 'promo_review_source_changed']
const ACCESS_CHANGED = 'promo_workbench_access_changed'

export type FlowRecovery = ReturnType<typeof createFlowRecovery>

/** Before a choice from an earlier visit is settled, nothing else of a production can be trusted. */
export function createFlowRecovery({ core, flow, uses, production, ...parts }: RecoveryParts) {
  /** A new `round` starts the checks over. */
  const recovery = shallowReactive({ round: 0, isChecking: false, isContinuing: false, error: '' })
  const runner = shallowRef<RecoveryRunner | null>(null)

  function enter(): void {
    parts.stopPolls()
    uses.stop()
    flow.client?.dispose()
    production.drop()
    Object.assign(recovery, { round: recovery.round + 1, isChecking: false, isContinuing: false, error: '' })
    flow.client = null
    flow.production = null
    flow.workspace = null
    core.goTo('unplaced')
    flow.itemRef = null
    flow.comment = ''
    flow.pageError = ''
    parts.closeAll()
    flow.isRecovering = true
  }

  const hasOpenChoice = (workbench: PromoAssetWorkbenchApi): boolean =>
    ['select', 'use', 'handoff'].includes(workbench.pending()?.action ?? '')

  /** True when a choice is on its way, whose outcome the server still tells. */
  async function canCheckFirst(error: unknown): Promise<boolean> {
    const { workbench } = flow
    const code = failureFacts(error).serverCode ?? ''
    const isKnown = SOURCE_CHANGED.includes(code) || code === ACCESS_CHANGED
    if (!workbench || !isKnown || getConsumerLoginIdentity()?.userId !== flow.ownerId) return false
    try {
      if (!workbench.pending() && code !== ACCESS_CHANGED) await workbench.restoreUses()
      workbench.assertCurrent()
      return flow.workbench === workbench && hasOpenChoice(workbench)
    } catch {
      return false
    }
  }

  async function openClient(): Promise<{ client: PromoPreparationClient; creation: PromoCreationRecord | null }> {
    const client = createPromoPreparationClient(flow.source, flow.ownerId, {
      onInvalidated: parts.invalidate,
      onDenied: parts.noteFailure,
      productionId: parts.boundId(),
    })
    try {
      return { client, creation: await client.enter() }
    } catch (error) {
      client.dispose()
      throw error
    }
  }

  function leave(client: PromoPreparationClient, creation: PromoCreationRecord, workspace: PromoWorkspace | null) {
    flow.client = client
    production.apply(creation, true)
    flow.isRecovering = false
    if (workspace) parts.applyWorkspace(workspace)
    // The assets have brought an earlier handoff to light, which is checked now.
    if (flow.isRecovering) return
    uses.noteRestored()
    parts.forgetFailures()
    if (!workspace) return
    core.goTo(stageOf(workspace))
    if (!workspace.character_requests) parts.refreshCharacterReview()
  }

  const isPrepared = (creation: PromoCreationRecord): boolean =>
    creation.requirements !== null &&
    !['unavailable', 'blocked', 'preparing'].includes(promoPreparationStatus(creation))

  async function goOn(workbench: PromoAssetWorkbenchApi, isCurrent: () => boolean): Promise<void> {
    workbench.assertCurrent()
    const { client, creation } = await openClient()
    let isKept = false
    try {
      if (!creation || !isCurrent()) return
      await workbench.restoreUses()
      if (workbench.pending()) {
        // In one go: checks that begin while the page still goes on would never be made.
        Object.assign(recovery, { round: recovery.round + 1, isContinuing: false })
        return
      }
      const workspace = isPrepared(creation) ? await workbench.workspace(true) : null
      if (!isCurrent()) return
      if (workspace) stageOf(workspace)
      isKept = true
      leave(client, creation, workspace)
    } finally {
      if (!isKept) client.dispose()
    }
  }

  return {
    shown: recovery as Readonly<typeof recovery>,
    enter,
    runner,
    /** The component that looks after it, which comes and goes with the recovery. */
    noteRunner: (component: unknown): void => void (runner.value = component as RecoveryRunner | null),
    noteChecking: (isChecking: boolean): void => void (recovery.isChecking = isChecking),
    retry: async (): Promise<void> => runner.value?.retry(),

    /** Access was refused: a choice that is on its way is settled first, otherwise the page gives up. */
    async noteDenied(error: unknown): Promise<void> {
      const isCurrent = core.capture('workbench')
      const mustCheck = await canCheckFirst(error)
      if (!isCurrent()) return
      if (mustCheck) enter()
      else parts.invalidate()
    },

    /** Nothing is pending any more. */
    async resolve(): Promise<void> {
      const { workbench } = flow
      const mayGoOn = flow.isActive && flow.isRecovering && !recovery.isContinuing
      if (!workbench || !mayGoOn || workbench.pending()) return
      const isCurrent = core.capture('workbench')
      recovery.isContinuing = true
      recovery.error = ''
      try {
        await goOn(workbench, isCurrent)
      } catch (error) {
        if (!isCurrent()) return
        const isKnown =
          SOURCE_CHANGED.includes(failureFacts(error).serverCode ?? '') ||
          (failureFacts(error).serverCode ?? '') === ACCESS_CHANGED
        if (isAccessDenied(error) && !isKnown) return parts.invalidate()
        recovery.error = '暂未读取到最新制作状态，请稍后重试'
      } finally {
        if (flow.workbench === workbench) recovery.isContinuing = false
        if (isCurrent()) parts.settled()
      }
    },
    reset: (): void => void Object.assign(recovery, { isChecking: false, isContinuing: false, error: '' }),
  }
}
