import { requireConsumerSession, hasConsumerSession } from '@/features/account/session-guard'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { isValidPromoSource } from '../../creations/creation-record'
import { createPromoPreparationClient } from '../../creations/preparation-client/create-preparation-client'
import { toPromoServiceError } from '../../creations/promo-service-error'
import type { FlowCore, FlowOf } from './flow-core'
import type { FlowPointsPart } from './points'
import type { FlowProduction } from './production'

interface StartParts {
  core: FlowCore
  flow: FlowOf<'ownerId' | 'client' | 'pageError' | 'isEntering' | 'hasBackedToIntro'>
  points: FlowPointsPart
  production: Pick<FlowProduction, 'run' | 'isRunning'>
  /** This page's address, to come back to after a sign-in. */
  route(): string
  reset(): void
  invalidate(): void
  noteDenied(error: unknown): void
  /** Shows again what the creator had gone back from. */
  returnToWork(): void
  /** Takes up the production that was begun on this phone. */
  takeUp(productionId: string): void
  readEntry(): Promise<void>
}

/** From the first tap to a production, which is looked for first and made only once its price is known. */
export function createFlowStart({ core, flow, points: pointsPart, production, ...parts }: StartParts) {
  const { shown: points, readPolicy } = pointsPart
  /** What the server was last asked for: it may not have been heard of when the page was hidden. */
  let wanted: { isCreating: boolean; expected?: number | null } | undefined

  function admit(): string | undefined {
    if (!requireConsumerSession(parts.route())) return undefined
    const userId = getConsumerLoginIdentity()?.userId
    if (!userId) flow.pageError = '登录状态尚未就绪，请稍后重试'
    return userId
  }

  function prepareClient(userId: string): boolean {
    if (flow.client && flow.ownerId === userId) return true
    if (flow.ownerId && flow.ownerId !== userId) parts.reset()
    flow.ownerId = userId
    const { creationId, newCreationKey } = flow
    try {
      flow.client = createPromoPreparationClient(flow.source, userId, {
        onInvalidated: parts.invalidate,
        onDenied: parts.noteDenied,
        ...(creationId && { productionId: creationId }),
        ...(newCreationKey && { createKey: newCreationKey }),
      })
      return true
    } catch (error) {
      flow.pageError = toPromoServiceError(error).message
      return false
    }
  }

  async function enter(): Promise<void> {
    if (!wanted) return
    const { isCreating, expected } = wanted
    const isCurrent = core.capture('client')
    if (isCreating) flow.isEntering = true
    const outcome = await production.run((client) => client.enter(isCreating, expected), {
      restores: !flow.isPresented,
      ...(expected !== undefined && { requiredPoints: expected }),
    })
    if (!isCurrent()) return
    wanted = undefined
    if (outcome === 'done') return parts.readEntry()
    const isPolicyMissing = !isCreating && !flow.production && !flow.isRecovering && points.initialPoints === undefined
    if (isPolicyMissing) await readPolicy()
  }

  /** Somebody who has a production already goes on with it, even if they couldn't pay for a new one. */
  async function lookUpFirst(required: number): Promise<void> {
    flow.isEntering = false
    const isCurrent = core.capture('client')
    const outcome = await production.run((client) => client.enter(false), { restores: true })
    if (!isCurrent()) return
    if (outcome === 'done') await parts.readEntry()
    else if (outcome === 'nothing') await pointsPart.askToStart(required)
  }

  async function readPolicyAnew(): Promise<void> {
    const isCurrent = core.capture()
    pointsPart.forgetPolicy()
    await readPolicy()
    if (isCurrent() && points.initialPoints !== undefined) await start()
  }

  async function start(confirmedPoints?: number): Promise<void> {
    if (flow.hasBackedToIntro) {
      flow.hasBackedToIntro = false
      return parts.returnToWork()
    }
    if (production.isRunning() || pointsPart.isAsking() || points.confirmation) return
    if (!isValidPromoSource(flow.source)) {
      flow.pageError = '请从已完成的故事进入宣发制作'
      return
    }
    const { creationId, newCreationKey } = flow
    const isUnread = (): boolean => !creationId && points.initialPoints === undefined
    if (isUnread() && newCreationKey && !hasConsumerSession()) return readPolicy()
    const userId = admit()
    if (!userId || !prepareClient(userId)) return

    const recordedId = flow.client?.recoveryProductionId()
    if (recordedId) parts.takeUp(recordedId)
    const { initialPoints } = points
    if (!recordedId && !creationId) {
      if (!isUnread() && pointsPart.isPolicyOfOthers()) return readPolicyAnew()
      if (typeof initialPoints === 'number' && initialPoints !== confirmedPoints) return lookUpFirst(initialPoints)
    }
    wanted = isUnread() ? { isCreating: false } : { isCreating: true, expected: initialPoints ?? null }
    return enter()
  }

  return {
    start,
    /** The page was hidden before anybody knew whether there is a production. Its recorded key keeps it from a second one. */
    resumeInterrupted(): boolean {
      if (!wanted || !flow.client || flow.production) return false
      void enter()
      return true
    },
    reset: (): void => void (wanted = undefined),
  }
}

export type FlowStart = ReturnType<typeof createFlowStart>
