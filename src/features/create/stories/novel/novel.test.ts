/*
 * Tests reading stories and asking for suggestions against an app whose server answers come from
 * one shared table. Each test fills that table by path, and may replace an answer between two
 * requests. The first tests cover decoding, the middle ones the life of a paid order and its key,
 * and the last ones the version checks around title suggestions.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { fetchNovelDraft, fetchNovelProgress } from './novel-client'
import { decodeNovelDraft } from './novel-draft'
import { requestTextSuggestions } from './request-text-suggestions'
import { suggestNovelTitles } from './suggest-novel-titles'

type Answers = NonNullable<Parameters<typeof openAccountApp>[0]>

let app: AccountApp
/**
 * The app is given this very object, so an answer set after opening, or changed halfway through a
 * test, still counts.
 */
const answers: Answers = {}
const SUGGESTIONS = '/api/v1/ai/text-suggestions'
const SOURCE = '/api/v1/ai/novels/a1/generation-source'
/**
 * Has the 64 hex digits that the source schema asks for; with any other length it would be
 * refused.
 */
const version = 'a'.repeat(64)
/**
 * The same count gives equal items each time, so a test can compare what was sent with what came
 * out.
 */
const titles = (count: number, mark = '') =>
  Array.from({ length: count }, (_, index) => ({ text: `名字${index}`, reason: '因为雨', disclosureMark: mark }))

beforeEach(() => {
  // Emptied in place, because the object is shared. Otherwise an answer from one test would still
  // be there in the next.
  for (const path of Object.keys(answers)) delete answers[path]
  app = openAccountApp(answers)
  signInAs('lin')
})
afterEach(() => app.close())

// Each row holds changes to a minimal answer and the part of the result that they should lead to.
// The first row shows all the defaults; 'yes' in the last shows that a flag isn't read from text.
it.each([
  [{}, { chapters: 0, wordCountLabel: '0', stageDoneLabel: '0/6', promoReady: false, readCountLabel: null }],
  [
    { wordCount: -5, stageTotal: 0, stageDone: 2 },
    { wordCount: 0, wordCountLabel: '0', stageDoneLabel: '2/6' },
  ],
  [{ wordCount: 9999.9 }, { wordCount: 9999, wordCountLabel: '9999' }],
  [
    { wordCount: 123_000, promoReady: 'yes' },
    { wordCountLabel: '12.3w', promoReady: false },
  ],
])('tells how far a story has come from %j', async (changes, told) => {
  // The path is the encoded one, so this also checks that a slash in an id is escaped.
  answers['/api/v1/novels/a%2F1/progress'] = () => ({ data: { novelId: 'a/1', title: '红伞', ...changes } })
  expect(await fetchNovelProgress({ novelId: 'a/1' })).toMatchObject({ ok: true, data: told })
})

const draft = { assetId: 'a1', draftSequence: 1, metadataRevision: 2 }

// The expected id is 'a1' throughout. The rows check the wrapped form, a broken counter, the wrong
// story, when the old summary shows, and which release preset wins.
it.each<[payload: object, told: object]>([
  [{ data: draft }, { ...draft, title: '', legacySummary: null }],
  [{ ...draft, draftSequence: 1.5 }, { kind: 'decode' }],
  [{ assetId: 'a2' }, { kind: 'asset_mismatch' }],
  [
    { ...draft, metadata: { intro: '', summary: 'x' } },
    { intro: '', legacySummary: null },
  ],
  [
    { ...draft, metadata: { summary: 'x' } },
    { intro: '', legacySummary: 'x' },
  ],
  [{ ...draft, releasePreset: 'public', metadata: { releasePreset: 'odd' } }, { releasePreset: 'other' }],
  [{ ...draft, releasePreset: 'public' }, { releasePreset: 'public' }],
])('reads the draft %j', (payload, told) => {
  const result = decodeNovelDraft(payload, 'a1')
  // The nulls stand first, so that real values overwrite them. A field that the decoder left out
  // then shows as null, and a row can say that it is absent.
  expect(result.ok ? { legacySummary: null, releasePreset: null, ...result.data } : result).toMatchObject(told)
})

it('says with which status a draft was refused', async () => {
  // No answer is set for this path, and that comes back as a 404.
  expect(await fetchNovelDraft('a1')).toMatchObject({ ok: false, kind: 'not_found', status: 404 })
  expect(await fetchNovelDraft(' ')).toMatchObject({ kind: 'asset_not_found' })
})

it('passes on what the model thought of, and what it may cost', async () => {
  const acknowledgement = { policyVersion: 3, reservedPoints: 5, generationScene: 'story.title' }
  answers['/api/v1/points/model-quote'] = () => ({ data: { executable: true, reservedPoints: 5, acknowledgement } })
  // The entry without a reason and the bare 7 are dropped, and the one complete entry is kept.
  answers[SUGGESTIONS] = () => ({ data: { items: [{ text: '只有名字' }, 7, ...titles(1)], sourceVersion: version } })
  const result = await requestTextSuggestions({ kind: 'novel-title' })
  expect(result).toEqual({ ok: true, items: titles(1), sourceVersion: version })
  // Compared exactly, so optional fields that weren't given must be missing from the body. The
  // scene wasn't given either: it was looked up from the kind.
  expect(app.bodyOf(SUGGESTIONS)).toEqual({
    kind: 'novel-title',
    generationScene: 'story.title',
    quotedGenerationScene: 'story.title',
    metadata: {},
    billingPolicyVersion: 3,
    maximumPoints: 5,
  })
  // The status 503 is what makes the failure a blocked one.
  answers[SUGGESTIONS] = () => ({ status: 503, error: 'off' })
  expect(await requestTextSuggestions({ kind: 'novel-title' })).toMatchObject({ blocked: true })
})

