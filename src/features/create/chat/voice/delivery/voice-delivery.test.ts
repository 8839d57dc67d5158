/*
 * Covers how answers about voice messages are decoded, compared with an outbox entry and turned
 * into a verdict, and how messages are sent. The tables share one well-formed `message`, its
 * decoded form `status` and a matching `entry`, and a row names just the fields it changes. The
 * last two tests exercise clients: one on a mocked `request`, the other through the phone that the
 * test support opens. In that last test the order of steps matters, because the token, the
 * server's faults and the signed-in person change between requests.
 */
import { expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerSession } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-client'
import { openVoicePhone } from '../../../../../../tests/support/voice-phone'
import { createGuardedVoiceClient } from './guarded-voice-client'
import {
  compareDeliveryRevision,
  deliveryProgressOf,
  isUncertainVoiceError,
  probeVoiceMessageState,
  reconcileDeliveryRef,
  voiceRevisionPatch,
} from './voice-delivery-state'
import { createVoiceMessageApi } from './voice-message-api'
import { decodeVoiceDeliveryResult, decodeVoiceMessage, type VoiceMessageStatus } from './voice-message-records'

/**
 * The refusal table below swaps the first of these values for 1.5 and expects the whole message to
 * be refused.
 */
const waveform = { version: 1, values: Array(40).fill(0.5) }
/**
 * The spaces in the id and the fraction in the duration matter: decoding has to give `v1` and
 * 1200. No revision, attempt id or archive state is set, so rows that need one add it.
 */
const message = {
  voiceMessageId: ' v1 ',
  chatId: 'c1',
  clientRequestId: 'r1',
  mediaId: 'm1',
  durationMs: 1200.4,
  waveform,
  state: 'delivered',
  userMessageEventId: 'e1',
}
/**
 * Decoded while the file loads, so a sample that no longer fits the schema stops the whole file at
 * once instead of failing single rows for unrelated reasons.
 */
const status: VoiceMessageStatus = decodeVoiceMessage(message) ?? expect.fail('The sample is broken')
/**
 * Carries the ids in trimmed form, so it matches `status` rather than the raw `message`.
 */
const entry = { chatId: 'c1', voiceMessageId: 'v1', clientRequestId: 'r1' }

// A null mediaId passes here because the archive is pending, and a null waveform because its state
// is `absent`. Unreadable values in lenient fields become undefined and don't refuse the message.
it.each<[object, object]>([
  [{}, { voiceMessageId: 'v1', durationMs: 1200, transcript: '', deliveryAttempted: false, failureCode: null }],
  [{ mediaId: null, archiveState: 'pending' }, { mediaId: null }],
  [{ waveform: null, waveformState: 'absent' }, { waveform: null }],
  [
    { archiveState: 'odd', retryAllowed: 'yes' },
    { archiveState: undefined, retryAllowed: undefined },
  ],
])('reads a voice message with %j as %j', (changes, expected) => {
  expect(decodeVoiceMessage({ ...message, ...changes })).toMatchObject(expected)
})

// A null waveform is refused both without a state and with `ready`, since a missing state counts
// as ready. The row with 1.5 shows that `absent` excuses a missing waveform but not a malformed
// one.
it.each([
  { mediaId: null },
  { waveform: null },
  { waveform: null, waveformState: 'ready' },
  { waveform: { ...waveform, values: [1.5, ...waveform.values.slice(1)] }, waveformState: 'absent' },
  { durationMs: 0 },
  { deliveryRevision: -1 },
  { creationDeliveryRef: { deliveryId: 'd1', more: 1 } },
  { state: 'lost' },
])('refuses a voice message with %j', (changes) => {
  expect(decodeVoiceMessage({ ...message, ...changes })).toBeNull()
})

// One bad reply item, here with seq 0, refuses the entire receipt. The chat names no event id, so
// the expected `e1` has to come from the voice message.
it('refuses a receipt with half a reply', () => {
  const reply = { role: 'assistant', seq: 2, text: '后来呢？', createdAt: '2026-01-01' }
  const read = (chat: object) => decodeVoiceDeliveryResult({ voiceMessage: message, chat })
  expect(read({ replyItems: [reply] })?.chat).toMatchObject({
    replyItems: [reply],
    userMessageEventId: 'e1',
    reply: '',
  })
  expect(read({ replyItems: [{ ...reply, seq: 0 }] })).toBeNull()
  expect(read({ creationAnswerState: { status: 'maybe' } })).toBeNull()
})

