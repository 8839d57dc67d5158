/*
 * Checks single rules of the participant flow with small fakes in place of the server. The first
 * tests drive the challenge machine directly, the next ones pass made-up replies through the
 * client, and the later ones cover invitation links, held invitations and idempotency keys. The
 * fixtures for challenge and proof are shared, and both belong to the premiere `rain`, so the
 * client's comparison with the request can succeed.
 */
import { expect, it } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { applyParticipantFailure, createOtpChallengeMachine } from './otp-challenge-machine'
import { createParticipantClient } from './participant-client'
import { createParticipantCapabilities, createParticipantIdCache } from './participant-ids'
import { createParticipationReceipts } from './participation-receipts'
import { createParticipationRunner } from './participation-runner'
import { buildSignedInviteUrl, parseSignedInviteQuery } from './signed-invite'

/**
 * `as const` keeps `scope` a literal; as a plain string it would not fit the type of a challenge.
 */
const challenge = {
  challengeId: 'c-1',
  premiereId: 'rain',
  scope: 'participate',
  expiresAt: '2026-12-24T12:00:00Z',
} as const
const proof = { ...challenge, participantId: 'p-1', participantProof: 'secret' }

/**
 * The steps are applied as code first and proof second, whatever their order in the call, because
 * a proof follows a challenge.
 */
function machineAt(...steps: ('code' | 'proof')[]) {
  const machine = createOtpChallengeMachine('rain')
  if (steps.includes('code')) machine.acceptChallenge(challenge)
  if (steps.includes('proof')) machine.acceptProof(proof)
  return machine
}

// Each row holds a name, the steps already taken, the failure, and the phase and message expected
// after it. The same sort of failure leads to different places: a lost answer goes back to
// `awaitingCode` before the proof, but stays `ready` after it, so that the code need not be typed
// again.
it.each([
  ['a code that comes too soon', [], { kind: 'x', status: 429 }, 'cooldown', 'x'],
  ['a broken SMS service', [], { kind: 'x', status: 503 }, 'error', 'otp_provider_unavailable'],
  ['a proof that is refused', ['code', 'proof'], { kind: 'proof_expired', status: 403 }, 'expired', 'proof_expired'],
  ['a wrong code', ['code'], { kind: 'invalid_code', status: 400 }, 'error', 'invalid_code'],
  ['a lost answer to the code', ['code'], { kind: 'timeout' }, 'awaitingCode', '网络异常，请稍后重试'],
  [
    'a lost answer after the proof',
    ['code', 'proof'],
    { kind: 'unknown', status: 502 },
    'ready',
    '网络异常，请稍后重试',
  ],
] as const)('knows the next step after %s', (_, steps, failure, phase, message) => {
  const machine = machineAt(...steps)
  // The rows give no message of their own, so the expected texts come from the kind or from the
  // machine.
  applyParticipantFailure(machine, { ok: false, message: '', ...failure })
  expect(machine.state()).toMatchObject({ phase, message })
})

it('gives a proof only for what it was made for', () => {
  const machine = machineAt('code', 'proof')
  // The order of the three calls matters: after the proof was asked for under `ticket`, it is no
  // longer given even for `participate`.
  expect([machine.takeProof('participate'), machine.takeProof('ticket'), machine.takeProof('participate')]).toEqual([
    proof,
    null,
    null,
  ])
})

// `private, No-Store` is split at the comma, trimmed and lowercased, so its second part matches.
// `max-age=3` has no such part, and a missing header is read as an empty list of directives.
it.each([
  ['private, No-Store', { ok: true }],
  ['max-age=3', { kind: 'no_store_required' }],
  [undefined, { kind: 'no_store_required' }],
])('takes a credential only when it may not be stored: %s', async (cacheControl, expected) => {
  const headers = new Headers(cacheControl ? { 'Cache-Control': cacheControl } : {})
  const client = createParticipantClient({
    request: async (_, options) => {
      // The client catches what is thrown in here, so a wrong `auth` shows up as an unexpected
      // result below.
      expect(options?.auth).toBe('anonymous')
      return { data: challenge, status: 200, requestId: '1', headers }
    },
  })
  // Premiere and scope fit the challenge above, so the header alone decides between the rows.
  const request = { premiereId: 'rain', signatureToken: 's', phoneE164: '+8613900020003' }
  expect(await client.requestParticipantOtp(request)).toMatchObject(expected)
})

