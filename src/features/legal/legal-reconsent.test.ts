/*
 * Checks when a signed-in user is sent to confirm the legal documents again, and when not. A case
 * opens an app, usually with a prepared answer for the consent status, signs somebody in and runs
 * the check, then compares its result with the requests sent or the pages opened. The app is
 * shared through one variable, so a case must assign it before the closing hook runs.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { pageNavigator } from '@/platform/page-host/host'
import { runLegalReconsentCheck } from './legal-reconsent'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'

const PATH = '/api/v1/auth/legal-consent'
const due = { consentVersion: 'm2', requiresConfirmation: true, documentVersions: {}, documentHashes: {} }

let app: AccountApp
afterEach(() => app.close())

function signIn(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}

it('asks once for two callers, and leads to the page that asks the user', async () => {
  app = openAccountApp({ [PATH]: () => ({ data: due }) })
  signIn('ana')
  // The second call starts while the first is still waiting, finds its promise under the same
  // account and generation, and so shares the one request and the one redirect.
  expect(await Promise.all([runLegalReconsentCheck(), runLegalReconsentCheck()])).toEqual([true, true])
  expect(app.sent).toHaveLength(1)
  expect(app.opened).toEqual(['relaunch /pages/me/legal-consent?returnUrl=%2F'])
})

it.each([
  [
    'pages/consume/drama-detail',
    ['relaunch /pages/me/legal-consent?returnUrl=%2Fpages%2Fconsume%2Fdrama-detail%3Fid%3D7'],
  ],
  ['pages/me/user-agreement', []],
  ['pages/me/legal-consent', []],
])('knows the way back to %s, unless the user is reading there', async (route, opened) => {
  app = openAccountApp({ [PATH]: () => ({ data: due }) })
  const page = { id: 1, route, fullPath: `${route}?id=7`, options: { id: '7' } }
  vi.mocked(pageNavigator.stack).mockReturnValue([{ ...page, isTabRoot: false, component: {}, entryNumber: 0 }])
  signIn('ana')
  // True says that a confirmation is due, even on the pages where nothing is opened.
  expect(await runLegalReconsentCheck()).toBe(true)
  expect(app.opened).toEqual(opened)
})

it('tells a caller that wants to stay, and opens nothing', async () => {
  app = openAccountApp({ [PATH]: () => ({ data: due }) })
  signIn('ana')
  expect(await runLegalReconsentCheck(() => false)).toBe(true)
  expect(app.opened).toEqual([])
})

it.each<[string, () => object]>([
  ['nothing is due', () => ({ data: { ...due, requiresConfirmation: false } })],
  ['the service fails', () => ({ status: 500, error: 'internal' })],
  ['the answer is no status', () => ({ data: { requiresConfirmation: true } })],
  [
    'somebody else has signed in meanwhile',
    () => {
      // Runs while the request is being answered, after ana was captured as the owner, so the
      // answer meant for her is no longer acted on.
      signIn('ben')
      return { data: due }
    },
  ],
])('leaves the user alone when %s', async (_name, answer) => {
  app = openAccountApp({ [PATH]: answer })
  signIn('ana')
  expect(await runLegalReconsentCheck()).toBe(false)
  expect(app.opened).toEqual([])
})

it('asks nothing while nobody is signed in', async () => {
  app = openAccountApp()
  // Without an owner the check ends before a request is made.
  expect(await runLegalReconsentCheck(vi.fn())).toBe(false)
  expect(app.sent).toEqual([])
})