// The columns are what the entry knows, what the status tells, the verdict and the patch for the
// entry. Known 3 against told 2 is stale, and so is 3 against no revision at all. Told 5 is newer
// and brings its attempt id along. In the last row the revisions agree but the status names an
// attempt the entry doesn't know, so nothing may be patched. `toEqual` treats an undefined key
// like a missing one, so `inputTicket: undefined` proves just that no ticket is set.
it.each<[object, Partial<VoiceMessageStatus>, string, object]>([
  [{}, { clientRequestId: 'r9' }, 'unknown', {}],
  [{ deliveryRevision: 3 }, { deliveryRevision: 2 }, 'stale', {}],
  [{ deliveryRevision: 3 }, {}, 'stale', {}],
  [{ retryAttemptId: 'a2' }, { deliveryRequestId: 'a2' }, 'current', {}],
  [{ deliveryRevision: 3 }, { deliveryRevision: 3 }, 'current', { deliveryRevision: 3 }],
  [
    { deliveryRevision: 3 },
    { deliveryRevision: 5, deliveryRequestId: 'a3' },
    'newer',
    { deliveryRevision: 5, retryAttemptId: 'a3', inputTicket: undefined },
  ],
  [{ deliveryRevision: 3 }, { deliveryRevision: 3, deliveryRequestId: 'a3' }, 'unknown', {}],
])('compares an entry with %j and a status with %j as %s', (known, told, comparison, patch) => {
  expect(compareDeliveryRevision({ ...entry, ...known }, { ...status, ...told })).toBe(comparison)
  expect(voiceRevisionPatch({ ...entry, ...known }, { ...status, ...told })).toEqual(patch)
})

// A retry needs all of it: a failed state, a pending outcome, `retryAllowed` and the caller's
// consent. Without consent the same answer is `pending`. A 404 means `missing` only with the code
// for a missing voice message; a plain `not_found` proves nothing about the message and stays
// `pending`, like a timeout or an answer about another attempt.
it.each<[Partial<VoiceMessageStatus> | Error, boolean, string]>([
  [{}, true, 'delivered'],
  [{ userMessageEventId: null }, true, 'pending'],
  [{ state: 'failed', deliveryOutcome: 'failed' }, true, 'failed'],
  [{ state: 'failed', retryAllowed: true }, true, 'failed'],
  [{ state: 'failed', deliveryOutcome: 'pending', retryAllowed: true }, true, 'retry'],
  [{ state: 'failed', deliveryOutcome: 'pending', retryAllowed: true }, false, 'pending'],
  [{ deliveryRequestId: 'a9' }, true, 'pending'],
  [new ApiClientError('not_found', '', { status: 404, serverCode: 'creation_voice_not_found' }), true, 'missing'],
  [new ApiClientError('not_found', '', { status: 404, serverCode: 'not_found' }), true, 'pending'],
  [new ApiClientError('timeout', ''), true, 'pending'],
])('takes %j (may retry: %s) for %s', async (answer, allowsRetry, kind) => {
  const fetchVoiceMessageState = async () => {
    // An Error in the row plays a rejected call; anything else is laid over the sample status.
    if (answer instanceof Error) throw answer
    return { ...status, ...answer }
  }
  expect(await probeVoiceMessageState({ fetchVoiceMessageState }, entry, allowsRetry)).toMatchObject({ kind })
})

// All rows have the state `received`, so the other fields must decide. A permitted retry alone is
// enough for `unknown`.
it.each<[Partial<VoiceMessageStatus>, string]>([
  [{}, 'processing'],
  [{ deliveryAttempted: true }, 'agent-processing'],
  [{ deliveryOutcome: 'unknown' }, 'unknown'],
  [{ retryAllowed: true }, 'unknown'],
])('takes a message that was received with %j for %s', (told, progress) => {
  expect(deliveryProgressOf({ ...status, state: 'received', ...told })).toBe(progress)
})

