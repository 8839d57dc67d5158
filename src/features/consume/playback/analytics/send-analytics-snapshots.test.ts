/*
 * Sends small batches through the account test app and checks the outcome for each kind of answer,
 * for a lost connection and for a missing agreement.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import type { AnalyticsSnapshot } from './analytics-snapshot'
import { sendAnalyticsSnapshots } from './send-analytics-snapshots'

const PATH = '/api/v1/playback-analytics/sessions'
const snapshots = [{ session_id: 's1', platform: 'ios' } as AnalyticsSnapshot]
let app: AccountApp

afterEach(() => app.close())

it.each([
  [200, 'sent'],
  [401, 'retry'],
  [403, 'discard'],
  [408, 'retry'],
  [429, 'retry'],
  [503, 'retry'],
])('takes the answer %i for "%s", and leaves the session alone', async (status, outcome) => {
  app = openAccountApp({ [PATH]: () => (status === 200 ? { data: {} } : { status, error: 'refused' }) })
  signInAs('ana')
  expect(await sendAnalyticsSnapshots(snapshots, true)).toBe(outcome)
  // A single request shows that even after a 401 no token refresh was tried.
  expect(app.sent).toEqual([{ path: PATH, method: 'POST', body: { snapshots } }])
})

it('tries again after the connection was lost', async () => {
  app = openAccountApp()
  // A rejected fetch carries no answer from the server, so it doesn't count as a refusal.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')))
  expect(await sendAnalyticsSnapshots(snapshots, false)).toBe('retry')
})

it('sends nothing from an Android phone whose user has not agreed to it', async () => {
  app = openAccountApp()
  // The phone and the snapshot must both be android, as only then does the agreement decide.
  Object.assign(window.tavloShell?.modules ?? {}, { system: { read: () => ({ family: 'app', platform: 'android' }) } })
  expect(await sendAnalyticsSnapshots([{ ...snapshots[0], platform: 'android' } as AnalyticsSnapshot], false)).toBe(
    'discard',
  )
  expect(app.sent).toEqual([])
})
