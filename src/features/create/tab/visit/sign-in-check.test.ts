/*
 * Tests how sign-in checks share their work and drop late results, with a restore whose outcome
 * the test settles by hand. `hasSession` stays false, so a check can only find a session through
 * that restore.
 */
import { expect, it, vi } from 'vitest'
import { useSessionAuthState } from './sign-in-check'

function openCheck() {
  let epoch = 1
  let finish: (outcome: { state: 'authenticated' | 'closure_pending' } | Error) => void = () => undefined
  const restore = vi.fn(
    () =>
      new Promise<{ state: 'authenticated' | 'closure_pending' }>((resolve, reject) => {
        finish = (outcome) => (outcome instanceof Error ? reject(outcome) : resolve(outcome))
      }),
  )
  const check = useSessionAuthState({
    hasSession: () => false,
    waitForStartup: async () => undefined,
    restore,
    isCurrent: (asked) => asked === epoch,
  })
  return {
    ...check,
    restore,
    nextVisit: () => ++epoch,
    async settle(outcome: { state: 'authenticated' | 'closure_pending' } | Error) {
      // The restore is called some promise steps after `ensure`. Until then `finish` is still the
      // empty function, and the outcome would be lost.
      await vi.waitFor(() => expect(restore).toHaveBeenCalled())
      finish(outcome)
    },
  }
}

it('restores the session once for everybody who asks, and tells only the newest visit', async () => {
  const check = openCheck()
  const [first, second] = [check.ensure(1), check.ensure(1)]
  await vi.waitFor(() => expect(check.restore).toHaveBeenCalled())
  const third = check.ensure(check.nextVisit())
  await check.settle({ state: 'authenticated' })
  // The first two share epoch 1 and one promise. The third raises `latest` to 2 in epoch 2, so the
  // earlier check gives false although the shared restore succeeded.
  expect(await Promise.all([first, second, third])).toEqual([false, false, true])
  expect(check.restore).toHaveBeenCalledOnce()
  expect(check.state.value).toBe('authenticated')
})

it('stays signed out when somebody signs out while the session is restored', async () => {
  const check = openCheck()
  const result = check.ensure(1)
  await vi.waitFor(() => expect(check.restore).toHaveBeenCalled())
  // This raises `latest`, so the waiting check finds itself outdated and leaves `anonymous` in
  // place.
  check.invalidate()
  await check.settle({ state: 'authenticated' })
  expect(await result).toBe(false)
  expect(check.state.value).toBe('anonymous')
})

it.each([
  [{ state: 'closure_pending' } as const, 'closure_pending'],
  [new Error('storage'), 'retryable'],
])('gives no session for %o', async (outcome, state) => {
  const check = openCheck()
  const result = check.ensure(1)
  await check.settle(outcome)
  expect(await result).toBe(false)
  expect(check.state.value).toBe(state)
})
