import { computed, shallowReactive } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { loadMyDramas } from '@/features/create/publishing/dramas/my-works'
import type { WorkItem } from '@/features/create/works/work-item'
import type { WorksResult } from '@/features/create/works/works-loaders'
import { UNAVAILABLE_PAYMENT_CAPABILITY, type WalletProvider } from '../payments/payment-capability'
import {
  chooseUsableMethod,
  findInstalledWallets,
  listPaymentMethods,
  paymentMethodOptionsFor,
  readPaymentMethod,
  savePaymentMethod,
  type PaymentMethodOption,
} from '../payments/payment-methods'
import { readPaymentCapability } from '../payments/payment-route'
import { isWalletPaymentClient } from '../payments/wallet-hand-off'
import { hotPromoPaymentRoute } from './promotion-checkout'
import { listPromotionPackages, type PromotionPackage } from './promotion-orders'

export interface HotPromoWorkOption {
  releaseId: string
  title: string
}

/** Before anything is known, no wallet is refused. */
const ALL_METHODS = paymentMethodOptionsFor(
  { ...UNAVAILABLE_PAYMENT_CAPABILITY, mode: 'sandbox', paymentEnabled: true },
  true,
)
const newState = () => ({
  status: 'loading' as 'loading' | 'ready' | 'failed',
  packages: [] as readonly PromotionPackage[],
  packageId: '',
  /** The server takes orders at all. */
  isOpen: false,
  works: [] as readonly HotPromoWorkOption[],
  /** Why nobody knows which works there are. */
  worksError: '',
  releaseId: '',
  /** Nobody knows how it can be paid. */
  isCapabilityLost: false,
  capability: UNAVAILABLE_PAYMENT_CAPABILITY,
  methods: ALL_METHODS as readonly PaymentMethodOption[],
  method: readPaymentMethod() ?? ('alipay' as WalletProvider),
})

const CLOSED = { disabled: true, disabledReason: '上热门真实支付暂未开放。' } as const

/** Which works can be promoted, by which packages, how they can be paid, and what somebody has chosen of it all. */
export function createPromotionOffers(requestedReleaseId: string | null) {
  const state = shallowReactive(newState())
  const hasWork = (releaseId: string | null): releaseId is string =>
    state.works.some((work) => work.releaseId === releaseId)

  /** Comes again when the list was older than the work. */
  function takeWorks(dramas: WorksResult<WorkItem[]>): void {
    if (state.status === 'failed') return
    state.worksError = dramas.ok ? '' : dramas.message
    if (!dramas.ok) return
    state.works = dramas.data.flatMap(({ publishedReleaseId, title }) =>
      publishedReleaseId ? [{ releaseId: publishedReleaseId, title }] : [],
    )
    if (!state.releaseId && hasWork(requestedReleaseId)) state.releaseId = requestedReleaseId
  }

  async function readMethods(capability: typeof state.capability, isOpen: boolean): Promise<PaymentMethodOption[]> {
    const methods = await listPaymentMethods(capability, isWalletPaymentClient())
    return isOpen ? methods : methods.map((method) => ({ ...method, ...CLOSED }))
  }

  async function load(): Promise<void> {
    const isCurrent = captureSessionCurrency()
    const { releaseId, packageId: chosenId } = state
    Object.assign(state, newState(), { releaseId })
    try {
      const [capability, { packages, paymentEnabled: isOpen }] = await Promise.all([
        readPaymentCapability().catch(() => null),
        listPromotionPackages(),
        loadMyDramas({ paint: (dramas) => void (isCurrent() && takeWorks(dramas)) }),
      ])
      const methods = capability ? await readMethods(capability, isOpen) : ALL_METHODS
      if (!isCurrent()) return
      const packageId = (packages.find(({ id }) => id === chosenId) ?? packages[0])?.id ?? ''
      Object.assign(state, { status: 'ready', packages, packageId, isOpen, methods })
      if (capability) state.capability = capability
      else state.isCapabilityLost = true
      // Who has always paid by the other wallet shouldn't read that nothing can be paid.
      state.method = chooseUsableMethod(methods, state.method)
    } catch {
      if (isCurrent()) Object.assign(state, newState(), { status: 'failed' })
    }
  }

  return {
    state: state as Readonly<typeof state>,
    load,
    pack: computed(() => state.packages.find(({ id }) => id === state.packageId)),
    work: computed(() => state.works.find(({ releaseId }) => releaseId === state.releaseId)),
    option: computed(() => state.methods.find(({ id }) => id === state.method)),
    route: computed(() => hotPromoPaymentRoute(state.capability, isWalletPaymentClient(), state.method)),
    /** Right before a payment. False when other money moves than the buyer was told. Fails as the request does. */
    async renewCapability(isCurrent: () => boolean): Promise<boolean> {
      const seen = state.capability.fundsScope
      const capability = await readPaymentCapability()
      if (isCurrent()) state.capability = capability
      return capability.fundsScope === seen
    },
    /** Its buyer may have been away for a wallet that was missing. */
    async findWallets(): Promise<void> {
      const seen = state.methods
      const methods = state.isOpen ? await findInstalledWallets(seen) : null
      if (!methods || state.methods !== seen) return
      Object.assign(state, { methods, method: chooseUsableMethod(methods, state.method) })
    },
    forget: (): void => void Object.assign(state, newState()),
    select: (packageId: string): void => void (state.packageId = packageId),
    selectRelease: (releaseId: string): void => void (state.releaseId = releaseId),
    selectMethod(method: WalletProvider): void {
      if (!state.methods.some(({ id, disabled }) => id === method && !disabled)) return
      state.method = method
      savePaymentMethod(method)
    },
    hasWork,
  }
}