/**
 * Kept orders belong to an account, so the account state has to change along with the sign-in.
 */
function enter(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}

/** The keys under which suggestions were asked for. */
function listKeys(): () => (string | null)[] {
  // Taken before the stub is put in place; the stub passes each request on to it and would
  // otherwise call itself.
  const { fetch } = window
  const keys: (string | null)[] = []
  vi.stubGlobal('fetch', (url: string, init: RequestInit) => {
    if (url.endsWith(SUGGESTIONS)) keys.push(new Headers(init.headers).get('Idempotency-Key'))
    return fetch(url, init)
  })
  return () => keys
}

it('pays once for what was asked for, though the answer was lost, the server is still at it, and the app is closed', async () => {
  enter('lin')
  const keys = listKeys()
  const wish = { kind: 'novel-title', sourceAssetId: 'a1' }
  // After each of these outcomes the model may still have been paid, so the order has to stay
  // open.
  for (const answer of [
    { status: 504, error: 'gateway_timeout' },
    { status: 409, error: 'model_billing_in_progress_replay' },
    { status: 401, error: 'unauthorized' },
  ]) {
    answers[SUGGESTIONS] = () => answer
    expect(await requestTextSuggestions(wish)).toMatchObject({ ok: false })
  }
  // Fresh modules play the part of a restarted app: whatever was held only in their memory is
  // gone. The helpers are imported again as well, because the new copies don't share state with
  // those loaded above.
  vi.resetModules()
  onTestFinished(() => void vi.resetModules())
  ;(await import('../../../../../tests/support/account-app')).signInAs('lin')
  ;(await import('@/features/account/account-state')).getAccountState().login('lin')
  answers[SUGGESTIONS] = () => ({ data: { items: titles(1) } })
  const restarted = await import('./request-text-suggestions')
  expect(await restarted.requestTextSuggestions(wish)).toMatchObject({ ok: true })
  // The attempts before and after the restart all used one key.
  expect(new Set(keys()).size).toBe(1)
  // The success closed the order, so the same wish now makes a new one with a second key.
  await restarted.requestTextSuggestions(wish)
  expect(new Set(keys()).size).toBe(2)
})

it('asks again under the same key after a lost answer, also when the price has changed, and never for somebody else', async () => {
  enter('lin')
  const keys = listKeys()
  const ask = () => requestTextSuggestions({ kind: 'novel-synopsis', sourceAssetId: 'a1' })
  // One number serves as both price and policy version, so a change of price changes both.
  const say = (reservedPoints: number, answer: object) => {
    const acknowledgement = { policyVersion: reservedPoints, reservedPoints }
    answers['/api/v1/points/model-quote'] = () => ({ data: { executable: true, reservedPoints, acknowledgement } })
    answers[SUGGESTIONS] = () => answer
  }
  say(5, { status: 504, error: 'gateway_timeout' })
  await ask()
  enter('mei')
  await ask()
  // Lin's first order is still open. It goes out again at 5 points, although the quote now says 8.
  enter('lin')
  say(8, { data: { items: titles(1) } })
  expect(await ask()).toMatchObject({ ok: true })
  // This refusal is final, unlike a lost answer, so each of the two requests that follow gets a
  // key of its own.
  say(8, { status: 409, error: 'story_frozen' })
  await ask()
  await ask()
  // In order: Lin's lost order, Mei's, Lin's repeat, and two new ones. The repeat shares the first
  // key, which leaves four different keys among five requests.
  const [lost, others, again, ...fresh] = keys()
  expect(again).toBe(lost)
  expect(new Set([lost, others, ...fresh]).size).toBe(4)
  const sent = app.sent.filter(({ path }) => path === SUGGESTIONS).map(({ body }) => body.maximumPoints)
  expect(sent).toEqual([5, 5, 5, 8, 8])
})

it.each<[what: string, items: object[], now: string, result: object]>([
  ['three of five names', titles(5), version, { ok: true, data: titles(3) }],
  ['nothing from a test provider', titles(1, 'Local_Provider'), version, { kind: 'fixture_provider' }],
  ['nothing for a story that has changed', titles(1), 'b'.repeat(64), { kind: 'version_conflict' }],
])('offers %s', async (_what, items, now, result) => {
  // The source is read twice, before and after the model is asked, and each read takes the next
  // version.
  const versions = [version, now]
  answers[SOURCE] = () => ({ data: { sourceVersion: versions.shift(), metadataRevision: 2 } })
  answers[SUGGESTIONS] = () => ({ data: { items, sourceVersion: version } })
  expect(await suggestNovelTitles({ novelId: 'a1', expectedMetadataRevision: 2 })).toMatchObject(result)
})

it('thinks of no names for a story that was edited elsewhere, or whose version can not be read', async () => {
  answers[SOURCE] = () => ({ data: { sourceVersion: version, metadataRevision: 3 } })
  const suggest = () => suggestNovelTitles({ novelId: 'a1', expectedMetadataRevision: 2 })
  expect(await suggest()).toMatchObject({ kind: 'version_conflict' })
  // Capitals don't fit the schema, so the source counts as unreadable rather than as changed.
  answers[SOURCE] = () => ({ data: { sourceVersion: version.toUpperCase(), metadataRevision: 2 } })
  expect(await suggest()).toMatchObject({ kind: 'source_unavailable' })
  // Both refusals came before any order was sent, so nothing was spent.
  expect(app.bodyOf(SUGGESTIONS)).toBeUndefined()
})
