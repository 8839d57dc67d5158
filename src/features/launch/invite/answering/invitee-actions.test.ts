/*
 * Checks how answers to an invitation are sent, decoded and put into words. Some tests run against
 * an opened premiere hall whose evening they change directly. Others replace the client's request,
 * either to hand back a chosen answer or to show that nothing was sent. The last one calls the
 * decoder of ticket receipts by itself.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { signatureOf } from '../../../../../service/premieres/participants'
import { openHall } from '../../../../../tests/support/premiere-hall'
import { fetchPremiereReservationContext, verifyPremiereSignature } from './invitation-checks'
import { requestSupportAssist, requestWatchReservation } from './invitee-actions'
import { decodeTicketCommandWireReceipt } from './wire-receipts'

// The tests spy on the client's request, and a refusal left in place would reach the next test.
afterEach(() => void vi.restoreAllMocks())

/**
 * Rejects with the error class that carries a serverCode, because the outcome of a refusal is
 * chosen by that code.
 */
const refuseWith = (serverCode: string) =>
  vi
    .spyOn(getConsumerApiClient(), 'request')
    .mockRejectedValue(new ApiClientError('conflict', 'refused', { status: 409, serverCode }))

it('counts the support of somebody who is signed in once, and says so the second time', async () => {
  const { evening, userId } = await openHall({ inSeconds: 7200 })
  // With a threshold of 2, one supporter does not complete the gathering, so both answers below
  // still tell the state 'booking'.
  Object.assign(evening, { firstTicketState: 'none', gathering: { threshold: 2, deadlineAtMs: Date.now() + 60_000 } })
  evening.tickets.clear()
  const { premiereId } = evening
  const support = { premiereId, userId, signatureToken: signatureOf(evening) }
  const known = { premiereId, assistCount: 1, state: 'booking', evidenceSource: 'server', correlationId: 'request-1' }
  expect(await requestSupportAssist(support)).toMatchObject({ kind: 'success', ...known })
  // The count stays at 1. A repeated support comes back as a receipt marked deduplicated, not as
  // an error.
  expect(await requestSupportAssist(support)).toMatchObject({ kind: 'duplicate', ...known, deduplicated: true })
  // A token that cannot be read gets the same words as one that is used up.
  expect(await requestSupportAssist({ ...support, signatureToken: 'torn' })).toMatchObject({
    message: '该签名链接已被使用或无效',
  })
})

it('reserves a seat for whoever the server names, and for nobody else', async () => {
  const { evening, userId } = await openHall({ inSeconds: 7200 })
  const { premiereId } = evening
  // An empty viewerId leaves open who is reserving. The record then has to carry the person whom
  // the server names.
  const reservation = { premiereId, viewerId: '', tier: 'family', signatureToken: signatureOf(evening) }
  expect(await requestWatchReservation(reservation)).toMatchObject({
    kind: 'confirmed',
    record: { viewerId: userId, tier: 'family', watchReserveCount: 1 },
  })
  // The receipt names somebody other than 'another', so it is not accepted as proof, even though
  // the server did answer.
  expect(await requestWatchReservation({ ...reservation, viewerId: 'another' })).toMatchObject({
    message: '预约结果缺少服务端确认字段，可回查',
  })
})

/**
 * An id alone is enough to pass the check of parameters, so these samples carry no token.
 */
const support = { premiereId: 'rain', userId: 'me' }
const reservation = { premiereId: 'rain', viewerId: 'me', tier: 'guest' }

// With a preview flag, simulate shapes the outcome but cannot make it a success. Without one,
// simulate is itself refused. The blank viewer fails before either question is asked.
it.each([
  ['助力链接已过期', () => requestSupportAssist({ ...support, sandbox: true, simulate: 'expired' })],
  ['visualSeed/offline/sandbox 不得伪造成功助力', () => requestSupportAssist({ ...support, offline: true })],
  ['正式 API 模式不接受模拟助力结果', () => requestSupportAssist({ ...support, simulate: 'duplicate' })],
  [
    'visualSeed/offline/sandbox 不得伪造预约成功',
    () => requestWatchReservation({ ...reservation, visualSeed: true, simulate: 'success' }),
  ],
  ['预约参数不完整', () => requestWatchReservation({ ...reservation, viewerId: ' ' })],
])('sends nothing, and says "%s"', async (message, act) => {
  const request = vi.spyOn(getConsumerApiClient(), 'request')
  expect(await act()).toMatchObject({ message })
  expect(request).not.toHaveBeenCalled()
})

// The last code is not in the table of known refusals, so the error's own message, 'refused', is
// shown.
it.each([
  ['already_reserved', 'duplicate', '你已预约过，不可重复计数'],
  ['capability_revoked', 'invalid_link', '签名邀请链接不可用于本次预约'],
  ['something_else', 'failed', 'refused'],
])('tells why a seat was refused: %s', async (serverCode, kind, message) => {
  refuseWith(serverCode)
  expect(await requestWatchReservation(reservation)).toEqual({ kind, message })
})

it('knows whether an invitation still counts, and for which premiere', async () => {
  const { evening } = await openHall({ inSeconds: 7200 })
  const { premiereId } = evening
  const verify = (token: string) => verifyPremiereSignature({ premiereId, token, purpose: 'participate' })
  expect(await verify(signatureOf(evening))).toMatchObject({ data: { valid: true, premiereId } })
  // A torn token is an answer and not a failed call: there is data, and it says that the token is
  // not valid.
  expect(await verify('torn')).toMatchObject({ data: { valid: false, reasonCode: 'capability_invalid' } })
  // The replaced answer is about 'snow' while 'rain' is asked for, so it must not be handed on.
  vi.spyOn(getConsumerApiClient(), 'request').mockResolvedValue({
    data: { premiereId: 'snow' },
    status: 200,
    requestId: 'request-1',
    headers: new Headers(),
  })
  expect(await fetchPremiereReservationContext('rain')).toMatchObject({ message: '首映礼服务端回读不一致' })
})

it('takes a ticket’s step only as the one that was asked for', () => {
  const ticket = { ticketId: 't', premiereId: 'rain', participantId: 'me', seatCode: 'A1', revision: 2 }
  // Only the time of checking in is given, and the state agrees with it. The same data must
  // therefore fail as proof of being seated.
  const data = { ...ticket, state: 'checked_in', checkedInAt: '2026-12-24T12:00:00Z' }
  const decode = (kind: 'checked_in' | 'seated') =>
    decodeTicketCommandWireReceipt(data, ' request-1 ', { kind, premiereId: 'rain', ownerId: 'me' })
  expect(decode('checked_in')).toMatchObject({
    ownerId: 'me',
    occurredAt: data.checkedInAt,
    correlationId: 'request-1',
  })
  expect(decode('seated')).toBeNull()
})
