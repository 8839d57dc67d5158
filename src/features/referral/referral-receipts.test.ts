/*
 * Runs the referral receipts against a store in memory, then the links that carry a receipt or an
 * invitation. Most cases turn on order and clocks: answers that arrive in the wrong order, a
 * sign-in between two taps, a phone whose time is days off. `stored` outlives a call of `start`,
 * which is how a case closes and reopens the app.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { sendHttp } from '@/platform/http'
import { withInviteParam } from './invite-param'
import { buildInviteReceiptLink, parseInviteReceipt } from './receipt-link'
import type { ReferralReceipt } from './referral-receipt'
import { createReferralReceipts } from './referral-receipts'

const DAY_MS = 24 * 3_600_000
/**
 * The 4 and the 8 that open the third and fourth groups are needed, or the receipt's token pattern
 * refuses it.
 */
const tokenOf = (digit: number): string => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`
const receiptOf = (digit: number, clickedAt?: number): ReferralReceipt => ({
  token: tokenOf(digit),
  expiresAt: new Date(Date.now() + DAY_MS).toISOString(),
  ...(clickedAt && { clickedAt }),
})

/**
 * For cases in which nobody signs in while a tap is under way.
 */
const always = () => true
let stored: Map<string, unknown>
let receipts: ReturnType<typeof createReferralReceipts>

/**
 * Called again within a case, it gives receipts with an empty memory that must read what was
 * stored before.
 */
function start(): void {
  receipts = createReferralReceipts({
    get: <T>(key: string) => stored.get(key) as T,
    // Cloned, so that the stored state shares no objects with the one in memory.
    set: (key, value) => void stored.set(key, structuredClone(value)),
  })
}

beforeEach(() => {
  stored = new Map()
  start()
})

afterEach(() => {
  vi.useRealTimers()
})

/** A tap whose answer comes when the test says so. */
function tap(code: string, clickedAt: number) {
  // The promise runs its executor at once, so `answer` is already the real resolver when it is
  // returned.
  let answer: (receipt: ReferralReceipt) => void = () => undefined
  const asked = new Promise((resolve) => (answer = resolve))
  return { answer, result: receipts.capture('test', code, () => asked, always, { clickedAt }) }
}

it('drops the answer of an older tap once a newer one has been answered', async () => {
  const now = Date.now()
  // Both clicks are recorded before either is answered, because `capture` runs without a break up
  // to its request.
  const [older, newer] = [tap('123456789', now - 1000), tap('223456789', now)]
  newer.answer(receiptOf(2))
  expect(await newer.result).toMatchObject({ token: tokenOf(2) })
  // The newer click is valid by now, so the older pending one has been dropped and its answer
  // finds nothing to settle.
  older.answer(receiptOf(1))
  expect(await older.result).toBeUndefined()
  start()
  expect(receipts.latest('test')).toMatchObject({ status: 'ready', inviter: '223456789' })
  expect(receipts.latest('production')).toEqual({ status: 'none' })
})

it('counts a receipt once, and none from before the last sign-in', () => {
  const before = Date.now() - 1000
  expect(receipts.accept('test', receiptOf(1), always)).toBe(true)
  receipts.finish('test')
  expect(receipts.peek('test').receipt).toBeUndefined()
  // Receipt 1 is refused for its used token, receipt 2 for a tap before the closing time. Receipt
  // 3 is new and tapped later, so it counts.
  expect(receipts.accept('test', receiptOf(1), always)).toBe(false)
  expect(receipts.accept('test', receiptOf(2, before), always)).toBe(false)
  expect(receipts.accept('test', receiptOf(3, Date.now() + 1000), always)).toBe(true)
})

it('lets a failed tap be tried again', async () => {
  const now = Date.now()
  await receipts.capture('test', '123456789', () => Promise.reject(new Error('offline')), always, { clickedAt: now })
  const latest = receipts.latest('test')
  expect(latest).toEqual({ status: 'unavailable', clickId: 1 })
  // The code is left empty because a retry takes the one kept with click 1.
  expect(await receipts.capture('test', '', async () => receiptOf(4), always, { retryId: 1 })).toMatchObject({
    token: tokenOf(4),
  })
})

it('lets nobody wait for a tap that the full storage could not keep', async () => {
  const full = () => {
    throw new Error('full')
  }
  receipts = createReferralReceipts({ get: () => undefined, set: full })
  // Storing throws before the memory is set, so no pending click is left behind and the request
  // isn't even made.
  expect(await receipts.capture('test', '123456789', async () => receiptOf(1), always)).toBeUndefined()
  expect(receipts.peek('test')).toEqual({ pending: false })
})

it.each([-DAY_MS, DAY_MS])('counts a tap on a phone that is %d ms ahead, and learns it only then', async (aheadMs) => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: Date.now() + aheadMs })
  // The true time, which the stubbed response carries in its header.
  const date = new Date(Date.now() - aheadMs).toUTCString()
  vi.stubGlobal('fetch', async () => new Response('', { headers: { date } }))
  const first = tap('123456789', Date.now())
  await sendHttp({ url: '/api' }).response
  // On the phone that is a day ahead, this expiry is no later than its own present, so the receipt
  // is valid only by the server's clock.
  first.answer({ token: tokenOf(1), expiresAt: new Date(Date.parse(date) + DAY_MS).toISOString() })
  expect(await first.result).toMatchObject({ token: tokenOf(1) })

  // Somebody signs in and leaves again. The app was closed while a later tap was on its way.
  receipts.finish('test')
  // The faked clock stands still, so this tap has the very time of the closing. Only earlier taps
  // are refused.
  const later = tap('223456789', Date.now())
  expect(receipts.latest('test')).toEqual({ status: 'pending' })
  // One second past the limit for an answer, so the reopened app finds the stored click failed
  // instead of waiting for it.
  vi.advanceTimersByTime(16_000)
  start()
  expect(receipts.latest('test')).toMatchObject({ status: 'unavailable' })
  later.answer(receiptOf(2))
})

it('keeps the receipt that an older version has stored', () => {
  // This shape lacks the fields of the present state and is turned into a single valid click with
  // the time 0.
  stored.set('lumo.referral.test', { receipt: receiptOf(5) })
  expect(receipts.peek('test').receipt).toMatchObject({ token: tokenOf(5) })
})

const now = Date.now()
const link = buildInviteReceiptLink('test', { ...receiptOf(6), clickedAt: now - 5 })

// The added `.x` breaks the pattern. `TEST` passes it, since it ignores case, but isn't in the
// list of environments. Nine days exceed the eight allowed, while a tap six minutes ahead is only
// cut to now.
it.each([
  ['as it was made', link, true],
  ['with a word too many', `${link}.x`, false],
  ['of an unknown environment', link.replace('=test.', '=TEST.'), false],
  [
    'that lives too long',
    buildInviteReceiptLink('test', { ...receiptOf(6), expiresAt: new Date(now + 9 * DAY_MS).toISOString() }),
    false,
  ],
  [
    'from a clock that is ahead',
    buildInviteReceiptLink('test', { ...receiptOf(6), clickedAt: now + 6 * 60_000 }),
    true,
  ],
  [
    'that has run out',
    buildInviteReceiptLink('test', { ...receiptOf(6), expiresAt: new Date(now - 1).toISOString() }),
    false,
  ],
])('reads a link %s', (_name, text, isAccepted) => {
  noteServerTime(now, monotonicNowMs())
  expect(parseInviteReceipt(text) !== undefined).toBe(isAccepted)
})

it.each([-2, 9])('takes a link that opens the closed app on a phone whose clock is %d days ahead', (daysAhead) => {
  vi.useFakeTimers({ toFake: ['Date'], now: now + daysAhead * DAY_MS })
  // Seven days are left in truth, yet a phone that is nine days ahead would call this receipt two
  // days overdue.
  const fresh = { ...receiptOf(7), expiresAt: new Date(now + 7 * DAY_MS).toISOString() }
  const invitation = parseInviteReceipt(buildInviteReceiptLink('test', fresh))
  expect(invitation && receipts.accept('test', invitation.receipt, always)).toBe(true)
  noteServerTime(now, monotonicNowMs())
  expect(receipts.peek('test').receipt).toMatchObject(fresh)
  // The click stays marked as valid, but its receipt is checked again at each look and has now run
  // out.
  noteServerTime(now + 8 * DAY_MS, monotonicNowMs())
  expect(receipts.peek('test').receipt).toBeUndefined()
})

// In turn: the code is replaced; a link of another environment loses its code and gains none; a
// page without `inv` and an unknown origin leave the link alone.
it.each([
  [
    'https://share.tavlo.example/pages/h5/share-page?id=1&inv=999999999#top',
    'https://share.tavlo.example/pages/h5/share-page?id=1&inv=123456789#top',
  ],
  [
    'https://m.test.tavlo.example/pages/h5/share-page?%69nv=999999999&id=1',
    'https://m.test.tavlo.example/pages/h5/share-page?id=1',
  ],
  ['https://share.tavlo.example/pages/consume/home?inv=1', 'https://share.tavlo.example/pages/consume/home?inv=1'],
  ['https://elsewhere.example/pages/h5/share-page?inv=1', 'https://elsewhere.example/pages/h5/share-page?inv=1'],
])('puts the own invitation into %s', (url, expected) => {
  expect(withInviteParam(url, '123456789')).toBe(expected)
})
