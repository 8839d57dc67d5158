/*
 * Checks which tokens yield a user id, and that details remembered at a sign-in are given out only
 * while the held token names the same user.
 */
import { expect, it } from 'vitest'
import { createLoginIdentity, readTokenSubject } from './login-identity'
import { accessTokenOf } from '../../../tests/support/account-app'

it.each([
  ['a token of the service', accessTokenOf('ana'), 'ana'],
  ['a token of three parts', `${accessTokenOf('ana')}.more`, null],
  ['a token without its signature', accessTokenOf('ana').replace('signature', ''), null],
  ['a user id with a blank before it', accessTokenOf(' ana'), null],
  ['a text that is no token', 'not-a-token.signature', null],
  ['no token', undefined, null],
])('reads the user from %s', (_name, token, subject) => {
  expect(readTokenSubject(token)).toBe(subject)
})

it('uses the details of a sign-in only for the user whose they are', () => {
  let token: string | undefined = accessTokenOf('ana')
  // The getter runs at each `get()`, so assigning `token` below acts as a change of user.
  const identity = createLoginIdentity(() => token)
  identity.remember({ userId: ' ana ', defaultNickname: '林小满' })
  expect(identity.get()).toEqual({ userId: 'ana', defaultNickname: '林小满' })
  token = accessTokenOf('ben')
  expect(identity.get()).toEqual({ userId: 'ben' })
  token = accessTokenOf('ana')
  // A blank id trims to nothing and forgets the nickname, so only the id from the token is left.
  identity.remember({ userId: '  ' })
  expect(identity.get()).toEqual({ userId: 'ana' })
})
