import { shallowReactive } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { assertConsumerScope, captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { fetchPointsBalance } from '@/features/wallet/points-balance'
import { openPage } from '@/platform/page-host'
import { describeStart, type StartConfirmation } from './billing-texts'
import { registerPromoCheckout, type PromoCheckoutHandle } from './checkout-registry'
import type { FlowCore, FlowOf } from './flow-core'
import { fetchPromoPointsPolicy } from './points-policy'

const POINTS_SHOP = '/pages/me/points-buy'

interface FlowPoints {
  policyStatus: 'loading' | 'failed' | undefined
  /** Undefined before the rule was read, null when there is no minimum. */
  initialPoints: number | null | undefined
  /** Waits for a yes before a production begins. */
  confirmation: StartConfirmation | null
  /** Null for `required`: nobody said how many points are missing. */
  shortfall: { required: number | null } | null
}

interface PointsParts {
  core: FlowCore
  flow: FlowOf<'pageError'>
  start(confirmedPoints?: number): Promise<void>
  invalidate(): void
}

const NOTHING: FlowPoints = {
  policyStatus: undefined,
  initialPoints: undefined,
  confirmation: null,
  shortfall: null,
}

const signedInAs = (): string => getConsumerLoginIdentity()?.userId ?? ''

async function readAvailablePoints(): Promise<number | null> {
  try {
    return (await fetchPointsBalance()).availableMinor
  } catch {
    return null
  }
}

/** True for as long as the same person is signed in, at the same service. */
function captureBuyer(): () => boolean {
  const buyer = signedInAs()
  const lease = getConsumerSession().captureSession()
  const scope = captureConsumerScope()
  return () => {
    try {
      assertConsumerScope(scope)
    } catch {
      return false
    }
    return buyer !== '' && lease.isCurrent() && signedInAs() === buyer
  }
}

export type FlowPointsPart = ReturnType<typeof createFlowPoints>

/** What a production costs: the rule, the question before it begins, and the way to more points and back. */
export function createFlowPoints({ core, flow, start, invalidate }: PointsParts) {
  const points = shallowReactive<FlowPoints>({ ...NOTHING })
  let readFor = { owner: '', key: '' }
  let checkout: PromoCheckoutHandle | null = null
  const asking = core.createBusyFlag()

  const operationKey = (): string => flow.newCreationKey || (flow.client?.recoveryOperationKey() ?? '')

  async function readPolicy(): Promise<void> {
    if (points.policyStatus === 'loading') return
    const isCurrent = core.capture()
    const [owner, key] = [signedInAs(), operationKey()]
    points.policyStatus = 'loading'
    try {
      const initialPoints = await fetchPromoPointsPolicy(flow.source, key)
      if (!isCurrent()) return
      points.policyStatus = undefined
      if (signedInAs() !== owner) return
      points.initialPoints = initialPoints
      readFor = { owner, key }
    } catch {
      if (isCurrent()) points.policyStatus = 'failed'
    }
  }

  async function askToStart(required: number, wasRefused = false): Promise<void> {
    const isCurrent = core.capture('client')
    const end = asking.begin()
    const available = await readAvailablePoints()
    end()
    if (!isCurrent()) return
    const isRefused = wasRefused && available === null
    points.confirmation = { required, available, ...(isRefused && { isRefused }) }
  }

  async function buyPoints(): Promise<void> {
    const { confirmation } = points
    points.confirmation = null
    points.shortfall = null
    if (!confirmation) return void openPage(POINTS_SHOP)
    const handle = registerPromoCheckout(captureBuyer())
    checkout = handle
    const outcome = await openPage(POINTS_SHOP, { continuationId: handle?.id })
    if (outcome.ok || checkout !== handle) return
    handle?.dispose()
    checkout = null
    if (flow.isActive) points.confirmation = confirmation
  }

  return {
    shown: points as Readonly<FlowPoints>,
    readPolicy,
    askToStart,
    /** The question about the start is on its way. */
    isAsking: asking.isOn,
    buyPoints,
    /** The rule was read for somebody else, or for another production. */
    isPolicyOfOthers: (): boolean => readFor.owner !== flow.ownerId || readFor.key !== operationKey(),
    forgetPolicy: (): void => void (points.initialPoints = undefined),

    /** The server has refused a step for lack of points. */
    async noteShortage(required: number | null): Promise<void> {
      if (!flow.production && required) await askToStart(required, true)
      else points.shortfall = { required: required || null }
    },
    async notePolicyChange(): Promise<void> {
      points.initialPoints = undefined
      flow.pageError = '积分规则已更新，请核对后继续'
      await readPolicy()
    },

    async confirmStart(): Promise<void> {
      const { confirmation } = points
      if (!confirmation) return
      if (signedInAs() !== flow.ownerId) return invalidate()
      if (describeStart(confirmation).isShort) return buyPoints()
      points.confirmation = null
      await start(confirmation.required)
    },
    closeConfirmation: (): void => void (points.confirmation = null),
    closeShortfall: (): void => void (points.shortfall = null),

    /** Goes on where somebody had left to buy points. False when there is nothing of the kind. */
    resumePurchase(): boolean {
      const handle = checkout
      checkout = null
      if (!handle?.finish()) return false
      const isCurrent = core.capture()
      void readPolicy().then(() => {
        if (isCurrent() && typeof points.initialPoints === 'number') void start()
      })
      return true
    },

    hide(): void {
      points.policyStatus = undefined
      points.confirmation = null
      if (!flow.production) points.initialPoints = undefined
    },
    reset(): void {
      checkout?.dispose()
      checkout = null
      const { initialPoints } = points
      Object.assign(points, { ...NOTHING, initialPoints })
    },
  }
}
