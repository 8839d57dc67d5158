/*
 * Plays whole applications, first tries and later recoveries, against a mocked API client and a
 * draft store over localStorage. Each case poses the server's answers and a saved draft, presses
 * or recovers, and then compares the result, the applications sent and the phase left in the
 * draft. That phase is as important as the result: 'editing' lets the author press again, while
 * 'unknown' and 'applying' make the next step ask after the application already sent.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { createKeyValueStorage, createStorageKeyLister } from '@/platform/storage'
import type { CeremonyRecording } from './ceremony-recording'
import { createDraftLines, type DraftLine } from './draft-line'
import type { ApplicationFields, CeremonyDraft } from './draft-rules'
import { createCeremonyDraftStore } from './draft-store'
import { sampleFileNameOf } from './sample-upload'
import { decodeMyPremieresPage } from './my-premieres'
import {
  recoverPremiereApplication,
  submitPremiereApplication,
  UNSENT,
  type PremiereApplicationInput,
} from './submission'

// The draft belongs to 'lin', and nothing is sent for a draft whose owner isn't signed in.
beforeEach(() => getAccountState().login('lin'))
// Mocks, session and stored drafts outlive a test unless they are cleared here.
afterEach(() => {
  vi.restoreAllMocks()
  getAccountState().logout()
  localStorage.clear()
})

const take: CeremonyRecording = {
  savedFilePath: '/voices/1.m4a',
  durationMs: 9000,
  sizeBytes: 40_000,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
}
/**
 * The spaces around the opening words are there to show that the draft keeps them and the request
 * doesn't.
 */
const fields: ApplicationFields = {
  creatorWords: ' 欢迎 ',
  curtainThanks: '谢谢',
  selectedSlotId: 'friday',
  voiceMode: 'standard',
}
const quote = {
  reservedPoints: 30,
  policyVersion: 2,
  rateCatalogVersion: 'a',
  billingRequired: true,
  providerEnabled: true,
  executable: true,
}
const accepted = { premiereId: 'rain-1', state: 'booking', revision: 1, slotId: 'friday' }
const mine = { premiereId: 'rain-1', dramaId: 'rain', state: 'booking', ruleSnapshot: { assistThreshold: 3 } }
const refusal = (status: number, serverCode: string, message = '') =>
  new ApiClientError('conflict', message, { status, serverCode })
const lost = new ApiClientError('network_error', 'lost')

/** What the server says to each call, and somebody's draft for the drama "rain". */
async function pose(answers: Readonly<Record<string, unknown>> = {}, changes: Partial<CeremonyDraft> = {}) {
  // Later entries win, so a test names only the answers it changes. An answer that is an Error is
  // thrown, and other values are returned as data.
  const server: Record<string, unknown> = {
    '/api/v1/premieres/ceremony-voice-quote': quote,
    '/api/v1/premieres': accepted,
    '/api/v1/premieres?status=all': { items: [mine] },
    ...answers,
  }
  const sent: unknown[] = []
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (path, { headers, body = '' } = {}) => {
    // Noted before the answer is chosen, so an application that is then refused or lost counts as
    // sent too. The quote and the list have other paths and aren't noted.
    if (path === '/api/v1/premieres') sent.push({ key: headers?.['Idempotency-Key'], ...JSON.parse(String(body)) })
    // A path without an answer gives a 404, as the ceremony submission does in most cases here.
    const data = server[path] ?? refusal(404, 'not_found')
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: '1', headers: new Headers() }
  })
  const storage = createStorageKeyLister(createKeyValueStorage(() => localStorage))
  const fileStore = { deleteRecording: async () => undefined }
  const store = createCeremonyDraftStore({ accountId: 'lin', storage, fileStore })
  const line = createDraftLines(() => store)('lin', 'rain')
  await store.save({
    schemaVersion: 1,
    accountId: 'lin',
    dramaId: 'rain',
    updatedAt: new Date().toISOString(),
    ...fields,
    recording: take,
    uploadSessionId: null,
    sampleAssetId: null,
    idempotencyKey: 'premiere-1',
    submissionPhase: 'editing',
    ...changes,
  })
  // The line has to load after the save, or it wouldn't hold the posed draft.
  await line.load()
  const submit = (input: Partial<PremiereApplicationInput> = {}) =>
    submitPremiereApplication({ line, fields, isSeen: () => true, statRecording: async () => take, ...input })
  return { line, server, sent, submit }
}

