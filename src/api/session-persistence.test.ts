/*
 * Runs the persistence on top of the refresh-token store, with an in-memory backend at the bottom
 * that single tests override to fail or to be overtaken. What counts is what a later read finds
 * there, not only how a call ends. The saves and reads share one queue, and the tests on overtaken
 * sign-ins depend on its order.
 */
import { describe, expect, it, vi } from 'vitest'
import { createMemoryTokenStore, type TokenBackend } from '@/platform/native-refresh-token-store'
import { createRefreshTokenStore } from './refresh-token-store'
import { createSessionPersistence } from './session-persistence'

function openPersistence(backend: TokenBackend, onSaveFailure?: () => void) {
  const store = createRefreshTokenStore({ channel: 'native', backend })
  return createSessionPersistence({ channel: 'native', store, onSaveFailure })
}

const session = (refreshToken: string) => ({ accessToken: 'a', refreshToken })
/**
 * As `assertWanted` it never throws, so the save or read stays wanted to its end.
 */
const always = (): void => undefined

describe('a sign-in that is overtaken while it is stored', () => {
  // The flag flips only after the text is in memory, so `assertWanted` passes before the write and
  // throws after it, when the older token is already there.
  function saveOvertaken() {
    let isOvertaken = false
    const memory = createMemoryTokenStore()
    const write = async (text: string): Promise<void> => {
      await memory.write(text)
      isOvertaken = true
    }
    const persistence = openPersistence({ ...memory, write })
    const saving = persistence.save(session('older'), 'production', () => {
      if (isOvertaken) throw new Error('login_superseded')
    })
    // Wrapped, since one of the tests ignores the outcome and a bare rejection would then go
    // unhandled and fail the run.
    return { persistence, outcome: Promise.allSettled([saving]) }
  }

  it('leaves nothing behind', async () => {
    const { persistence, outcome } = saveOvertaken()
    expect(await outcome).toMatchObject([{ reason: new Error('login_superseded') }])
    expect(await persistence.read(always)).toBeUndefined()
  })

  it('leaves the token of the newer one alone', async () => {
    const { persistence } = saveOvertaken()
    // Queued while the older save is still under way. That one has to clean up within its own
    // turn; any later, it would delete 'newer'.
    await persistence.save(session('newer'), 'production', always)
    expect(await persistence.read(always)).toEqual({ lane: 'production', refreshToken: 'newer' })
  })
})

it('refuses a session that the phone cannot store, unless it may live in memory', async () => {
  const broken = { ...createMemoryTokenStore(), write: () => Promise.reject(new Error('full')) }
  await expect(openPersistence(broken).save(session('t'), 'production', always)).rejects.toThrow('full')
  const warn = vi.fn()
  await openPersistence(broken, warn).save(session('t'), 'production', always)
  expect(warn).toHaveBeenCalledOnce()
})

/**
 * With 'review' here, a lane that was really read differs from the 'production' that a bare token
 * is given.
 */
const stored = { version: 1, lane: 'review', refreshToken: 'abc-_9' }

it.each([
  ['a bare token', 'abc-_9', { lane: 'production', refreshToken: 'abc-_9' }],
  ['a record', JSON.stringify(stored), { lane: 'review', refreshToken: 'abc-_9' }],
  ['a record with a key too many', JSON.stringify({ ...stored, extra: 1 }), undefined],
  ['another version', JSON.stringify({ ...stored, version: 2 }), undefined],
  ['an unknown lane', JSON.stringify({ ...stored, lane: 'test' }), undefined],
  ['a token that is too long', 'a'.repeat(4097), undefined],
  ['something else', '{broken', undefined],
])('reads %s and clears what it cannot use', async (_name, text, expected) => {
  const backend = createMemoryTokenStore()
  await backend.write(text)
  expect(await openPersistence(backend).read(always)).toEqual(expected)
  // For a usable row this is the text itself, so reading must not rewrite a bare token as a
  // record; for the others it is undefined, so the backend must be empty.
  expect(await backend.read()).toBe(expected && text)
})
