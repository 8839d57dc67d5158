/*
 * Checks that the default nickname follows the signed-in person while one page stays open. It
 * opens the page for one account, signs in another and waits for the new name.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../tests/support/page-setup'
import { useDefaultNickname } from './default-nickname'
import { rememberConsumerLoginIdentity } from './login-identity'

let app: AccountApp
let defaultNickname: string

beforeEach(() => {
  // Reads the variable with each request, so that signIn can change the answer of an app already
  // open.
  app = openAccountApp({ '/api/v1/auth/me': () => ({ data: { defaultNickname } }) })
})
afterEach(() => {
  closePageSetups()
  app.close()
})

function signIn(userId: string, nickname: string): void {
  defaultNickname = nickname
  rememberConsumerLoginIdentity({ userId, defaultNickname: nickname })
  signInAs(userId)
}

it('names whoever is signed in, also when that changes while the page is open', async () => {
  signIn('ana', '林小满')
  const { result: nickname } = openPageSetup(useDefaultNickname)
  expect(nickname.value).toBe('林小满')
  signIn('ben', '陈默')
  await vi.waitFor(() => expect(nickname.value).toBe('陈默'))
})
