/*
 * Drives a fresh account state in each test, so that generations start at 0 and no redirect or
 * device carries over. Calls go through the public methods, and the results show what each one
 * keeps or clears.
 */
import { expect, it } from 'vitest'
import { createAccountState } from './account-state'

it('counts a generation for every change, and tells of each', () => {
  const account = createAccountState()
  const seen: string[] = []
  // Reads the state from inside the listener, which proves that mode, account and generation are
  // set before anybody is told.
  account.subscribe(() => seen.push(`${account.getSessionGeneration()} ${account.getMode()} ${account.getAccountId()}`))
  account.login('ana')
  // Repeating the same login changes nothing and adds no entry, while a repeated `expire` counts
  // again: hence generations 2 and 3.
  account.login('ana')
  account.expire()
  account.expire()
  account.login('ana')
  account.login('ben')
  account.logout()
  expect(seen).toEqual([
    '1 authenticated ana',
    '2 expired null',
    '3 expired null',
    '4 authenticated ana',
    '5 authenticated ben',
    '6 guest null',
  ])
})

it('leads back once to the page that wanted a sign-in', () => {
  const account = createAccountState()
  account.stashRedirect('/pages/me/settings')
  // A blank address leaves the earlier one in place.
  account.stashRedirect('  ')
  account.expire()
  expect(account.consumeRedirectOnce()).toBe('/pages/me/settings')
  expect(account.consumeRedirectOnce()).toBeNull()
  account.stashRedirect('/pages/me/settings')
  account.logout()
  expect(account.consumeRedirectOnce()).toBeNull()
})

it('revokes only the other device of the same account', () => {
  const account = createAccountState()
  account.login('ana')
  expect(account.assertAccountOwnsSession('ben', 'ana-current')).toMatchObject({ reasonCode: 'account_mismatch' })
  expect(account.revokeDeviceForAccount('ana', 'ana-current')).toMatchObject({ reasonCode: 'current' })
  expect(account.revokeDeviceForAccount('ana', 'ana-other')).toEqual({ ok: true })
  // Signing in again doesn't bring the revoked device back.
  account.expire()
  account.login('ana')
  expect(account.revokeDeviceForAccount('ana', 'ana-other')).toMatchObject({ reasonCode: 'missing' })
})
