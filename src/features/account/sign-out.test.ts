import { afterEach, expect, it } from 'vitest'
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
  const stop = getConsumerSession().subscribe(
    ({ type }) => type === 'session_invalidated' && heard.push(isSigningOut()),
  )
  await logoutConsumer()
  getConsumerSession().setSession({ accessToken: 'next' })
  getConsumerSession().emitInvalidated('unauthorized')
  stop()

  expect(heard).toEqual([true, false])
  expect(getConsumerLoginIdentity()).toBeNull()
  expect(readMinorModeSubject()).toBe('')
  expect(app.phone.token).toBeUndefined()
})

it('is no expired session, though another request finds it ended before the answer comes', async () => {
  app = openAccountApp({
    '/api/v1/auth/session': () => {
      getConsumerSession().emitInvalidated('refresh_token_expired')
      return {}
    },
  })
  signInAs('ana')
  const heard: boolean[] = []
  const stop = getConsumerSession().subscribe(() => heard.push(isSigningOut()))
  await logoutConsumer()
  stop()
  expect(heard).toEqual([true])
})

it('leaves the account alone that has signed in while the service was asked', async () => {
  app = openAccountApp({
    '/api/v1/auth/session': () => {
      getConsumerSession().clearSession({ notify: false })
      signInAs('ben')
      return {}
    },
  })
  signInAs('ana')
  await logoutConsumer()
  expect(getConsumerLoginIdentity()).toEqual({ userId: 'ben' })
})
