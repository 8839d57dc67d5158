/*
 * Checks how a visitor keeps, replaces and pins its id, over a Map in place of the phone's
 * storage. openVisitor seeds that Map, can make writing fail, and adds stored(), so a test can
 * compare the id in use with the stored one.
 */
import { expect, it } from 'vitest'
import { createPlaybackVisitor } from './visitor-id'

const KEY = 'lumo.playback-analytics.visitor-id'
const KEPT = '0f8fad5b-d9cb-469f-a165-70867728950e'
const guest = { authenticated: false, isCurrent: () => true }

function openVisitor(stored: unknown, isFull = false) {
  const values = new Map([[KEY, stored]])
  const visitor = createPlaybackVisitor({
    get: <T>(key: string) => values.get(key) as T,
    set(key, value) {
      if (isFull) throw new Error('full')
      values.set(key, value)
    },
  })
  return { ...visitor, stored: () => values.get(KEY) }
}

it.each([
  ['keeps the id of this phone', KEPT, true],
  ['keeps it in capital letters', KEPT.toUpperCase(), true],
  ['replaces an id of another form', '0f8fad5b-d9cb-169f-a165-70867728950e', false],
  ['replaces what is no id', { id: KEPT }, false],
  ['makes one on the first start', undefined, false],
])('%s', (_name, stored, isKept) => {
  const visitor = openVisitor(stored)
  const id = visitor.idOf(guest)
  expect(id === stored).toBe(isKept)
  // A kept id is not written again, so the store still holds the seed, capitals included; a new
  // one must be stored and come back on the second call.
  expect([id, visitor.idOf(guest)]).toEqual([visitor.stored(), id])
})

it('stays with the old id when the new one can not be stored', () => {
  const visitor = openVisitor(KEPT, true)
  expect([visitor.reset(), visitor.idOf(guest), visitor.resetCount()]).toEqual([false, KEPT, 0])
})

it('leaves a signed-in viewer the id that the session began with', () => {
  const visitor = openVisitor(KEPT)
  let isSignedIn = true
  const user = { authenticated: true, isCurrent: () => isSignedIn }
  visitor.idOf(user)
  visitor.reset()
  expect(visitor.idOf(user)).toBe(KEPT)
  isSignedIn = false
  // The pin ended with its session, so a new one is made from the id that reset had stored.
  expect(visitor.idOf({ authenticated: true, isCurrent: () => true })).toBe(visitor.stored())
})