// The quote's 30 reserved points become the most the application may cost, and ' 欢迎 ' goes out as
// '欢迎'. The draft stays in 'applying' even after success.
it('sends what stood there at the press, for no more than was told, and leaves it written down', async () => {
  const { line, sent, submit } = await pose()
  const onQuote = vi.fn()
  expect(await submit({ onQuote })).toMatchObject({ kind: 'success', premiereId: 'rain-1' })
  const ceremony = { schemaVersion: 1, creatorWords: '欢迎', curtainThanks: '谢谢', sampleAssetId: null }
  const price = { billingPolicyVersion: 2, maximumPoints: 30 }
  expect(onQuote).toHaveBeenCalledWith(quote)
  expect(sent).toEqual([{ key: 'premiere-1', dramaId: 'rain', slotId: 'friday', ceremony: { ...ceremony, ...price } }])
  expect(line.draft.value?.submissionPhase).toBe('applying')
})

// The list decoder has no status of its own for 'in_review' and calls it 'unknown', yet the
// application must count as accepted.
it('has applied also where the application is reviewed first', async () => {
  const state = 'in_review'
  const { submit } = await pose({ '/api/v1/premieres': { ...accepted, state } })
  expect(await submit()).toMatchObject({ kind: 'success', premiereId: 'rain-1' })
  expect(decodeMyPremieresPage({ items: [{ ...mine, state }] }).items).toMatchObject([{ status: 'unknown' }])
})

const UNKNOWN = '结果未知，可回查'
const POST = '/api/v1/premieres'
// In the first six rows the application may have arrived: the answer is lost, the server is busy,
// the key is in use, or the reply lacks an id or has an unexpected state. Those stay 'unknown'.
// The other rows are clear refusals, or fail at the quote before anything is sent, and go back to
// 'editing'.
it.each([
  [{ [POST]: lost }, 'unknown', UNKNOWN, 'unknown'],
  [{ [POST]: refusal(503, 'busy') }, 'unknown', UNKNOWN, 'unknown'],
  [{ [POST]: refusal(409, 'idempotency_key_in_use') }, 'unknown', UNKNOWN, 'unknown'],
  [{ [POST]: { ...accepted, premiereId: null } }, 'unknown', UNKNOWN, 'unknown'],
  [{ [POST]: { ...accepted, state: 'live' } }, 'unknown', UNKNOWN, 'unknown'],
  [{ [POST]: { ...accepted, state: 'cancelled' } }, 'unknown', UNKNOWN, 'unknown'],
  [{ [POST]: refusal(409, 'claim_conflict') }, 'slot_full', '档期并发占档失败，请选择其他档期', 'editing'],
  [{ [POST]: refusal(422, 'text_rejected', '文案未通过审核') }, 'failed', '文案未通过审核', 'editing'],
  [{ [POST]: refusal(401, 'unauthorized', 'sign in') }, 'failed', '网络异常，请稍后重试', 'editing'],
  [{ [`${POST}/ceremony-voice-quote`]: lost }, 'failed', '网络异常，请稍后重试', 'editing'],
  [
    { [`${POST}/ceremony-voice-quote`]: { ...quote, executable: false } },
    'failed',
    '首映礼语音当前不可用，请稍后再试',
    'editing',
  ],
  [
    { [`${POST}/ceremony-voice-quote`]: { ...quote, reservedPoints: 0 } },
    'failed',
    '积分报价已变化，请重新提交',
    'editing',
  ],
])('answers the first try with %j: %s', async (answers, kind, message, submissionPhase) => {
  const { line, submit } = await pose(answers)
  expect(await submit()).toEqual({ kind, message })
  // A refusal keeps the idempotency key as well.
  expect(line.draft.value).toMatchObject({ submissionPhase, idempotencyKey: 'premiere-1' })
})

