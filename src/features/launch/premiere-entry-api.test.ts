/*
 * Runs the entry client against a stubbed request that gives one fixed answer or throws one fixed
 * error. The replies share their ids with the request, so each case changes just the part whose
 * refusal it wants to see. Along with decoding, the cases cover what is sent, what is refused
 * before sending, and how errors are sorted into kinds.
 */
import { describe, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { ApiRequestOptions } from '@/api/request-types'
import { createPremiereEntryClient, isRetryableNetworkFailure } from './premiere-entry-api'

const locator = { premiereId: 'rain-1', ticketId: 'ticket-1' }
const command = { ...locator, idempotencyKey: 'key-1' }
/**
 * Half a second and an offset, both on purpose: the ticket case expects the fraction filled up to
 * `.500` and the offset kept.
 */
const times = { startsAt: '2026-06-21T20:00:00.5+08:00' }

const ticket = {
  ...locator,
  displayTicketNo: 'A-001',
  ownerName: '小满',
  dramaTitle: '伞下',
  source: 'assist',
  zone: '亲友席',
  seatCode: '3排4座',
  state: 'issued',
  issuedAt: '2026-06-01T08:00:00Z',
  checkedInAt: null,
  seatedAt: null,
  revision: 1,
  slotLabel: '周日晚',
  ...times,
  opensAt: '2026-06-21T19:30:00Z',
  closesAt: '2026-06-21T22:00:00Z',
}
const entry = {
  ...locator,
  displayTicketNo: 'A-001',
  title: '伞下',
  ...times,
  premiereState: 'scheduled',
  ticketState: 'issued',
  checkInOpensAt: '2026-06-21T19:30:00Z',
  checkInClosesAt: '2026-06-21T22:00:00Z',
  entryAction: 'check_in',
  entryLabel: '检票入场',
  resumeTarget: 'lobby',
  correlationId: 'request-9',
}
const detail = {
  premiereId: 'rain-1',
  dramaId: 'rain',
  title: '伞下',
  coverUrl: null,
  coverMediaId: null,
  summary: null,
  ...times,
  state: 'ended',
  publicStatusText: '已结束',
  viewerEntryAction: 'replay',
  viewerEntryLabel: '看回放',
  replayReleaseId: 'rain',
}
const changed = {
  ...locator,
  displayTicketNo: 'A-001',
  seatCode: '3排4座',
  state: 'checked_in',
  revision: 2,
  checkedInAt: '2026-06-21T19:40:00Z',
  seatedAt: null,
}
const receipt = { correlationId: 'r', operation: 'check_in', committedRevision: 2, committedAt: changed.checkedInAt }

/**
 * An `Error` is thrown from within the request, as a real failure would be. The request id has to
 * be a usable one, because a ticket without it is not accepted.
 */
function answering(data: unknown, headers: Record<string, string> = {}) {
  const request = vi.fn(async (_path: string, _options?: ApiRequestOptions) => {
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: 'request-1', headers: new Headers(headers) }
  })
  return { request, client: createPremiereEntryClient({ request }) }
}

it('reads a ticket with the name of whoever invited its holder, and without one that is broken', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const read = (name: string) =>
    answering(ticket, { 'X-Premiere-Inviter-Name': name }).client.fetchPremiereTicket(locator)
  const startsAt = '2026-06-21T20:00:00.500+08:00'
  // The header carries the name as percent-encoded UTF-8, three bytes for each of the two
  // characters.
  expect(await read('%E5%A5%BD%E5%8F%8B')).toMatchObject({ ok: true, data: { inviterName: '好友', startsAt } })
  // `%E5` is the first byte of three, so decoding throws. The ticket still arrives, and the key is
  // missing altogether instead of holding an empty name.
  const broken = await read('%E5')
  expect(broken.ok && 'inviterName' in broken.data).toBe(false)
  expect(broken.ok).toBe(true)
})

