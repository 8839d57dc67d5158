/*
 * Tests the consent from the rule for single requests up to the sign-in, with a stubbed service
 * and a shell that reports iOS. `reply` is what the service answers: tests change it before they
 * ask, and a POST turns it into an acceptance. The results are read from the requests sent, the
 * pages opened and the toast shown.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { sha256Hex } from '@/lib/sha256'
import { encodeUtf8 } from '@/lib/encoding'
import { hideToast } from '@/platform/messages'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { accountConnections, type AiConsentConnection } from '../account-connections'
import { completeSignIn } from '../complete-sign-in'
import { aiConsentAcceptance } from './ai-consent-acceptance'
import { AI_CONSENT_DOCUMENT } from './ai-consent-document'
import { ensureAiConsent, guardAiConsentRequest } from './ai-consent'
import { createAiConsentGate, type AiConsentReply } from './ai-consent-gate'
import { needsAiConsent } from './ai-consent-request-guard'

const PATH = '/api/v1/auth/ai-consent'
let app: AccountApp
let reply: AiConsentReply

beforeEach(() => {
  reply = { ...aiConsentAcceptance, accepted: false }
  app = openAccountApp({
    // Stores the acceptance in `reply`, so that a later GET reports it as well.
    [PATH]: ({ method }) => ({ data: method === 'POST' ? (reply = { ...reply, accepted: true }) : reply }),
  })
  // The consent is only required in the iOS app, so without this stub the gate would say yes to
  // everything.
  Object.assign(window.tavloShell?.modules ?? {}, { system: { read: () => ({ family: 'app', osName: 'iOS' }) } })
})
afterEach(() => app.close())

it('names the statement that people really read', () => {
  // Hashes the whole object as JSON, so any edit to the statement fails here until the digest is
  // renewed.
  expect(sha256Hex(new Uint8Array(encodeUtf8(JSON.stringify(AI_CONSENT_DOCUMENT))))).toBe(aiConsentAcceptance.sha256)
  expect(AI_CONSENT_DOCUMENT.version).toBe(aiConsentAcceptance.version)
})

it.each([
  ['/api/v1/creation/chats', 'POST', undefined, true],
  ['https://api.tavlo.example/api/v1/voice?x=1', 'GET', undefined, true],
  ['/api/v1/creation/turns/1/abort', 'POST', undefined, false],
  ['/api/v1/creation/chats/1', 'delete', undefined, false],
  ['/api/v1/creations', 'POST', undefined, false],
  ['/api/v1/premieres', 'POST', undefined, true],
  ['/api/v1/premieres', 'GET', undefined, false],
  ['/api/v1/upload-sessions', 'POST', '{"purpose":"premiere_ceremony_voice"}', true],
  ['/api/v1/upload-sessions', 'POST', '{"purpose":"avatar"}', false],
  ['/api/v1/upload-sessions', 'POST', '{', false],
])('%s %s with %s needs the consent: %s', (url, method, body, isNeeded) => {
  expect(needsAiConsent(url, method, body)).toBe(isNeeded)
})

it('asks a signed-in user on iOS once, and sends nothing to an AI service before the answer', async () => {
  signInAs('ana')
  await expect(guardAiConsentRequest('/api/v1/creation/chats', 'POST')).rejects.toThrow('请先同意 AI 数据使用说明')
  // The gate keeps the refusal that the guard has just looked up, so these two calls send nothing
  // more. They don't prompt either: the page opened below comes from the guard.
  expect(await Promise.all([ensureAiConsent({ prompt: false }), ensureAiConsent({ prompt: false })])).toEqual([
    false,
    false,
  ])
  expect(app.sent.filter(({ path }) => path === PATH)).toHaveLength(1)
  expect(app.opened).toContain('navigate /pages/auth/ai-consent')
})

it('lets a request wait that comes before it is known that its user has agreed long ago', async () => {
  signInAs('ana')
  reply = { ...reply, accepted: true }
  // Nothing is known yet at this point, so the guard has to wait for the look-up instead of
  // refusing at once.
  await expect(guardAiConsentRequest('/api/v1/creation/chats')).resolves.toBeUndefined()
  expect(app.opened).toEqual([])
})

it('asks everybody who signs in afresh', async () => {
  // A gate of its own starts with no known answer.
  const gate = createAiConsentGate()
  signInAs('ana')
  expect(gate.ready()).toBe(false)
  expect(await gate.confirm()).toBe(true)
  expect(gate.ready()).toBe(true)
  // The stored acceptance stays in the gate, but its scope names the session of `ana` and no
  // longer matches.
  signInAs('bo')
  expect(gate.ready()).toBe(false)
})

it('drops a check, without a word, together with the session that it was for', async () => {
  hideToast()
  signInAs('ana')
  // Not awaited, so that the next sign-in happens while the request is still under way. The scope
  // then differs when the reply arrives, and the run ends in false instead of an error.
  const isAccepted = ensureAiConsent()
  signInAs('bo')
  expect(await isAccepted).toBe(false)
  expect(messages.state.toast).toBeUndefined()
  expect(app.opened).toEqual([])
})

it.each([false, true])(
  'leads nobody back who has gone on while it was looked up (agreed before: %s)',
  async (accepted) => {
    signInAs('ana')
    reply = { ...reply, accepted }
    // Even an acceptance from before counts as missing here, since the caller would act on a true
    // for a user who has left.
    expect(await ensureAiConsent({ returnUrl: '/pages/create/create-entry', isWanted: () => false })).toBe(false)
    expect(app.opened).toEqual([])
  },
)

it.each([
  ['nobody who has gone on', [false, false], undefined],
  ['whoever still waits', [false, true], '暂时无法确认授权，请重试'],
])('tells %s that it could not be looked up', async (_, waiting, text) => {
  hideToast()
  signInAs('ana')
  // An unknown version makes the gate throw, which stands for any look-up that fails.
  reply = { ...reply, version: 'unknown' }
  // Both calls wait for the same failure. One caller that is still wanted is enough for the
  // message, and with none there is silence.
  const answers = waiting.map((isWanted) => ensureAiConsent({ prompt: false, isWanted: () => isWanted }))
  expect(await Promise.all(answers)).toEqual([false, false])
  expect(messages.state.toast?.text).toBe(text)
})

it.each([
  ['says nothing of a look-up that failed', { version: 'unknown' }, []],
  ['asks whoever has not agreed', { accepted: false }, ['navigate /pages/auth/ai-consent']],
])('%s when nobody waits for the consent', async (_, answer, opened) => {
  hideToast()
  signInAs('ana')
  reply = { ...reply, ...answer }
  // `isAwaited: false` silences the failure message only; a plain refusal still opens the consent
  // page.
  expect(await ensureAiConsent({ isAwaited: false })).toBe(false)
  expect([messages.state.toast, app.opened]).toEqual([undefined, opened])
})

it('tells whoever signs in that it could not be looked up', async () => {
  hideToast()
  signInAs('ana')
  reply = { ...reply, version: 'unknown' }
  // The sign-in reaches the consent through this record, so `ensure` has to be connected by hand.
  accountConnections.aiConsent = { ensure: ensureAiConsent } as Partial<AiConsentConnection> as AiConsentConnection
  await completeSignIn('13900001234', getConsumerSession().captureSession())
  expect([messages.state.toast?.text, app.opened]).toEqual(['暂时无法确认授权，请重试', []])
})

it('takes no consent to another version of the statement', async () => {
  signInAs('ana')
  // The digest fits and the acceptance is true, so the version alone is what makes the gate
  // refuse.
  reply = { version: 'ai.login.v2', sha256: aiConsentAcceptance.sha256, accepted: true }
  await expect(createAiConsentGate().check()).rejects.toThrow('AI 数据使用说明已更新，请更新应用后重试')
})

it('is no question on other phones', async () => {
  // Replaces the iOS stub from `beforeEach`. The gate then answers true before it reads the scope,
  // which is why no request is sent at all.
  Object.assign(window.tavloShell?.modules ?? {}, { system: { read: () => ({ family: 'app', osName: 'Android' }) } })
  signInAs('ana')
  expect(await ensureAiConsent()).toBe(true)
  await guardAiConsentRequest('/api/v1/creation/chats', 'POST')
  expect(app.sent).toEqual([])
})
