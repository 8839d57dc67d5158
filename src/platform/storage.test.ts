/*
 * Runs the key-value storage over the browser's localStorage for the way values are turned into
 * text and back, and over a small in-memory storage for what happens when room runs out. The small
 * one counts the letters of the values but not of the keys, so the text lengths below decide which
 * write overflows.
 */
import { beforeEach, expect, it } from 'vitest'
import { BEGUN_LAST_KEY } from './sparable-keys'
import { createKeyValueStorage, createStorageKeyLister } from './storage'

const storage = createKeyValueStorage(() => localStorage)

beforeEach(() => localStorage.clear())

it.each([['123456789'], ['true'], [''], [7], [false], [{ id: '1', tags: ['雨'] }]])(
  'gives %j back as it was',
  (value) => {
    // Stored as JSON, the text 123456789 keeps its quotes and so doesn't come back as a number.
    storage.set('key', value)
    expect(storage.get('key')).toEqual(value)
  },
)

it('gives texts that somebody else wrote as they stand', () => {
  localStorage.setItem('key', 'plain text')
  expect(storage.get('key')).toBe('plain text')
})

it('tells a missing key from a storage that fails', async () => {
  const blocked = createKeyValueStorage(() => {
    throw new Error('storage is switched off')
  })
  expect(await createStorageKeyLister(storage).read('nothing')).toBeNull()
  await expect(createStorageKeyLister(blocked).read('nothing')).rejects.toThrow('switched off')
})

/** A storage with room for so many letters. */
function createSmallStorage(room: number): Storage {
  const entries = new Map<string, string>()
  return {
    get length() {
      return entries.size
    },
    key: (index) => [...entries.keys()][index] ?? null,
    getItem: (key) => entries.get(key) ?? null,
    setItem(key, text) {
      // The old text under the same key doesn't count, since the new one replaces it.
      const others = [...entries].filter(([other]) => other !== key)
      const used = others.reduce((sum, [, stored]) => sum + stored.length, 0)
      // The name must contain "quota", or the storage rethrows without sparing anything. Throwing
      // before the write keeps the old value.
      if (used + text.length > room) throw new DOMException('full', 'QuotaExceededError')
      entries.set(key, text)
    },
    removeItem: (key) => void entries.delete(key),
    clear: () => entries.clear(),
  }
}

it('keeps what a user made in place of cached pages: first the expired ones, then the oldest', () => {
  const small = createKeyValueStorage(() => shelf)
  const shelf = createSmallStorage(400)
  const now = Date.now()
  const cache = (name: string, ageMs: number, ttl: number) =>
    small.set(`lumo.cache.${name}`, { v: 1, t: now - ageMs, ttl, data: 'x'.repeat(40) })
  small.set('lumo.cache.premiere-ceremony.draft.p1', 'recording')
  cache('new', 10, 100_000)
  cache('old', 5000, 100_000)
  cache('expired', 100, 50)
  // The four entries take 271 letters and the draft 172 with its quotes: 443 of 400. Without the
  // expired page it is 359.
  small.set('draft', 'd'.repeat(170))
  expect(small.keys()).toEqual(['lumo.cache.premiere-ceremony.draft.p1', 'lumo.cache.new', 'lumo.cache.old', 'draft'])
  small.set('draft', 'd'.repeat(250))
  expect(small.keys()).toEqual(['lumo.cache.premiere-ceremony.draft.p1', 'lumo.cache.new', 'draft'])
  // 502 letters can't fit even alone, so the last page is given up in vain and the old draft
  // stays.
  expect(() => small.set('draft', 'd'.repeat(500))).toThrow('full')
  expect([small.get('draft'), small.keys()]).toEqual([
    'd'.repeat(250),
    ['lumo.cache.premiere-ceremony.draft.p1', 'draft'],
  ])
})

it('gives up what nobody needs before any page, but no number by which something is still reported', () => {
  const small = createKeyValueStorage(() => shelf)
  const shelf = createSmallStorage(300)
  const page = { v: 1, t: Date.now() - 10, ttl: 100_000, data: 'x'.repeat(40) }
  const numberOf = (episode: string): string => `lumo.playback.progress.sequence.rain.${episode}`
  small.set('lumo.cache.feed', page)
  small.set('lumo.cache.old', { ...page, ttl: 1 })
  for (const key of ['lumo.reader.scroll.novel:s1:c1', numberOf('e1'), numberOf('e2')]) small.set(key, '7')
  small.set(BEGUN_LAST_KEY, [numberOf('e2')])
  // 223 letters are taken and 152 are wanted. The expired page, the scroll position and the number
  // of e1 go in one portion, which leaves 286 of 300.
  small.set('draft', 'd'.repeat(150))
  expect(small.keys()).toEqual(['lumo.cache.feed', numberOf('e2'), BEGUN_LAST_KEY, 'draft'])
  small.set('draft', 'd'.repeat(220))
  expect(small.keys()).toEqual([numberOf('e2'), BEGUN_LAST_KEY, 'draft'])
})
