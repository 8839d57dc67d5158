/*
 * Runs the document store against a stubbed fetch that serves `files`, with the cache in the app's
 * storage module. publishAgreement lays out a web folder that differs from the built-in set in the
 * user agreement, and the tests look at what is fetched, published and stored. A store reads the
 * cache once, when it is made, so opening another one stands for a restart, and the cache is
 * removed after each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { BUILTIN_LEGAL_DOCUMENTS, BUILTIN_LEGAL_MANIFEST } from './builtin-documents'
import { legalDocumentDigest } from './legal-digest'
import { createLegalDocumentStore, LEGAL_CACHE_KEY } from './legal-document-store'

const FOLDER = 'https://texts.example/legal/'
const AGREEMENT = 'documents/user_agreement/2.json'
const [policy, agreement, ...others] = BUILTIN_LEGAL_MANIFEST.documents
/** Later than any built-in document comes into force. */
const now = () => Date.parse('2100-01-01T00:00:00Z')
const openStore = () => createLegalDocumentStore({ manifestUrl: `${FOLDER}manifest.json`, now })

/** What the web server has: the same documents as the app, but for a new user agreement. */
let files: Record<string, unknown>
let asked: string[]

// Fetch is stubbed anew each time, so the case that makes it reject doesn't spoil the tests after
// it.
beforeEach(() => {
  publishAgreement({ ...(BUILTIN_LEGAL_DOCUMENTS[agreement?.documentPath ?? ''] as object), version: '2' })
  asked = []
  vi.stubGlobal('fetch', async (url: string) => {
    // Leaves the bare name: `manifest.json?check=4102444800000` in the folder is noted as
    // `manifest.json`.
    const name = url.slice(FOLDER.length).split('?')[0] ?? ''
    asked.push(name)
    return name in files ? Response.json(files[name]) : new Response(null, { status: 404 })
  })
})

afterEach(() => storage.remove(LEGAL_CACHE_KEY))

/**
 * The digest is taken from the text as given, so even a useless text arrives with a manifest that
 * fits it.
 */
function publishAgreement(text: object): void {
  const entry = { ...agreement, version: '2', documentPath: AGREEMENT, sha256: legalDocumentDigest(text) }
  const consent = { version: 'm2', requiresConfirmation: true }
  const manifest = { schemaVersion: 1, documents: [policy, entry, ...others], consent }
  files = { 'manifest.json': manifest, [AGREEMENT]: text }
}

it('fetches only the document that has changed, and still has it after a restart', async () => {
  const store = openStore()
  const published: string[] = []
  store.subscribe(({ source, refreshing }) => published.push(`${source} ${refreshing}`))
  // The second call comes while the first is still under way, and has to join it.
  const [one, other] = await Promise.all([store.refresh(), store.refresh()])

  // The other documents keep their kind, digest and path, so the store takes them from the set it
  // holds.
  expect(asked).toEqual(['manifest.json', AGREEMENT])
  // While refreshing, the old set stays on show; the new one replaces it in a single step.
  expect(published).toEqual(['bundled true', 'remote false'])
  expect(one).toBe(other)
  expect(openStore().snapshot()).toMatchObject({ source: 'cache', manifest: { consent: { version: 'm2' } } })
})

describe('keeps the documents in force', () => {
  it.each<[string, () => void]>([
    ['one character was altered on the way', () => alterOneCharacter(AGREEMENT)],
    ['a document is missing', () => delete files[AGREEMENT]],
    ['a document has no text, as its digest says too', () => publishAgreement({ schemaVersion: 1, blocks: [] })],
    ['the manifest is no manifest', () => (files['manifest.json'] = { schemaVersion: 1 })],
    ['nothing answers', () => vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')))],
  ])('when %s', async (_name, spoil) => {
    const store = openStore()
    // Noted before the refresh, to prove below that the set in force is the same afterwards.
    const { manifest, documents } = store.snapshot()
    spoil()
    const snapshot = await store.refresh()
    expect(snapshot).toEqual({ manifest, documents, source: 'bundled', refreshing: false, refreshFailed: true })
    // A set is stored only after all of it has been verified, so a failed refresh leaves no trace
    // for the next start.
    expect(storage.get(LEGAL_CACHE_KEY)).toBeUndefined()
  })
})

it('starts with the built-in documents when a stored one was altered', async () => {
  await openStore().refresh()
  const cached = storage.get<{ documents: Record<string, unknown> }>(LEGAL_CACHE_KEY)
  // Puts the manifest's content under the agreement's path, where its digest can't match. One bad
  // document makes the store drop the whole cached set.
  storage.set(LEGAL_CACHE_KEY, { ...cached, documents: { ...cached?.documents, [AGREEMENT]: files['manifest.json'] } })
  expect(openStore().snapshot().source).toBe('bundled')
})

it('has nothing to show with texts over plain http', () => {
  // The address is checked when the store is made, before anything is fetched.
  expect(() => createLegalDocumentStore({ manifestUrl: 'http://texts.example/manifest.json', now })).toThrow(
    /^invalid_/,
  )
})

it('shows the built-in documents, whatever the phone takes for the time', () => {
  // This clock is earlier than every approval in the built-in manifest. It doesn't matter, because
  // built-in and cached sets are verified with an infinite time instead of `now`.
  const options = { manifestUrl: `${FOLDER}manifest.json`, now: () => Date.parse('2020-01-01T00:00:00Z') }
  expect(createLegalDocumentStore(options).snapshot().source).toBe('bundled')
})

function alterOneCharacter(name: string): void {
  const text = JSON.stringify(files[name])
  files[name] = JSON.parse(text.replace('不得赠与', '不但赠与'))
  // `replace` returns the text unchanged when the phrase isn't in it. Without this check a
  // reworded agreement would leave the file unaltered and the case would no longer test what it
  // says.
  expect(JSON.stringify(files[name])).not.toBe(text)
}
