/*
 * Signs out against a service that fails or answers late, and checks that the session on the
 * device ends regardless. The tests also follow isSigningOut, which tells listeners whether the
 * user wanted the end of the session.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { readMinorModeSubject, writeMinorModeSubject } from '@/features/minor-mode/marker'
import { getConsumerLoginIdentity } from './login-identity'
import { logoutConsumer } from './sign-out'
import { isSigningOut } from './sign-out-flag'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'

let app: AccountApp
afterEach(() => app.close())

it('signs out while offline, and those who hear of it know that the user wanted it', async () => {
  app = openAccountApp({
    '/api/v1/auth/session': () => {
      throw new TypeError('offline')
    },
  })
  signInAs('ana')
  app.phone.token = 'refresh-ana'
  writeMinorModeSubject('ana')
  const heard: boolean[] = []
  // Records the flag at the very moment the event arrives; after logoutConsumer has resolved it
  // would be too late to see it.
  const stop = getConsumerSession().subscribe(
    ({ type }) => type === 'session_invalidated' && heard.push(isSigningOut()),
  )
  await logoutConsumer()
  // A second session ends without a sign-out, which has to be heard with the flag down again.
  getConsumerSession().setSession({ accessToken: 'next' })
  getConsumerSession().emitInvalidated('unauthorized')
  stop()

  expect(heard).toEqual([true, false])
  expect(getConsumerLoginIdentity()).toBeNull()
  expect(readMinorModeSubject()).toBe('')
  expect(app.phone.token).toBeUndefined()
})

it('lets people go at once, though the service takes its time to end their session', async () => {
  // Will hold the resolver of the pending request, so the test decides when the service answers.
  let answer = (_reply: object): void => undefined
  const path = '/api/v1/auth/session'
  app = openAccountApp({ [path]: () => new Promise((resolve) => (answer = resolve)) })
  signInAs('ana')
  await logoutConsumer()
  expect([getConsumerSession().getAccessToken(), isSigningOut()]).toEqual([undefined, false])
  await vi.waitFor(() => expect(app.bodyOf(path)).toEqual({ clientChannel: 'native' }))
  signInAs('ben')
  answer({})
  // Lets whatever follows the late answer run first; it must not sign out ben, who came in the
  // meantime.
  await new Promise((resolve) => setTimeout(resolve))
  expect(getConsumerLoginIdentity()).toEqual({ userId: 'ben' })
})