// The repeated request alone doesn't settle it. With the list lost, even an accepted repeat stays
// 'unknown', and so does a 401; a 403 with an empty list is a refusal.
it.each([
  [{}, 'success', 'unknown'],
  [{ [POST]: refusal(401, 'unauthorized'), [`${POST}?status=all`]: lost }, 'unknown', 'unknown'],
  [{ [POST]: refusal(403, 'unheard_of'), [`${POST}?status=all`]: { items: [] } }, 'failed', 'editing'],
  [{ [POST]: refusal(451, 'unheard_of') }, 'failed', 'editing'],
  [{ [POST]: refusal(422, 'insufficient_available', '积分不足') }, 'failed', 'editing'],
  [{ [`${POST}?status=all`]: lost }, 'unknown', 'unknown'],
])('asks again after a lost answer, with %j: %s', async (answers, kind, submissionPhase) => {
  // Differs from the quote's 30 points on purpose: a repeat must carry the price written down at
  // the first try, not a new one.
  const price = { policyVersion: 1, maximumPoints: 9 }
  const { line, sent } = await pose(answers, { submissionPhase: 'unknown', price })
  const before = line.draft.value
  // Two recoveries at once must share one request and one result object, hence toBe and a single
  // entry in sent.
  const [one, other] = await Promise.all([recoverPremiereApplication(line), recoverPremiereApplication(line)])
  expect(one).toMatchObject({ kind })
  expect(other).toBe(one)
  expect(sent).toEqual([expect.objectContaining({ ceremony: expect.objectContaining({ maximumPoints: 9 }) })])
  // Nothing but the time and the phase may change, so the key and price stay fit for another
  // repeat.
  expect(line.draft.value).toEqual({ ...before, updatedAt: expect.any(String), submissionPhase })
})

it('keeps the words for another evening when the first one found too few supporters', async () => {
  const over = { [`${POST}?status=all`]: { items: [{ ...mine, state: 'cancelled' }] } }
  const { line } = await pose(over, { submissionPhase: 'applying' })
  expect(await recoverPremiereApplication(line)).toEqual({ kind: 'slot_full', message: '可重新选择档期发起' })
  expect(line.draft.value).toMatchObject({ ...fields, submissionPhase: 'editing' })
  // With the old key the next application would pass for a repeat of the cancelled one.
  expect(line.draft.value?.idempotencyKey).not.toBe('premiere-1')
})

const FOUND = { kind: 'success', premiereId: 'rain-1', submittedAt: '2026-07-01T10:00:00Z' }
// Times are compared to the second. A submission noted at 10:00:00 matches a first try at
// 10:00:00, but one first sent at 10:00:01 can't have been submitted a second earlier.
it.each([
  ['finds the premiere itself when its application can be asked after no more', '2026-07-01T10:00:00Z', FOUND],
  [
    'takes no earlier application with the same words for this one',
    '2026-07-01T10:00:01Z',
    { kind: 'unknown', message: UNKNOWN },
  ],
])('%s', async (_case, firstSentAt, result) => {
  const voice = { mode: 'pending', audioUrl: null }
  const submission = {
    schemaVersion: 1,
    dramaId: 'rain',
    submittedAt: '2026-07-01T10:00:00Z',
    creatorWords: '欢迎',
    curtainThanks: '谢谢',
    opening: voice,
    curtain: voice,
  }
  // The 503 leaves the repeat without an answer, so the stored submission has to decide.
  const answers = { [POST]: refusal(503, 'busy'), [`${POST}/rain-1/ceremony-submission`]: submission }
  const { line } = await pose(answers, { submissionPhase: 'applying', firstSentAt })
  expect(await recoverPremiereApplication(line)).toEqual(result)
})

