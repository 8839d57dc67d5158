/*
 * Checks with the shared session that one adapter lasts through a refreshed token and ends at
 * sign-out. The session outlives a test, so `afterEach` clears it, which also makes the installed
 * adapter go.
 */
import { afterEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getPremiereLiveAdapter } from './installed-adapter'

afterEach(() => getConsumerSession().clearSession())

it('gives one road to whoever is signed in, and another to the next', () => {
  expect(getPremiereLiveAdapter()).toBeNull()
  getConsumerSession().setSession({ accessToken: 'ana' })
  const first = getPremiereLiveAdapter()
  getConsumerSession().setSession({ accessToken: 'ana, refreshed' })
  expect(first).not.toBeNull()
  expect(getPremiereLiveAdapter()).toBe(first)
  getConsumerSession().clearSession()
  expect(getPremiereLiveAdapter()).toBeNull()
  getConsumerSession().setSession({ accessToken: 'bo' })
  expect(getPremiereLiveAdapter()).not.toBe(first)
})
