/*
 * Runs the consent composable against a fake account server and a stubbed manifest, and checks
 * when it posts a consent, when it leaves and when it asks again. The answers come from shared
 * variables that are reset before each test. They are read anew at each request, so a test may
 * change them before load, or between load and accept. A test opens a consent, loads it and mostly
 * goes on to accept, then looks at the requests that were sent, the toast and the calls of leave.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { hideToast } from '@/platform/messages'
import { messages } from '@/platform/messages/message-state'
import { BUILTIN_LEGAL_MANIFEST } from './builtin-documents'
import { createLegalDocumentStore } from './legal-document-store'
import { useLegalConsent } from './use-legal-consent'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'

const PATH = '/api/v1/auth/legal-consent'
const MANIFEST_URL = 'https://texts.example/manifest.json'
const entries = BUILTIN_LEGAL_MANIFEST.documents
/**
 * Built from the same entries as the stubbed manifest, so versions and hashes agree until a test
 * changes one of them.
 */
const due = {
  consentVersion: 'm2',
  requiresConfirmation: true,
  documentVersions: Object.fromEntries(entries.map(({ kind, version }) => [kind, version])),
  documentHashes: Object.fromEntries(entries.map(({ kind, sha256 }) => [kind, sha256])),
}

let app: AccountApp
let status: object
let confirm: () => { status?: number; data?: unknown; error?: string }
let isManifestThere: boolean

beforeEach(() => {
  status = due
  confirm = () => ({ data: { consentVersion: 'm2' } })
  isManifestThere = true
  app = openAccountApp({ [PATH]: ({ method }) => (method === 'POST' ? confirm() : { data: status }) })
  // Keeps the fetch that is in place now. The stub below replaces the global one and would call
  // itself if it looked fetch up later.
  const askService = fetch
  const manifest = { ...BUILTIN_LEGAL_MANIFEST, consent: { version: 'm2', requiresConfirmation: true } }
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    if (!url.startsWith(MANIFEST_URL)) return askService(url, init)
    return isManifestThere ? Response.json(manifest) : new Response(null, { status: 503 })
  })
  signInAs('ana')
  getAccountState().login('ana')
})

afterEach(() => {
  app.close()
  hideToast()
})

function openConsent() {
  const leave = vi.fn()
  const store = createLegalDocumentStore({ manifestUrl: MANIFEST_URL, now: () => Date.parse('2100-01-01T00:00:00Z') })
  return { leave, ...useLegalConsent({ leave, findStore: () => store }) }
}

it('records that the user agrees to the very texts on the screen', async () => {
  const consent = openConsent()
  await consent.load()
  expect(consent.isReady.value).toBe(true)
  await consent.accept()
  // The flag is taken out because it isn't part of what accept posts, and toMatchObject would fail
  // on a field that the body lacks.
  const { requiresConfirmation: _due, ...confirmed } = due
  expect(app.sent.at(-1)).toMatchObject({ method: 'POST', body: { ...confirmed, platform: 'app' } })
  expect(consent.leave).toHaveBeenCalledOnce()
})

it('leaves at once when nothing is due any more', async () => {
  status = { ...due, requiresConfirmation: false }
  const consent = openConsent()
  await consent.load()
  expect(consent.leave).toHaveBeenCalledOnce()
})

it.each<[string, () => void]>([
  [
    'another text',
    () => (status = { ...due, documentHashes: { ...due.documentHashes, user_agreement: 'f'.repeat(64) } }),
  ],
  ['another version', () => (status = { ...due, documentVersions: { ...due.documentVersions, privacy_policy: '9' } })],
  ['another consent', () => (status = { ...due, consentVersion: 'm3' })],
  ['texts that could not be fetched', () => (isManifestThere = false)],
])('lets nobody agree when the server wants %s', async (_name, change) => {
  // Has to come before load, which compares the server's status with the manifest.
  change()
  const consent = openConsent()
  await consent.load()
  expect(consent.isReady.value).toBe(false)
  // Called although isReady is false, to prove that accept itself refuses and doesn't rely on a
  // disabled button.
  await consent.accept()
  expect(app.sent.filter(({ method }) => method === 'POST')).toEqual([])
  expect(messages.state.toast?.text).toBe('请稍后重试')
})

it.each([
  ['goes on', false, 1],
  ['asks again', true, 0],
])('looks after a lost answer whether it was written down, and then %s', async (_name, isStillDue, departures) => {
  const consent = openConsent()
  await consent.load()
  // Set after load. The status changes before the error is thrown, as if the server had handled
  // the request and only its answer got lost.
  confirm = () => {
    status = { ...due, requiresConfirmation: isStillDue }
    throw new TypeError('connection lost')
  }
  await consent.accept()
  expect(consent.leave).toHaveBeenCalledTimes(departures)
  // After a success isReady stays true, since accept just leaves. If the consent is still due,
  // askAgain sets it to false.
  expect(consent.isReady.value).toBe(!isStillDue)
})

it('takes no other answer for a record of the consent', async () => {
  const consent = openConsent()
  await consent.load()
  // 'm2' was sent, so an answer that names 'm1' counts as not recorded.
  confirm = () => ({ data: { consentVersion: 'm1' } })
  await consent.accept()
  expect(consent.leave).not.toHaveBeenCalled()
  expect(messages.state.toast?.text).toBe('请稍后重试')
})

it('drops an answer that comes after the page was hidden', async () => {
  const consent = openConsent()
  // Not awaited: load takes its turn at once, then pause raises the number while the answers are
  // still on their way.
  const loading = consent.load()
  consent.pause()
  await loading
  expect(consent.isReady.value).toBe(false)
})

it('takes no agreement from somebody else', async () => {
  const consent = openConsent()
  await consent.load()
  // The agreement still belongs to 'ana', so accept stops at the owner check, before it sends
  // anything.
  signInAs('ben')
  getAccountState().login('ben')
  await consent.accept()
  expect(app.sent.filter(({ method }) => method === 'POST')).toEqual([])
  expect(messages.state.toast?.text).toBe('请重新打开协议')
})