it('brings a voice to the server once, and goes on with an upload that broke off', async () => {
  // The slot is refused each time, which puts the draft back to 'editing' and lets the same voice
  // be used for another press.
  const { sent, submit, line } = await pose({ [POST]: refusal(409, 'slot_full') })
  const custom = { ...fields, voiceMode: 'custom' as const }
  // Reports its session before it fails, as an upload does that has arrived but isn't verified
  // yet. The session must survive in the draft.
  const upload = vi.fn<NonNullable<PremiereApplicationInput['upload']>>(async ({ onUploadSessionId }) => {
    onUploadSessionId?.('upload')
    throw new Error('media_verification_timeout')
  })
  expect(await submit({ upload, fields: custom })).toMatchObject({
    message: '音色已上传，仍在等待校验。请稍后再次提交申请',
  })
  expect(line.draft.value).toMatchObject({ submissionPhase: 'editing', uploadSessionId: 'upload' })
  upload.mockResolvedValue({ uploadSessionId: 'upload', mediaId: 'voice' })
  await submit({ upload, fields: custom })
  await submit({ upload, fields: custom })
  // Three presses need two uploads: the first breaks off, the second goes on with its session, and
  // the third finds the voice already in the draft. Only the last two get as far as an
  // application.
  expect(upload).toHaveBeenCalledTimes(2)
  expect(upload).toHaveBeenLastCalledWith(expect.objectContaining({ previousSessionId: 'upload', filename: '1.m4a' }))
  const withVoice = { ceremony: expect.objectContaining({ sampleAssetId: 'voice' }) }
  expect(sent).toEqual([expect.objectContaining(withVoice), expect.objectContaining(withVoice)])
})

it.each([
  ['nothing to who leaves before they see the price', quote, 0],
  ['all the same where it costs nothing', { ...quote, billingRequired: false }, 1],
])('sends %s', async (_case, price, times) => {
  const { line, sent, submit } = await pose({ [`${POST}/ceremony-voice-quote`]: price })
  expect(await submit({ isSeen: () => false })).toMatchObject(times ? { kind: 'success' } : { message: UNSENT })
  // An application held back marks the draft as unsent; one that went out doesn't.
  expect([sent.length, Boolean(line.draft.value?.isUnsent)]).toEqual([times, !times])
})

it.each<[string, (line: DraftLine) => unknown]>([
  ['somebody else signs in', () => getAccountState().login('mei')],
  ['another page changes its words', (line) => line.tell({ type: 'typed', fields: { creatorWords: '再见' } })],
])('sends nothing when %s before', async (_case, happen) => {
  const { line, sent, submit } = await pose()
  // With the standard voice, the quote is the last stop before the draft is written down as sent,
  // so a change made here must be caught by the check that goes with that write.
  const onQuote = () => void happen(line)
  expect(await submit({ onQuote })).toMatchObject({ kind: 'failed' })
  expect(sent).toEqual([])
  expect(line.draft.value?.submissionPhase).toBe('editing')
})

// The second row has 201 characters after trimming, one over the limit, so the space at its end
// isn't what fails it.
it.each([
  [{ creatorWords: ' ' }, '请补充开幕与谢幕文案'],
  [{ creatorWords: `${'好'.repeat(201)} ` }, '文案最多 200 字'],
  [{ selectedSlotId: null }, '申请参数不完整'],
])('sends nothing with %j', async (changes, message) => {
  const { sent, submit } = await pose()
  expect(await submit({ fields: { ...fields, ...changes } })).toEqual({ kind: 'failed', message })
  expect(sent).toEqual([])
})

// A known extension is kept whatever its case, another gets the recording's own added, and a path
// without a file name falls back to a fixed one. Both kinds of slash separate folders.
it.each([
  ['/a/take.M4A', 'take.M4A'],
  ['C:\\a\\take.tmp', 'take.tmp.m4a'],
  ['/a/', 'ceremony-recording.m4a'],
])('sends the file %s as %s', (savedFilePath, name) => {
  expect(sampleFileNameOf({ ...take, savedFilePath })).toBe(name)
})
