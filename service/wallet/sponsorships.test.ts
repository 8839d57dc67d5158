// @vitest-environment node
import { expect, it } from 'vitest'
import { openBackEnd } from '../../tests/support/back-end'

type Answer = Record<string, unknown>

/**
 * Each call starts a back end of its own unless one is passed in, which is how two people come to
 * share the same orders.
 */
async function openViewer(name = 'xiaoman', service = openBackEnd()) {
  const { accessToken } = await service.signInAs(name)
  const headers = { Authorization: `Bearer ${accessToken}` }
  // A body makes it a POST, so an empty object is passed where a POST has nothing to say. A
  // refusal comes back as its bare code, hence the string.
  const send = (path: string, body?: object) =>
    service.ask(body ? 'POST' : 'GET', `/api/v1/${path}`, body, headers) as Promise<Answer | string>
  // The key stays the same unless a test overrides it, so sponsoring twice with the defaults
  // repeats one request.
  const wish = { amountMinor: 600, channel: 'wechat', expectedFundsScope: 'real', idempotencyKey: 'one' }
  return {
    service,
    send,
    want: (video: string, idempotencyKey: string) => send(`promo-support/${video}/want`, { idempotencyKey }),
    sponsoring: (video: string) => send(`promo-support/${video}/sponsorship`),
    sponsor: (video: string, more: object = {}) => send(`promo-support/${video}/sponsorship`, { ...wish, ...more }),
  }
}

it('counts each wish for a film once, up to the limit', async () => {
  const { want } = await openViewer()
  const before = (await want('promo-lamps', 'k1')) as Answer
  // The same key again must change nothing, not even the answer.
  expect(await want('promo-lamps', 'k1')).toEqual(before)
  for (const key of ['k2', 'k3', 'k4', 'k5']) await want('promo-lamps', key)
  // Keys k1 to k5 have been used by now, so the sixth finds the count at 5 and adds nothing.
  expect(await want('promo-lamps', 'k6')).toMatchObject({ viewerCount: 5, contributed: false })
  expect(await want('promo-salt', 'k1')).toMatchObject({ viewerCount: 5, contributed: false })
  expect(await want('promo-village', 'k1')).toMatchObject({ viewerCount: 0, canContribute: false })
  expect(await want('story-bookshop', 'k1')).toBe('promo_support_unavailable')
})

it.each([
  ['promo-whale', 'full'],
  ['promo-village', 'expired'],
  ['promo-moon', 'production_paid'],
])('takes no money for %s: %s', async (video, reason) => {
  const { sponsoring, sponsor } = await openViewer()
  expect(await sponsoring(video)).toMatchObject({ canSponsor: false, reason })
  // The reason shown beforehand is also the ending of the refusal code, so the two cannot drift
  // apart.
  expect(await sponsor(video)).toBe(`sponsorship_${reason}`)
})

it('has one open order for a sponsor, and takes their money once', async () => {
  const { service, send, sponsor, sponsoring } = await openViewer()
  const [first, again] = [await sponsor('promo-lamps'), await sponsor('promo-lamps')] as Answer[]
  expect(first).toMatchObject({ state: 'pending', clientAction: { type: 'wechat_app' } })
  expect(again?.orderId).toBe(first?.orderId)
  // A new key is a new order, and that has to wait while the first is open, for this film and for
  // any other.
  expect(await sponsor('promo-lamps', { idempotencyKey: 'two' })).toBe('sponsorship_pending')
  expect(await sponsor('promo-sword', { idempotencyKey: 'three' })).toBe('sponsorship_pending')
  const path = `promo-sponsorships/${String(first?.orderId)}`
  expect(await send(`${path}/reconcile?resume=true`, {})).toHaveProperty('clientAction')

  const { clientAction } = first as { clientAction: { orderInfo: { prepayid: string } } }
  // The prepayid given to the wallet is the payment's id, so the test can pay as the provider
  // would.
  await service.ask('POST', '/dev/payments', { paymentId: clientAction.orderInfo.prepayid, isPaid: true })
  // Reading the order does not ask the provider, so it is still pending although the money is
  // there; reconcile asks and finds it paid.
  expect(await send(path)).toMatchObject({ state: 'pending' })
  expect(await send(`${path}/reconcile`, {})).toMatchObject({ state: 'paid', amountMinor: 600 })
  const status = { hasSponsored: true, reason: 'already_sponsored', myOrderId: first?.orderId }
  expect(await sponsoring('promo-lamps')).toMatchObject(status)
  expect(await send('promo-sponsorships')).toMatchObject({ items: [{ orderId: first?.orderId }], nextCursor: null })
  // Somebody else's order looks just like one that does not exist.
  expect(await (await openViewer('chenmo', service)).send(path)).toBe('sponsorship_not_found')
})

it('forgets an order that nobody has paid', async () => {
  const { service, sponsor, sponsoring } = await openViewer()
  await sponsor('promo-lamps')
  // Exactly the time an order stays payable; the limit itself already counts as too late.
  await service.ask('POST', '/dev/finance', { skipSeconds: 15 * 60 })
  expect(await sponsoring('promo-lamps')).toMatchObject({ canSponsor: true, myOrderId: null })
})
