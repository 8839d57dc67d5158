/*
 * Runs the store against an in-memory phone whose storage can run full and outlives each start of
 * the app. Tests write through one store and often read through a second one, which shows what was
 * really stored and not just remembered. Damaged or foreign entries are planted as raw envelopes
 * before the store opens.
 */
import { expect, it } from 'vitest'
import { isObjectRecord } from '@/lib/object-record'
import type { KeyValueStorage } from '@/platform/storage'
import { createNamespacedStore } from './namespaced-store'

interface Note {
  id: string
  text: string
}

const isNote = (value: unknown): value is Note =>
  isObjectRecord(value) && typeof value.id === 'string' && typeof value.text === 'string'
const note = (id: string, text = id): Note => ({ id, text })

/** A phone's storage, which can run full. Each `open` is another start of the app. */
function openPhone(stored: Record<string, unknown> = {}) {
  // Values are held as JSON text, so each read gives a fresh object and nothing is shared by
  // reference between stores.
  const texts = new Map(Object.entries(stored).map(([key, value]) => [key, JSON.stringify(value)]))
  const phone = { isFull: false }
  const storage: KeyValueStorage = {
    get: <T>(key: string) => (texts.has(key) ? (JSON.parse(texts.get(key) ?? '') as T) : undefined),
    set(key, value) {
      // Only writing fails on a full phone; reading and removing go on.
      if (phone.isFull) throw new Error('full')
      texts.set(key, JSON.stringify(value))
    },
    remove: (key) => void texts.delete(key),
    keys: () => [...texts.keys()],
  }
  // Each call makes a store with its own memory over the same texts, so it also serves as a second
  // window.
  const open = (legacy: () => Note[] = () => []) =>
    createNamespacedStore<Note>({ namespace: 'notes', identity: ({ id }) => id, valid: isNote, legacy, storage })
  return { phone, open, keys: storage.keys, storage }
}

/**
 * A separate id lets the envelope disagree with the record inside it, and names the record when
 * that is null.
 */
const envelope = (owner: string, record: Note | null, id = record?.id) => ({ version: 1, owner, identity: id, record })

it('keeps the records of each owner over a restart, and removes them for good', () => {
  const { open, keys } = openPhone()
  const store = open()
  // This first read marks the import of the older list as done, so the removal below can erase the
  // key at once instead of leaving a null record.
  store.read('ana')
  store.put('ana', note('1/2'))
  store.put('ana', note('3'))
  store.put('bo', note('4'))
  store.remove('ana', '3')
  expect(open().read('ana')).toEqual({ records: [note('1/2')], readable: true, durable: true })
  // The slash is encoded in the key, while the record keeps '1/2' as its id.
  expect(keys().filter((key) => key.startsWith('notes:ana:entry:'))).toEqual(['notes:ana:entry:1%2F2'])
})

it('forgets what another window has removed, and nothing when all storage was cleared', () => {
  const { open, keys, storage } = openPhone()
  const store = open()
  store.put('ana', note('1'))
  store.put('ana', note('2'))
  store.read('ana')
  const other = open()
  other.read('ana')
  other.remove('ana', '1')
  store.put('ana', note('3'))
  // Removing rewrites the index from memory. The store must first notice that '1' has gone, or it
  // would list it again.
  store.remove('ana', '3')
  expect(store.read('ana').records).toEqual([note('2')])
  for (const key of keys()) storage.remove(key)
  // With the index gone too, a missing key no longer proves a removal, so memory keeps its record.
  expect(store.read('ana').records).toEqual([note('2')])
})

it('keeps what a full phone refused, and writes it later', () => {
  const { phone, open } = openPhone()
  const store = open()
  phone.isFull = true
  // putDurable leaves no trace when it fails, so '0' is absent from the reads below. put keeps '1'
  // in memory and marks it as unwritten.
  expect(store.putDurable('ana', note('0'))).toBe(false)
  expect(store.put('ana', note('1'))).toBe(true)
  expect(store.get('ana', '1')).toEqual(note('1'))
  expect(store.read('ana')).toMatchObject({ records: [note('1')], durable: false })
  phone.isFull = false
  store.flushEntry('ana', '1')
  expect(open().read('ana')).toEqual({ records: [note('1')], readable: true, durable: true })
})

it('takes over the older list once, without what was removed or changed since', () => {
  const { open } = openPhone()
  const store = open(() => [note('1'), note('2'), note('3')])
  // Both changes come before the first read, hence before the older list is taken over. The import
  // must skip ids that are already removed or set.
  store.remove('ana', '1')
  store.put('ana', note('2', 'newer'))
  expect(store.read('ana').records).toEqual([note('2', 'newer'), note('3')])
  // The stored marker keeps this list from being asked at all, so '4' never appears.
  const later = open(() => [note('1'), note('4')])
  expect(later.read('ana').records).toEqual([note('2', 'newer'), note('3')])
})

it('shows what is whole when the older list is not, and asks it again', () => {
  const { open } = openPhone({ 'notes:ana:entry:1': envelope('ana', note('1')) })
  let isBroken = true
  const store = open(() => {
    if (isBroken) throw new Error('broken')
    return [note('2')]
  })
  // A failed import doesn't stop the search by key, which finds '1'. The import counts as done
  // only after it has run through, so the next read tries it again.
  expect(store.read('ana')).toMatchObject({ records: [note('1')], readable: false })
  isBroken = false
  expect(store.read('ana')).toMatchObject({ records: [note('1'), note('2')], readable: true })
})

// The cases fail at different checks: the owner, the missing version, and a record whose own id is
// '5' under the key of '1'.
it.each([
  ['belongs to somebody else', envelope('bo', note('1'))],
  ['is damaged', { version: 1, record: { id: '1' } }],
  ['has another id', envelope('ana', note('5'), '1')],
])('never overwrites a record that %s', (_what, foreign) => {
  const { open, storage } = openPhone({ 'notes:ana:entry:1': foreign, 'notes:ana:entry:2': envelope('ana', note('2')) })
  const store = open()
  expect(store.read('ana')).toMatchObject({ records: [note('2')], readable: false })
  // True means accepted, not written. The write reads the old entry first and stops there, so the
  // new record lives in memory only and durable stays false.
  expect(store.put('ana', note('1', 'mine'))).toBe(true)
  expect(storage.get('notes:ana:entry:1')).toEqual(foreign)
  expect(store.get('ana', '1')).toEqual(note('1', 'mine'))
  expect(store.read('ana').durable).toBe(false)
})

it('finds its records when the index is damaged, and leaves the index alone', () => {
  const { open, storage } = openPhone({ 'notes:ana:entry:1': envelope('ana', note('1')), 'notes:ana:$index': 7 })
  const store = open()
  expect(store.read('ana')).toMatchObject({ records: [note('1')], readable: false })
  // The record can be found by its key, so the write counts as done without an index entry.
  expect(store.putDurable('ana', note('2'))).toBe(true)
  expect(storage.get('notes:ana:$index')).toBe(7)
})
