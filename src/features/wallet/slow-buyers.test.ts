import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { parseQuery } from '@/lib/query'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import type { PosedSystem } from '../../../dev/posed-phone/pose'
import { openBuyerPhone } from '../../../tests/support/buyer-phone'
import { stayMs } from '../../../tests/support/lingering-buyer'
import { openPageSetup } from '../../../tests/support/page-setup'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { useProductionOrder } from './orders/production/use-production-order'
import { usePointsOutcome } from './points/outcome/use-points-outcome'
import { usePointsPurchase } from './points/purchase/use-points-purchase'
import { usePromoSupport } from './promo-support/use-promo-support'
import { useSponsorshipOrder } from './orders/sponsorships/use-sponsorship-order'
import { useStorePurchase } from './points/purchase/use-store-purchase'
import { useProductionPurchase } from './production/purchase/use-production-purchase'
import { useHotPromo } from './promotion/use-hot-promo'

type Phone = Awaited<ReturnType<typeof openBuyerPhone>>
let phone: Phone
let opened: string[]
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => {
  vi.useFakeTimers()
  messages.setDrawn(true)
  opened = []
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind !== 'back') opened.push(call.url)
    return { ok: true }
  })
})
afterEach(() => phone.finish())

/** A page that is hidden whenever another app covers it. */
async function show<Result>(setup: () => Result, query: Record<string, string> = {}): Promise<Result> {
  const page = openPageSetup(setup, query)
  page.followApp()
  await pass(200)
  return page.result
}

interface Sale {
  name: string
  as: string
  /** Where it can be paid in a wallet. */
  systems?: readonly PosedSystem[]
  /** Opens the sale, presses "pay", and gives what its buyer reads later on. */
  pay(): Promise<() => string | undefined>
  paid: string
}
const SALES: readonly Sale[] = [
  {
    name: 'a production',
    as: 'heqingshan',
    paid: '/pages/me/pro-production-success',
    async pay() {
      const { ways } = await show(useProductionPurchase, { sourceVersionId: 'told-sewing-machine-v1' })
      void ways.submit()
      return () => opened.at(-1)?.split('?')[0]
    },
  },
  {
    name: "a production on its order's page",
    as: 'linwan',
    paid: '已付款',
    async pay() {
      const { ways, view, wallets } = await show(useProductionOrder, { id: 'production-awaiting' })
      void ways.pay()
      await pass(200)
      wallets.confirm()
      return () => view.value.item?.status
    },
  },
  {
    name: 'points',
    as: 'chenmo',
    systems: ['android', 'harmony'],
    paid: '积分已到账',
    async pay() {
      const sale = await show(usePointsPurchase)
      void sale.pay()
      while (opened.length === 0) await pass(500)
      const { view } = await show(usePointsOutcome, parseQuery(opened[0]?.split('?')[1]))
      return () => view.value.heading
    },
  },
  {
    name: 'a promotion',
    as: 'linwan',
    systems: ['android'],
    paid: '/pages/me/hot-promo-order-detail',
    async pay() {
      await phone.call('/dev/finance', { funding: 'alipay_sandbox' })
      const sale = await show(useHotPromo, { releaseId: 'drama-umbrella' })
      void sale.pay()
      return () => opened.at(-1)?.split('?')[0]
    },
  },
  {
    name: 'a sponsorship',
    as: 'xiaoman',
    paid: 'paid',
    async pay() {
      const card = { contentKind: 'promo_video', releaseId: 'promo-lamps' } as PublicContentCard
      const support = await show(() =>
        usePromoSupport(
          () => card.releaseId,
          () => true,
        ),
      )
      support.open('sponsor', card)
      await pass(200)
      support.confirmAmount()
      void support.pay()
      return () => support.sponsorOrder.value?.state ?? undefined
    },
  },
  {
    name: "a sponsorship on its order's page",
    as: 'linwan',
    paid: 'paid',
    async pay() {
      const { order, resume } = await show(useSponsorshipOrder, { id: 'sponsorship-pending' })
      resume()
      return () => order.value?.state ?? undefined
    },
  },
  {
    name: "points in an iPhone's store",
    as: 'chenmo',
    systems: ['ios'],
    paid: '/pages/me/points-success',
    async pay() {
      const sale = await show(useStorePurchase)
      sale.submit()
      return () => opened.at(-1)?.split('?')[0]
    },
  },
]
const ANY_SYSTEM: readonly PosedSystem[] = ['android', 'ios', 'harmony']
const STAYS = [
  { walletLooks: 0, walletSeconds: 200 },
  { walletLooks: 1, walletSeconds: 3 },
  { walletLooks: 1, walletSeconds: 60 },
  { walletLooks: 2, walletSeconds: 200 },
]
const CASES = SALES.flatMap((sale) =>
  (sale.systems ?? ANY_SYSTEM).flatMap((system) =>
    STAYS.map((stay) => ({ ...sale, system, stay, away: JSON.stringify(stay) })),
  ),
)

it.each(CASES)(
  'tells whoever takes their time that it is paid: $name, $system, $away',
  async ({ as, system, stay, pay, paid }) => {
    phone = await openBuyerPhone(as)
    Object.assign(phone.pose, { ...stay, system, walletAnswer: 'never', store: 'buys', storeAnswer: 'never' })
    await phone.call('/dev/finance', { funding: 'multi' })
    const read = await pay()
    await pass(stayMs(stay) + 5000)
    expect(read()).toBe(paid)
  },
)

it.each(SALES.filter(({ name }) => !name.includes('iPhone')))(
  'tells that it is paid also where the server refuses to ask the wallet: $name',
  async ({ as, pay, paid }) => {
    phone = await openBuyerPhone(as)
    Object.assign(phone.pose, { system: 'android', walletSeconds: 10 })
    await phone.call('/dev/finance', { funding: 'multi' })
    const read = await pay()
    await pass(1000)
    for (const orders of ['production-orders', 'promotion-orders', 'point-orders', 'promo-sponsorships'])
      await phone.fail({ path: `/api/v1/${orders}/*/reconcile`, does: 'refuse', status: 409 })
    await pass(60_000)
    expect(read()).toBe(paid)
  },
)
