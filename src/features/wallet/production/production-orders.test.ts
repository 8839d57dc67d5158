/*
 * Checks the quote, order and submission helpers of productions against queued replies. The
 * replaced request method gives out answers in the order they were put in, whatever the path, so a
 * test has to list them in the order of its requests. Submissions go through the storage module
 * under KEY, which is cleared after each test. The amounts in offer, quote and terms belong
 * together, and a change to one has to keep their sum.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { storage } from '@/platform/storage'
import { cancelProductionOrder, createProductionOrder, findProductionOrderByIdempotencyKey } from './production-orders'
import { fetchProductionQuote } from './production-quote'
import {
  findProductionSubmission,
  productionSubmissionKey,
  readProductionSubmissions,
  removeProductionSubmission,
  saveProductionSubmission,
  type ProductionSubmission,
} from './production-submissions'
import { productionEstimateLabel, productionPendingAmount, productionPriceRows } from './production-terms'

/**
 * The parts add up: 10 episodes at 3000 make 30000, and less 1500 and 1000 that is 27500. The
 * sponsors gave 1800 in total, of which 1000 count here.
 */
const offer = {
  packageId: 'p',
  sku: 'production.reader.premium',
  title: '精品定制',
  description: '好',
  quoteToken: 'a'.repeat(64),
  unitPriceCnyMinor: 3000,
  originalPriceCnyMinor: 30_000,
  priceCnyMinor: 27_500,
  wantCount: 3,
  wantDeductionMinor: 1500,
  sponsorCount: 1,
  sponsorTotalMinor: 1800,
  sponsorDeductionMinor: 1000,
}
const quote = {
  sourceVersionId: 'v',
  pricingRevision: 3,
  edition: 'reader',
  unit: 'episodes',
  fundsScope: 'real',
  quantity: 10,
  recommendedQuantity: 8,
  minimumQuantity: 10,
  pendingOrderId: null,
  items: [offer],
}
const terms = {
  ...offer,
  edition: 'reader',
  unit: 'episodes',
  quantity: 10,
  recommendedQuantity: 8,
  pricingRevision: 3,
}

const wish: ProductionSubmission = {
  buyerId: 'lin',
  storyId: 's',
  sourceVersionId: 'v',
  packageId: 'p',
  idempotencyKey: 'production-app-1',
  quoteToken: offer.quoteToken,
  expectedFundsScope: 'real',
  requirements: { source: 'consumer_app' },
  deferPayment: true,
  pricingRevision: 3,
  expectedAmountMinor: 27_500,
}
const KEY = productionSubmissionKey('https://api.test', 'lin', 'real')

let answers: unknown[]
beforeEach(() => {
  answers = []
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async () => {
    const data = answers.shift()
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: '1', headers: new Headers() }
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  storage.remove(KEY)
})
const refusal = (status: number, serverCode: string, details?: { orderId: string }): Error =>
  new ApiClientError('conflict', 'no', { status, serverCode, details })

it('offers only what its parts explain', async () => {
  // Each breaks one rule: a token in capitals, an original price that isn't 10 times 3000, and a
  // deduction that leads to 27501 instead of 27500.
  const broken = [
    { ...offer, quoteToken: 'A'.repeat(64) },
    { ...offer, originalPriceCnyMinor: 30_001 },
    { ...offer, sponsorDeductionMinor: 999 },
  ]
  answers = [
    { ...quote, items: [...broken, offer] },
    { ...quote, unit: 'minutes' },
    { ...quote, sourceVersionId: 'x' },
  ]
  // The three broken offers drop out without taking the good one along.
  expect(await fetchProductionQuote('v')).toMatchObject({ packages: [{ id: 'p', episodes: 10, recommended: true }] })
  // A unit that doesn't fit leaves an empty quote, while the next reply, for another version,
  // makes the call fail.
  expect(await fetchProductionQuote('v')).toMatchObject({ quantity: null, packages: [] })
  await expect(fetchProductionQuote('v')).rejects.toThrow('invalid_production_quote')
})

