/*
 * Runs the secure token store against a posed phone shell. The cases cover what a failed write
 * puts in the log, which slot is read, and what happens without a shell.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createSecureNativeTokenStore } from './native-refresh-token-store'
import type { SecureSessionModule } from './shell'

function posePhone(module: Partial<SecureSessionModule>): void {
  const modules = { 'lumo-secure-session': module as SecureSessionModule }
  window.tavloShell = { ready: Promise.resolve(), modules }
}

// The last test relies on this: it needs a window without any shell.
afterEach(() => delete window.tavloShell)

// A numeric `code` wins. The text 'locked' is passed over for `errCode`, and a message is never
// quoted.
it.each([
  [{ code: -25308 }, '-25308'],
  [{ code: 'locked', errCode: '12' }, '12'],
  [{ message: 'refused secret-token' }, 'unknown'],
])('writes down that storing failed with %j, but never what', async (failure, code) => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  posePhone({ write: () => Promise.reject(failure) })
  await expect(createSecureNativeTokenStore().write('secret-token')).rejects.toBe(failure)
  const line = `native_secure_store_failure write ${code} at platform/native-refresh-token-store`
  // Comparing the whole list of calls also rules out a second line or an extra argument that holds
  // the token.
  expect(log.mock.calls).toEqual([[line]])
})

it('keeps the payment sandbox apart from the real session', async () => {
  posePhone({ read: async () => 'real', readSandbox: async () => 'sandbox' })
  expect(await createSecureNativeTokenStore({ usesSandboxSlot: true }).read()).toBe('sandbox')
  expect(await createSecureNativeTokenStore().read()).toBe('real')
})

it('fails, and forgets nothing silently, where there is no secure store', async () => {
  // The missing module is logged like any other failed write.
  vi.spyOn(console, 'error').mockReturnValue()
  await expect(createSecureNativeTokenStore().write('token')).rejects.toThrow('secure_store_unavailable')
})
