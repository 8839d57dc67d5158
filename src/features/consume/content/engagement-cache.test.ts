/*
 * Checks which answer the engagement cache keeps when readings and changes overlap, and when it
 * forgets what it knew. Each test opens a fresh cache with two listeners and a session number.
 * Raising that number ends the session for the checks made before.
 */
import { expect, it, vi } from 'vitest'
import { createEngagementCache } from './engagement-cache'

/** A cache, and the session that its callers started under. */
function openCache() {
  const cache = createEngagementCache()
  const session = { number: 1 }
  const changes = vi.fn()
  const mutations = vi.fn()
  cache.subscribe(changes)
  cache.subscribeToMutations(mutations)
  // The number is remembered when the check is made, so the check turns false once the session's
  // number is raised.
  const inSession = () => {
    const { number } = session
    return () => session.number === number
  }
  return { cache, session, changes, mutations, inSession }
}

it('keeps a like that was set while an older page of the feed was still on its way', () => {
  const { cache, changes, inSession } = openCache()
  const accept = cache.beginRead(inSession())
  const commit = cache.begin('r1', 'like', inSession())
  // The change is still pending, so this reading is dropped. The same acceptor is refused after
  // the commit too, because its revision is older.
  accept('r1', 'like', false)
  commit?.(true)
  accept('r1', 'like', false)
  expect([cache.get('r1', 'like'), changes.mock.calls]).toEqual([true, [['r1', 'like', true]]])
  // This reading begins after the change has settled, so it may replace the value.
  cache.beginRead(inSession())('r1', 'like', false)
  expect(cache.get('r1', 'like')).toBe(false)
})

it('lets one change at a time settle what nobody knows, and no plain reading', () => {
  const { cache, changes, mutations, inSession } = openCache()
  cache.begin('r1', 'like', inSession())?.(null)
  // A value of null holds off readings, even newer ones, until a change or a "read" begun with
  // begin settles it.
  cache.beginRead(inSession())('r1', 'like', true)
  expect(cache.get('r1', 'like')).toBeNull()

  const settle = cache.begin('r1', 'like', inSession(), 'read')
  expect([cache.begin('r1', 'like', inSession()), cache.begin('r1', 'favorite', inSession())]).toEqual([
    null,
    expect.any(Function),
  ])
  settle?.(true)
  // The entry is no longer the pending one of this commit, so a second call does nothing.
  settle?.(false)
  // Listeners heard null and then true. Only the first was a mutation, as the second was begun as
  // a "read".
  expect([cache.get('r1', 'like'), changes.mock.calls.length, mutations.mock.calls.length]).toEqual([true, 2, 1])

  // Ending without a value brings back true and frees the key for the next change.
  cache.begin('r1', 'like', inSession())?.()
  expect([cache.get('r1', 'like'), cache.begin('r1', 'like', inSession())]).toEqual([true, expect.any(Function)])
})

it('knows nothing of the viewer before, whichever check the memory began with', () => {
  const { cache, session, inSession } = openCache()
  const page = { isShown: true }
  const accept = cache.beginRead(inSession())
  session.number += 1
  accept('r1', 'like', true)
  expect(cache.get('r1', 'like')).toBeUndefined()

  // The first check fails while the session goes on; what comes in then belongs to the session all the same.
  cache.beginRead(() => page.isShown)
  const acceptLate = cache.beginRead(inSession())
  page.isShown = false
  // The page's check now fails, so the memory is cleared and this reading's own check takes over
  // as the owner.
  acceptLate('r1', 'like', true)
  expect(cache.get('r1', 'like')).toBe(true)
  session.number += 1
  expect(cache.get('r1', 'like')).toBeUndefined()
})
