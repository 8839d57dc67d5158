import { afterEach, describe, expect, it, vi } from 'vitest'
import { openBuyerPhone } from '../../tests/support/buyer-phone'
import { addEntry, renewServer } from '../../tests/support/newer-server'
import { closePageSetups, openPageSetup } from '../../tests/support/page-setup'
import { usePointsOutcome } from './wallet/points/outcome/use-points-outcome'
import { loadApplePackages } from './wallet/app-store/apple-catalog'
import { usePointsPurchase } from './wallet/points/purchase/use-points-purchase'
import { useHotPromoOrder } from './wallet/orders/use-hot-promo-order'
import { useHotPromo } from './wallet/promotion/use-hot-promo'

// Phones keep an app for years, and the platform goes on meanwhile.

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

describe('whoever pays', () => {
  let phone: Awaited<ReturnType<typeof openBuyerPhone>>
  async function open(as?: string): Promise<void> {
    vi.useFakeTimers()
    phone = await openBuyerPhone(as)
  }
  afterEach(() => phone.finish())
  const ledTo = (): string => phone.opened.at(-1) ?? ''

  async function buyPoints() {
    const { result, close } = openPageSetup(usePointsPurchase)
    await pass(50)
    void result.pay()
    await pass(95_000)
    close()
  }

  it('pays in the wallets that the app knows where there are more', async () => {
    await open()
    renewServer({
      '/api/v1/finance/provider-capability': addEntry('channels', {
        provider: 'palm',
        clientAction: 'palm_app',
        mode: 'palm',
      }),
    })
    await buyPoints()
    expect(await phone.readPoints()).toBe(5060)
  })

  it('sees an order of points in a new state first, and buys anew with the next press', async () => {
    await open()
    phone.pose.wallet = 'leaves'
    await buyPoints()
    const [first] = (await phone.readBooks()).orders
    const close = (order: object): void => void Object.assign(order, { state: 'closed', paymentState: 'closed' })
    const path = `/api/v1/point-orders/${first?.orderId}`
    renewServer({ [path]: close, [`${path}/reconcile`]: close })
    phone.pose.wallet = 'pays'
    await buyPoints()
    expect([ledTo(), await phone.readPoints()]).toEqual([expect.stringContaining(`=${first?.orderId}`), 5000])
    openPageSetup(usePointsOutcome, { orderId: first?.orderId ?? '' })
    await pass(50)
    closePageSetups()
    await buyPoints()
    expect(await phone.readPoints()).toBe(5060)
  })

  it('buys points in the phone’s store, which sells other things, too', async () => {
    await open()
    phone.pose.system = 'ios'
    renewServer({ '/api/v1/apple-iap/products': addEntry('items', { productId: 'club', points: null }) })
    expect((await loadApplePackages()).packages.length).toBeGreaterThan(1)
  })

  it('sees a promotion in a new state first, and buys the same with the next press', async () => {
    await open('linwan')
    await phone.call('/dev/finance', { funding: 'alipay_sandbox' })
    const page = openPageSetup(useHotPromo, { releaseId: 'drama-umbrella' }).result
    await pass(50)
    phone.pose.wallet = 'leaves'
    void page.pay()
    await pass(95_000)
    const { orderId } = page.attempt
    const close = (order: object): void => void Object.assign(order, { state: 'closed' })
    const path = `/api/v1/promotion-orders/${orderId}`
    renewServer({ [path]: close, [`${path}/reconcile`]: close })
    phone.pose.wallet = 'pays'
    void page.pay()
    await pass(95_000)
    page.inspectOrder()
    await pass(50)
    expect(ledTo()).toContain(`hot-promo-order-detail?id=${orderId}`)
    openPageSetup(useHotPromoOrder, { id: orderId })
    await pass(50)
    void page.pay()
    await pass(95_000)
    expect((await phone.readPaymentsFor('promotion_order')).map(({ captured }) => captured)).toEqual([false, true])
  })
})
