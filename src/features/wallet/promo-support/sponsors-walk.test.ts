import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef, type EffectScope } from 'vue'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { usePromoSupport, type PromoSupport } from './use-promo-support'

const VIDEO = 'promo-lamps'
const card = { contentKind: 'promo_video', releaseId: VIDEO } as PublicContentCard
const CALLS = ['/api/v1/promo-support/*/sponsorship', '/api/v1/promo-sponsorships/*/reconcile']

type Phone = Awaited<ReturnType<typeof openBuyerPhone>>

let page: EffectScope | undefined
let phone: Phone | undefined
const watched = shallowRef<string | null>(VIDEO)

beforeEach(() => void vi.useFakeTimers())
afterEach(async () => {
  await vi.advanceTimersByTimeAsync(100_000)
  page?.stop()
  phone?.close()
  vi.useRealTimers()
})

function start(): PromoSupport {
  page?.stop()
  page = effectScope()
  watched.value = VIDEO
  const support = page.run(() =>
    usePromoSupport(
      () => watched.value,
      () => true,
    ),
  )
  if (!support) throw new Error('The page was left')
  return support
}

const readPayments = (buyer: Phone) => buyer.readPaymentsFor('sponsorship')

/** What the sheet offers most clearly. */
function goOn({ panel, error, stage, sponsorOrder, ...support }: PromoSupport, chance: Chance): unknown {
  if (!panel.value) return support.open('sponsor', card)
  if (stage.value === 'payment') return support.pay()
  if (stage.value === 'amount') return error.value ? support.retry() : support.confirmAmount()
  return sponsorOrder.value?.state === 'failed' ? support.retry() : support.checkOrder(chance.isIn(0.7))
}

/** Somebody who wants to sponsor a story once, and goes on by every road until a page has told them that it worked. */
async function sponsor(buyer: Phone, chance: Chance): Promise<PromoSupport> {
  let support = start()
  const detours: (() => unknown)[] = [
    () => support.selectAmount(chance.pick([600, 1800]) ?? 600),
    () => support.selectProvider(chance.pick(['alipay', 'wechat']) ?? 'alipay'),
    () => support.retry(),
    () => support.close(),
    () => void (watched.value = null),
    () => void (support = start()),
    () => buyer.call('/dev/finance', { skipSeconds: 900 }),
    // In a wallet that was left open.
    async () => {
      const paymentId = (await readPayments(buyer)).at(-1)?.paymentId
      if (paymentId) await buyer.call('/dev/payments', { paymentId, isPaid: true })
    },
  ]
  for (let step = 0; step < 30 && support.sponsorOrder.value?.state !== 'paid'; step += 1) {
    Object.assign(buyer.pose, {
      wallet: chance.pick(['pays', 'cancels', 'fails', 'leaves']),
      walletAnswer: chance.pick(['after', 'before', 'late', 'never']),
    })
    const path = chance.pick(CALLS) ?? ''
    const does = chance.pick(['drop-request', 'drop-answer'] as const) ?? 'drop-answer'
    if (chance.isIn(1 / 3)) await buyer.fail({ path, does, times: 1 })
    void (chance.isIn(0.7) ? goOn(support, chance) : chance.pick(detours)?.())
    await vi.advanceTimersByTimeAsync(chance.pick([50, 2000, 100_000]) ?? 0)
    watched.value = VIDEO
  }
  return support
}

it.each(seedsOr(Array.from({ length: 40 }, (_, index) => index)))(
  'takes money once from a sponsor, and tells them so, whatever is pressed and lost: %i',
  async (seed) => {
    const buyer = (phone = await openBuyerPhone('xiaoman'))
    const support = await sponsor(buyer, createChance(seed))

    // With a good network and some time it always comes to an end, also without a restart.
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
    await vi.advanceTimersByTimeAsync(100_000)
    await buyer.call('/dev/finance', { skipSeconds: 900 })
    Object.assign(buyer.pose, { wallet: 'pays', walletAnswer: 'after' })
    for (let visit = 0; visit < 4; visit += 1) {
      support.close()
      support.open('sponsor', card)
      await vi.advanceTimersByTimeAsync(100)
      support.confirmAmount()
      void support.pay()
      await vi.advanceTimersByTimeAsync(5000)
    }
    expect([support.sponsorOrder.value?.state, support.sponsoredByRelease.get(VIDEO)]).toEqual(['paid', true])
    expect((await readPayments(buyer)).filter(({ captured }) => captured)).toHaveLength(1)
  },
)