it('keeps the question that a voice has answered', () => {
  const chat = { reply: '', messageSeq: null, userMessageEventId: 'e1' }
  const receiptFor = (deliveryId?: string) => ({
    chat,
    replayed: false,
    voiceMessage: { ...status, creationDeliveryRef: deliveryId ? { deliveryId } : undefined },
  })
  // A receipt that names no delivery gets the known one filled in and is otherwise unchanged.
  expect(reconcileDeliveryRef(receiptFor(), { deliveryId: 'd1' })).toEqual(receiptFor('d1'))
  // When the receipt names d2 but the entry was answering d1, d1 stays and the state of its answer
  // becomes unknown, because the receipt says nothing about d1.
  const { voiceMessage, chat: told } = reconcileDeliveryRef(receiptFor('d2'), { deliveryId: 'd1' })
  expect(voiceMessage.creationDeliveryRef).toEqual({ deliveryId: 'd1' })
  expect(told.creationAnswerState).toMatchObject({ status: 'unknown', deliveryId: 'd1' })
})

// True means that the message may have arrived after all. The 503 stays open although its code
// speaks of a rejection, while the 400 is final. Errors without a status, even a bare object,
// count as open.
it.each([
  [new ApiClientError('unknown_error', '', { status: 503, serverCode: 'creation_voice_rejected' }), true],
  [new ApiClientError('validation_error', '', { status: 400, serverCode: 'creation_voice_delivery_rejected' }), false],
  [new Error('voice_send_interrupted'), true],
  [{}, true],
])('says whether %o leaves the outcome open: %s', (error, isUncertain) => {
  expect(isUncertainVoiceError(error)).toBe(isUncertain)
})

// The columns are the HTTP status, the server's code, whether the sender is still current, the
// outcome and the number of requests. Two requests mean that the older path was tried; the other
// rows must stop after one.
it.each<[number, string | undefined, boolean, string, number]>([
  [404, 'not_found', true, 'ok', 2],
  [404, undefined, true, 'ok', 2],
  [404, undefined, false, 'voice_send_interrupted', 1],
  [404, 'creation_chat_not_found', true, 'refused', 1],
  [500, undefined, true, 'refused', 1],
])(
  'sends again on the older road after %s %s (current: %s): %s',
  async (code, serverCode, isCurrent, outcome, calls) => {
    // Only the newer path ends in `commands`, so the first request fails and a second one to
    // `voice-messages` gets a delivered message.
    const request = vi.fn(async (path: string, _options?: ApiRequestOptions) => {
      if (path.endsWith('commands')) throw new ApiClientError('not_found', 'refused', { status: code, serverCode })
      return { data: { voiceMessage: message, chat: {} }, status: 200, requestId: '', headers: new Headers() }
    })
    const api = createVoiceMessageApi({ client: { request }, isCurrent: () => isCurrent })
    const sending = api.sendVoiceMessage({ ...entry, mediaId: 'm1' })
    // Folds success and rejection into one string, so a single expectation serves all rows.
    expect(await sending.then(() => 'ok').catch((error: Error) => error.message)).toBe(outcome)
    expect(request).toHaveBeenCalledTimes(calls)
  },
)

it('sends a message with the token that the phone has by then, and never for somebody else', async () => {
  const { call, signIn, sent } = await openVoicePhone()
  const client = createGuardedVoiceClient(() => true)
  await call('POST', '/dev/access-tokens', { lifetimeSeconds: 900 })
  // Reports an expiry long past for one read only; the request must still end in a 200.
  vi.spyOn(getConsumerSession(), 'getAccessExpiresAt').mockReturnValueOnce('2020-01-01')
  expect(await client.request('/api/v1/creation/voice-messages/quote', { method: 'POST' })).toMatchObject({
    status: 200,
  })
  // Not every server tells when it ends.
  vi.spyOn(getConsumerSession(), 'getAccessExpiresAt').mockReturnValue(undefined)
  // With no expiry to go by, the 401 is the only sign that the token is refused. The fault happens
  // once, so a repeated request can succeed within the same call.
  await call('POST', '/dev/faults', { path: '/api/v1/creation/chats', does: 'refuse', status: 401, times: 1 })
  expect(await client.request('/api/v1/creation/chats')).toMatchObject({ status: 200 })
  await signIn('chenmo')
  // Counted after signing in, so that requests made by the sign-in itself aren't mistaken for one
  // from the old client.
  const before = sent.length
  await expect(client.request('/api/v1/creation/chats')).rejects.toThrow('voice_send_interrupted')
  expect(sent.length).toBe(before)
})
