/*
 * Changes who is signed in while a page uses `useVisitor`, and records which of its two callbacks
 * run, and in what order. `forget` runs within the change itself, while `read` waits for a
 * microtask, so that several session changes in a row lead to one read.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { accessTokenOf, openAccountApp, signInAs, signOut, type AccountApp } from '../../../tests/support/account-app'
import { getAccountState } from './account-state'
import { restoreLoginIdentity } from './session-guard'
import { useVisitor } from './use-visitor'

let app: AccountApp

beforeEach(() => (app = openAccountApp()))
afterEach(() => app.close())

/** Without a word of the person: a browser asks its cookie, and a token ends now and then. */
function renew(userId: string): void {
  getConsumerSession()
    .captureSession()
    .commit({ accessToken: accessTokenOf(userId) })
  restoreLoginIdentity()
}

function signIn(userId: string): void {
  signInAs(userId)
  restoreLoginIdentity()
}

/**
 * Ends the session without a sign-out by the person; the page must forget them all the same.
 */
function end(): void {
  getConsumerSession().clearSession()
  getAccountState().expire()
}

it.each([
  { what: 'a guest becomes known', change: () => renew('ana'), asks: ['read'] },
  { what: 'a guest signs in', change: () => signIn('ana'), asks: ['read'] },
  { what: 'a session is renewed', first: 'ana', change: () => renew('ana'), asks: [] },
  { what: 'a session ends by itself', first: 'ana', change: end, asks: ['forget', 'read'] },
  { what: 'somebody leaves', first: 'ana', change: signOut, asks: ['forget', 'read'] },
  { what: 'somebody else comes', first: 'ana', change: () => signIn('ben'), asks: ['forget', 'read'] },
])('asks a page for $asks when $what', async ({ first, change, asks }) => {
  if (first) signIn(first)
  const seen: string[] = []
  const page = effectScope()
  // The scope plays the page's setup: stopping it runs the clean-up that `useVisitor` has
  // registered.
  page.run(() => useVisitor({ read: () => seen.push('read'), forget: () => seen.push('forget') }))
  change()
  // Lets the planned read run, which was queued before this.
  await Promise.resolve()
  expect(seen).toEqual(asks)

  seen.length = 0
  // Plans a read that is still waiting when the page closes, and it must not run then. `forget`
  // may have run already, so only `read` is ruled out.
  signIn('cleo')
  page.stop()
  await Promise.resolve()
  expect(seen).not.toContain('read')
})
