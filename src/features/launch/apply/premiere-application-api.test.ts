/*
 * Checks how the launch calls turn server replies into results, without a network. `answer`
 * replaces the client's `request`, so each case picks what comes back or what is thrown. One table
 * covers decoding of ceremony speeches, another the results of the calls, and the last test covers
 * the paths that must not send anything. Most expectations name a part of the result, so other
 * fields may change freely.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeCeremonySubmission } from './ceremony-submission'
import { fetchSupportLink } from './my-premieres'
import {
  abortMediaUploadSession,
  fetchPremiereCeremonySubmission,
  fetchPremiereLockSnapshot,
  fetchPremiereSlots,
  issuePremiereSignature,
} from './premiere-application-api'

// The client is spied on in place, so a spy left over would answer for the next test too.
afterEach(() => void vi.restoreAllMocks())

/**
 * An `Error` is thrown and so rejects the request; anything else comes back as the `data` of a
 * reply with status 200.
 */
function answer(data: unknown) {
  return vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async () => {
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: '1', headers: new Headers() }
  })
}

const spoken = { mode: 'cloned', audioUrl: 'https://cdn.test/a.mp3?auth_key=1' }
const written = { mode: 'text', audioUrl: '' }
const ceremony = {
  schemaVersion: 1,
  dramaId: ' rain ',
  submittedAt: '2026-07-01T10:00:00Z',
  creatorWords: '',
  curtainThanks: ' 谢谢 ',
  opening: spoken,
  curtain: written,
}

// Each row changes the base submission, which has one cloned and one written speech and therefore
// reads as partial. Two cloned ones give cloned, two written ones text, and a pending one makes it
// generating. The rows with null show what spoils the whole submission: an ftp address, a standard
// voice without audio, audio that isn't text, or a date that can't be read.
it.each([
  [{}, { dramaId: 'rain', curtainThanks: ' 谢谢 ', status: 'partial' }],
  [{ curtain: { mode: 'pending' } }, { status: 'generating' }],
  [{ curtain: spoken }, { status: 'cloned' }],
  [{ opening: written }, { status: 'text', opening: { mode: 'text', audioUrl: null, fallbackReason: 'text' } }],
  [{ opening: { ...spoken, audioUrl: 'http://cdn_1.test/作者的话.mp3' } }, { opening: { mode: 'cloned' } }],
  [{ opening: { ...spoken, audioUrl: 'ftp://cdn.test/a.mp3' } }, null],
  [{ opening: { mode: 'standard', audioUrl: null } }, null],
  [{ curtain: { mode: 'text', audioUrl: 7 } }, null],
  [{ submittedAt: 'soon' }, null],
])('reads speeches with %j', (changes, expected) => {
  const submission = { ...ceremony, ...changes }
  // The arrays let null and objects go through the same matcher.
  expect([decodeCeremonySubmission(submission)]).toMatchObject([expected])
  // The same submission wrapped in `data` has to read alike.
  expect([decodeCeremonySubmission({ data: submission })]).toMatchObject([expected])
})

const lost = new ApiClientError('network_error', 'lost')
/**
 * Spaces and a slash in the id make the calls trim it and encode it.
 */
const premiere = { premiereId: ' p/1 ' }
// Each call is wrapped in a function, so that it starts after `answer` has put its reply in place.
// The signature row fails for its purpose alone, since 'watch' isn't the literal 'participate'.
// The two upload rows differ in whose end is told: a reply without an id counts for 'u', one that
// names 'v' doesn't.
it.each([
  ['a lost list of slots', lost, () => fetchPremiereSlots(), { kind: 'network_error', message: 'lost' }],
  ['no slots', {}, () => fetchPremiereSlots(), { ok: true, data: [] }],
  ['half a premiere', {}, () => fetchPremiereLockSnapshot(premiere), { message: 'premiere_snapshot_decode_failed' }],
  [
    'a signature for something else',
    { token: 't', premiereId: 'p/1', purpose: 'watch', expiresAt: 'x' },
    () => issuePremiereSignature({ ...premiere, purpose: 'participate' }),
    { kind: 'decode', message: 'signature_issue_decode_failed' },
  ],
  [
    'a refusal',
    new ApiClientError('not_found', 'gone', { status: 404 }),
    () => fetchPremiereCeremonySubmission(premiere),
    { kind: 'not_found', status: 404 },
  ],
  ['an upload that ended', { aborted: false, state: 'aborted' }, () => abortMediaUploadSession('u'), { ok: true }],
  [
    "another upload's end",
    { uploadSessionId: 'v', aborted: true },
    () => abortMediaUploadSession('u'),
    { message: 'upload_abort_not_terminal' },
  ],
  ['a link without numbers', { threshold: '60' }, () => fetchSupportLink(premiere), { kind: 'decode' }],
])('tells %s', async (_, reply, call, expected) => {
  answer(reply)
  expect(await call()).toMatchObject(expected)
})

it('asks nothing about a premiere without an id, nor for a preview', async () => {
  const request = answer({})
  expect(await fetchSupportLink({ premiereId: ' ' })).toMatchObject({ kind: 'invalid' })
  expect(await fetchPremiereSlots({ visualSeed: true })).toMatchObject({ data: [{}, {}] })
  expect(await fetchPremiereLockSnapshot({ premiereId: 'p9', visualSeed: true })).toMatchObject({
    data: { premiereId: 'p9' },
  })
  // One spy watches all three calls, so a single request from any of them fails the test.
  expect(request).not.toHaveBeenCalled()
})