it("tells the server's own reason, unless its answer could be stored", async () => {
  // Both calls get the same refusal and differ only in the headers, which shows that the header
  // rule also holds for errors.
  const refuse = (headers?: Headers) => {
    const error = { status: 429, serverCode: 'cooldown_active', responseHeaders: headers }
    const client = createParticipantClient({
      request: () => Promise.reject(new ApiClientError('rate_limited', '', error)),
    })
    return client.requestTicketProof({ premiereId: 'rain', phoneE164: '+8613900020003' })
  }
  expect(await refuse(new Headers({ 'Cache-Control': 'no-store' }))).toMatchObject({
    kind: 'cooldown_active',
    status: 429,
  })
  // The server's code is withheld here, but the status is still told.
  expect(await refuse()).toMatchObject({ kind: 'no_store_required', status: 429 })
})

it('makes links that only a whole invitation opens', () => {
  // The token has `+`, `/` and `=` on purpose: a bare `+` in a query is read back as a space, so
  // the link must encode it for the token to survive.
  const url = buildSignedInviteUrl('/pages/launch/support-h5', 'rain', 'a+b/c=')
  const query = Object.fromEntries(new URL(url ?? '').searchParams)
  expect(parseSignedInviteQuery(query)).toEqual({ premiereId: 'rain', signatureToken: 'a+b/c=' })
  // Each entry spoils one thing in a query that is otherwise good: an extra field, a signature of
  // 1025 characters, and a premiere id with a percent sign.
  for (const broken of [
    { ...query, more: '1' },
    { ...query, sig: 'a'.repeat(1025) },
    { ...query, premiereId: 'a%20' },
  ]) {
    expect(parseSignedInviteQuery(broken)).toBeNull()
  }
})

it('leaves the newer invitation alone when the page of an older one goes', () => {
  const capabilities = createParticipantCapabilities()
  const older = capabilities.accept({ premiereId: 'rain', signatureToken: 'old' })
  // Accepting replaces the older invitation at once. Both are for the same premiere, so only the
  // handle tells them apart.
  const newer = capabilities.accept({ premiereId: 'rain', signatureToken: 'new' })
  capabilities.clear(older.handle)
  expect([capabilities.signature(older.handle, 'rain'), capabilities.signature(newer.handle, 'rain')]).toEqual([
    null,
    'new',
  ])
})

it('never sends the wish of one friend under the key of another who used the phone before', async () => {
  const keys: string[] = []
  let friend = ''
  const flow = createParticipationRunner({
    machine: createOtpChallengeMachine('rain'),
    runner: createLatestRequestRunner(),
    ids: createParticipantIdCache(),
    receipts: createParticipationReceipts(),
    // Each step before the participation succeeds, so every round reaches `participate` with a
    // proof.
    requestParticipantOtp: async () => ({ ok: true, data: challenge }),
    // `friend` is read when the call happens, so each round proves the person whom the loop has
    // just set.
    verifyParticipantOtp: async () => ({ ok: true, data: { ...proof, participantId: friend } }),
    async participate({ idempotencyKey }) {
      keys.push(idempotencyKey)
      // A refusal for too many tries leaves the wish open. A success would clear the key, and the
      // third round could not show that it is reused.
      return { ok: false, kind: 'rate_limited', message: '', status: 429 }
    },
  })
  // The loop assigns the outer `friend` and declares no variable of its own; the fake above
  // depends on that.
  for (friend of ['first', 'second', 'first']) {
    await flow.request({ premiereId: 'rain', signatureToken: 's', phoneE164: '+86139', reminderChannel: 'push' })
    await flow.verify('123456')
  }
  // The first and third rounds both look up `participation:rain:first` and get one stored key,
  // while the second uses `participation:rain:second`. The phone number is the same in all three.
  expect(keys[2]).toBe(keys[0])
  expect(keys[1]).not.toBe(keys[0])
})
