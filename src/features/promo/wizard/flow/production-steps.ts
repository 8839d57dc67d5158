import { shallowRef } from 'vue'
import { serverNowMs } from '@/platform/clock'
import { showToast } from '@/platform/messages'
import { drawnFirstAssetKey } from '../asset-stage/first-asset'
import { areFirstAssetsPending } from './first-assets'
import type { PromoCreationRecord } from '../../creations/creation-record'
import { promoPreparationStatus } from '../../creations/preparation'
import type { FlowBase } from './flow-base'
import { phaseOf } from './flow-stages'
import type { AssetFacts } from './asset-facts'
import type { AssetSide } from './asset-side'
import type { PreparationAction } from './preparation-view'

export type FlowProductionSteps = ReturnType<typeof createProductionSteps>

/** What a creator, or time, asks of a production that exists. */
export function createProductionSteps(parts: FlowBase & { facts: AssetFacts; assets: AssetSide }) {
  const { core, production, entry, review } = parts
  const { flow } = core
  const { run } = production

  const hasOpenOperation = (): boolean => parts.facts.hasOpenOperation
  /** It was read before the video began, and doesn't tell what that costs. */
  const beforeVideo = shallowRef<PromoCreationRecord | null>(null)

  async function refresh({ isSilent = false } = {}): Promise<void> {
    if (!isSilent) flow.workbenchError = ''
    if (phaseOf(flow.stage) === 'video') {
      await run(
        async (client) => {
          await parts.workspace.reload()
          return client.refresh()
        },
        { isSilent },
      )
      return
    }
    const outcome = await run((client) => client.refresh(), { isSilent })
    // Back in the app, nothing can be made before the assets are read. That is tried again by itself.
    const isWaitedFor = flow.isPresented && !parts.uses.isRestored()
    if (outcome === 'done' || isWaitedFor) await entry.read({ isSilent, isFresh: !isSilent })
  }

  async function prepare(step: 'requestAdmission' | 'retryAdmission' | 'retryPreparation'): Promise<void> {
    if (hasOpenOperation() || (step === 'requestAdmission' && flow.isPreparationPending)) return
    const outcome = await run((client) => client[step]())
    if (outcome === 'done') await entry.read({ isSilent: true })
  }

  /** Finds out what became of the last step, on this phone or another. */
  async function settle(): Promise<void> {
    if (await parts.assets.settlePersons()) return
    if (review.review.isPending) {
      if (await review.recover()) await entry.read({ isSilent: true })
      return
    }
    const { workbench } = flow
    if (workbench && parts.facts.isHeldUp) {
      const isChoice = ['select', 'use', 'handoff'].includes(workbench.pending()?.action ?? '')
      if (!isChoice || flow.production) return parts.objects.recover()
      return parts.recovery.enter()
    }
    await run((client) => client.recover(), { restores: true })
  }

  /** The one button of the screen that waits for the production. */
  async function settlePreparation(): Promise<void> {
    const { client } = flow
    if (client?.preparationRetryAllowed()) return prepare('retryPreparation')
    const mayAdmit = flow.production?.can_request_admission && client?.admissionRetryAllowed()
    return mayAdmit ? prepare('retryAdmission') : settle()
  }

  async function resumePoints(): Promise<void> {
    const billing = flow.production?.point_billing
    if (billing?.state !== 'timed_out') return
    const outcome = await run((client) => client.resumePoints(), { requiredPoints: billing.released_points })
    if (outcome !== 'done') return
    if (phaseOf(flow.stage) === 'video') await parts.workspace.reload()
    else await entry.read({ isSilent: true, isFresh: true })
  }

  /** Nobody could see the assets: everything is read again. */
  async function reload(): Promise<void> {
    if (flow.handoffPhase === 'checking') return
    if (flow.isRecovering) return parts.recovery.retry()
    if (!flow.client?.snapshot()) return parts.start.start()
    if (entry.isReading() || parts.objects.busy || parts.displays.isPreparing()) return
    entry.forgetFailures()
    await parts.displays.reload(() => entry.read({ isSilent: true, isFresh: true }))
  }

  /** Somebody asks how far the video is. It is read by itself, too, and then nobody waits for an answer. */
  async function checkVideo(): Promise<void> {
    await refresh({ isSilent: true })
    if (flow.hasFailed) showToast({ text: '暂时无法读取制作状态' })
  }

  async function noteVideoStart(): Promise<void> {
    beforeVideo.value = flow.production
    await refresh({ isSilent: true })
  }

  /** Somebody looks after what is shown. */
  async function lookAgain(): Promise<void> {
    if (flow.handoffPhase === 'checking') return
    const { current, firstAsset } = parts.facts
    if (current?.kind === 'character') {
      const key = drawnFirstAssetKey(firstAsset)
      await Promise.all([parts.persons.refresh(), key && parts.persons.loadInitialCandidate(key)])
      return
    }
    await refresh()
    await parts.objects.refresh(false, true)
  }

  const ACTIONS: Readonly<Record<PreparationAction | 'reload', () => Promise<void>>> = {
    refresh,
    settle: settlePreparation,
    admission: () => prepare('requestAdmission'),
    'retry-preparation': () => prepare('retryPreparation'),
    reload,
  }

  return {
    refresh,
    settle,
    resumePoints,
    reload,
    checkVideo,
    noteVideoStart,
    isCostKnown: (): boolean => flow.production !== beforeVideo.value,
    lookAgain,
    hasOpenOperation,
    act: (action: keyof typeof ACTIONS): Promise<void> => ACTIONS[action](),
    /** The production itself may have changed, and not only its assets. */
    mustReadProduction(): boolean {
      const deadline = flow.production?.point_billing?.deadline
      const isOver = typeof deadline === 'number' && deadline * 1000 <= serverNowMs()
      const isReady = flow.production && promoPreparationStatus(flow.production) === 'ready'
      return !isReady || areFirstAssetsPending(flow.production?.first_assets) || isOver
    },
  }
}