it('tells how the price of an order came about, or nothing', () => {
  expect(productionPriceRows(terms).map(({ label, value }) => `${label} ${value}`)).toEqual([
    '推荐数量 8 集',
    '计价数量 读者版 · 10 集',
    '承制单价 ¥30.00/集',
    '套餐原价 ¥300.00',
    '助力抵扣 −¥15.00',
    '赞助抵扣 −¥10.00',
  ])
  // With a price that its parts don't explain, no row is shown at all, not even the right ones.
  expect(productionPriceRows({ ...terms, priceCnyMinor: 1 })).toEqual([])
  expect(productionPriceRows([terms])).toEqual([])
  expect(productionEstimateLabel(terms)).toBe('预计 8 集')
})

// An open payment matters just for a price of 0: 27500 stays pending beside it, while 0 turns into
// null.
it.each<[name: string, state: string, paymentId: string | null, more: object, amount: number | null]>([
  ['an amount', 'awaiting_payment', null, {}, 27_500],
  ['an amount that is being paid', 'awaiting_payment', 'pay', {}, 27_500],
  ['only a yes', 'awaiting_payment', null, { priceCnyMinor: 0 }, 0],
  ['nothing while a payment is open', 'awaiting_payment', 'pay', { priceCnyMinor: 0 }, null],
  ['nothing once it is paid', 'paid', 'pay', {}, null],
])('waits for %s', (_name, state, paymentId, more, amount) => {
  expect(productionPendingAmount(state, paymentId, { ...terms, ...more })).toBe(amount)
})

// A lost answer and half an answer both end as unknown, because the order may exist by then. A 404
// is read by its code: source_version_not_found is about the story, another one about access.
it.each<[name: string, answer: unknown, result: object]>([
  ['made', { orderId: 'o', state: 'awaiting_payment' }, { ok: true, orderId: 'o' }],
  ['lost', new Error('lost'), { kind: 'unknown' }],
  ['half an answer', { orderId: 'o' }, { kind: 'unknown' }],
  [
    'another order',
    refusal(409, 'production_payment_pending', { orderId: 'x' }),
    { kind: 'pending-order', orderId: 'x' },
  ],
  ['a version that is gone', refusal(404, 'source_version_not_found'), { kind: 'source-changed' }],
  ['no access', refusal(404, 'other'), { kind: 'access-lost' }],
  ['a new price', refusal(409, 'payment_amount_mismatch'), { kind: 'price-changed' }],
  ['a wrong wish', refusal(422, 'validation_error'), { kind: 'unavailable' }],
])('says what became of an order: %s', async (_name, answer, result) => {
  answers = [answer]
  expect(await createProductionOrder(wish)).toMatchObject(result)
})

it('takes only a plain no for the absence of an order', async () => {
  // Both are 404; the code tells a missing order from a missing route.
  answers = [refusal(404, 'order_not_found'), refusal(404, 'route_not_found')]
  expect(await findProductionOrderByIdempotencyKey('k')).toBeNull()
  await expect(findProductionOrderByIdempotencyKey('k')).rejects.toThrow('no')
})

it('looks whether an order was cancelled when the answer is lost', async () => {
  // The first call uses two replies, the lost cancellation and the reading after it. The second
  // stops at the 403 and reads nothing.
  answers = [new Error('lost'), { orderId: 'o', state: 'cancelled' }, refusal(403, 'forbidden')]
  expect(await cancelProductionOrder('o', 'buyer_cancelled')).toBe(true)
  await expect(cancelProductionOrder('o', 'buyer_cancelled')).rejects.toThrow('no')
})

it('keeps the first wish for a story until somebody names it', () => {
  const next = { ...wish, idempotencyKey: 'production-app-2' }
  expect(saveProductionSubmission(KEY, wish)).toEqual(wish)
  expect(saveProductionSubmission(KEY, next)).toEqual(wish)
  // The key of the stored wish, given as the third argument, is what allows it to be replaced.
  expect(saveProductionSubmission(KEY, next, wish.idempotencyKey)).toEqual(next)
  expect(findProductionSubmission(KEY, '', 'v')).toEqual(next)
  removeProductionSubmission(KEY, next.idempotencyKey)
  expect(storage.get(KEY)).toBeUndefined()
})

it('never repairs what it cannot read', () => {
  // One entry that breaks the rules makes the whole list unreadable, and saving fails as well, so
  // stored wishes aren't overwritten.
  storage.set(KEY, [wish, { ...wish, deferPayment: false }])
  expect(() => readProductionSubmissions(KEY)).toThrow('production_submission_unreadable')
  expect(() => saveProductionSubmission(KEY, wish)).toThrow('production_submission_unreadable')
})