// The first reply is well formed and fails only when its ticket is compared with the one asked
// for; the second already fails its schema. The caller sees the same kind for both.
it.each([
  ['an answer for another ticket', { ...entry, ticketId: 'ticket-2' }],
  ['a time without seconds', { ...entry, checkInClosesAt: '2026-06-21T22:00Z' }],
])('takes no entry from %s', async (_, reply) => {
  expect(await answering(reply).client.preparePremiereEntry(command)).toMatchObject({ kind: 'decode' })
})

it('sends the ticket with its key, and takes only the answer to what it asked', async () => {
  const { client, request } = answering({ commandReceipt: receipt, ticket: changed })
  expect(await client.requestPremiereCheckIn(command)).toMatchObject({ ok: true, data: { ticket: { revision: 2 } } })
  // The premiere goes into the path and the ticket into the body. The body is compared as text, so
  // the order of its fields counts here.
  expect(request.mock.calls[0]).toMatchObject([
    '/api/v1/premieres/rain-1/ticket/check-in',
    { method: 'POST', body: '{"ticketId":"ticket-1","idempotencyKey":"key-1"}' },
  ])
  // The same reply, with the same ticket, is now refused: its receipt says `check_in` and the
  // question was `seat`.
  expect(await client.requestPremiereSeat(command)).toMatchObject({ kind: 'decode' })
})

it('knows no replay without its film', async () => {
  const read = (changes: object) => answering({ ...detail, ...changes }).client.fetchPremierePublicDetail(locator)
  expect(await read({})).toMatchObject({ ok: true })
  expect(await read({ replayReleaseId: null })).toMatchObject({ kind: 'decode' })
  // The missing release matters only when the action is a replay, so the same null passes with
  // `reserve`.
  expect(await read({ replayReleaseId: null, viewerEntryAction: 'reserve' })).toMatchObject({ ok: true })
})

it('asks nothing for ids that mean something else in an address', async () => {
  const { client, request } = answering(ticket)
  // A percent sign could be decoded into another id, a space might be trimmed, and 161 characters
  // are too many. Each is refused before a request goes out.
  for (const ticketId of ['a%41', ' a', 'a'.repeat(161)]) {
    expect(await client.fetchPremiereTicket({ ...locator, ticketId })).toMatchObject({ kind: 'invalid' })
  }
  expect(request).not.toHaveBeenCalled()
})

describe('a failed request', () => {
  // Each row holds a name, the error thrown, the part of the result that must match, and whether
  // asking again makes sense. The two 409 rows differ by the server code alone: with
  // `ticket_not_found` it is a matter of access, without it a network failure that isn't worth
  // repeating. The 503 shows that an answered request can be of the network kind too.
  const failures: [string, ApiClientError, object, boolean][] = [
    [
      'no ticket',
      new ApiClientError('conflict', '', { status: 409, serverCode: 'ticket_not_found' }),
      { kind: 'access' },
      false,
    ],
    ['not allowed', new ApiClientError('forbidden', '', { status: 403 }), { message: '暂无本场有效观礼票' }, false],
    ['given up', new ApiClientError('aborted', ''), { kind: 'aborted' }, false],
    ['no answer', new ApiClientError('timeout', ''), { kind: 'network' }, true],
    ['a busy server', new ApiClientError('unknown_error', '', { status: 503 }), { kind: 'network', status: 503 }, true],
    ['refused for good', new ApiClientError('conflict', '', { status: 409 }), { kind: 'network', status: 409 }, false],
  ]
  it.each(failures)('tells %s', async (_, error, failure, isRetryable) => {
    const result = await answering(error).client.fetchPremiereTicket(locator)
    expect(result).toMatchObject({ ok: false, ...failure })
    // The check of `ok` also narrows the type, since only a failed result has a kind to pass on.
    expect(!result.ok && isRetryableNetworkFailure(result)).toBe(isRetryable)
  })
})
