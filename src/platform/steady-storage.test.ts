/*
 * Runs a steady storage over a map that first refuses changes and then takes them, comparing what
 * callers see with what is stored.
 */
import { expect, it } from 'vitest'
import { createSteadyStorage } from './steady-storage'
import type { KeyValueStorage } from './storage'

it('remembers what a phone can neither write nor remove, and writes over it when there is room again', () => {
  const stored = new Map<string, unknown>([['old', 'before']])
  let isFull = true
  const refuse = (): void => {
    if (isFull) throw new Error('QuotaExceededError')
  }
  const phone: KeyValueStorage = {
    get: <T>(key: string) => stored.get(key) as T,
    set: (key, value) => (refuse(), void stored.set(key, value)),
    remove: (key) => (refuse(), void stored.delete(key)),
    keys: () => Array.from(stored.keys()),
  }
  const steady = createSteadyStorage(phone)
  steady.set('new', { chat: 1 })
  // The map still holds this key; only the remembered removal hides it from get and keys.
  steady.remove('old')
  expect([steady.get('new'), steady.get('old'), steady.keys()]).toEqual([{ chat: 1 }, undefined, ['new']])
  expect(stored).toEqual(new Map([['old', 'before']]))
  isFull = false
  // Setting the key again tries the phone anew, and success drops the remembered text.
  steady.set('new', { chat: 2 })
  expect([steady.get('new'), stored.get('new')]).toEqual([{ chat: 2 }, { chat: 2 }])
})
