/*
 * Checks that a hanging secure store blocks neither its callers nor the operations after it, and
 * that the web channel stores nothing. Fake timers stand in for the long waits.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryTokenStore, type TokenBackend } from '@/platform/native-refresh-token-store'
import { createRefreshTokenStore } from './refresh-token-store'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const forever = new Promise<never>(() => undefined)

it('gives up a write behind a phone that hangs, and skips it when its turn comes after all', async () => {
  let comeBack = (): void => undefined
  const written: string[] = []
  const backend: TokenBackend = {
    ...createMemoryTokenStore(),
    // The delete stays pending until the test calls `comeBack`, and holds up the queue meanwhile.
    delete: () => new Promise((resolve) => (comeBack = resolve)),
    write: async (text) => void written.push(text),
  }
  const store = createRefreshTokenStore({ channel: 'native', backend })
  const outcomes = Promise.allSettled([store.clear(), store.writeRefreshToken('late')])
  // Both calls count their 15 seconds from the start, so the write times out although it has never
  // had its turn.
  await vi.advanceTimersByTimeAsync(15_000)
  const timedOut = { status: 'rejected', reason: new Error('secure_store_timeout') }
  expect(await outcomes).toEqual([timedOut, timedOut])
  // The queue moves on to the write of "late", which finds its signal aborted and throws before it
  // reaches the backend.
  comeBack()
  await store.writeRefreshToken('next')
  expect(written).toEqual(['next'])
})

it('reads on after a read that hangs', async () => {
  const read = vi.fn().mockReturnValueOnce(forever).mockResolvedValueOnce('token')
  const backend = { ...createMemoryTokenStore(), read }
  const store = createRefreshTokenStore({ channel: 'native', backend })
  const outcomes = Promise.allSettled([store.readRefreshToken(), store.readRefreshToken()])
  // The first read gives up after its own 5 seconds and frees the queue, well within the 15
  // seconds that the second call may wait.
  await vi.advanceTimersByTimeAsync(5000)
  const timedOut = { status: 'rejected', reason: new Error('secure_store_read_timeout') }
  expect(await outcomes).toEqual([timedOut, { status: 'fulfilled', value: 'token' }])
})

it('keeps no token in a browser', async () => {
  const backend = createMemoryTokenStore()
  const store = createRefreshTokenStore({ channel: 'web', backend })
  expect(await store.writeRefreshToken('token')).toMatchObject({ reasonCode: 'h5_token_persist_forbidden' })
  // Asks the backend itself, to show that the refusal came before any write.
  expect(await backend.read()).toBeUndefined()
})
