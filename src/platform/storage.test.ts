import { beforeEach, expect, it } from 'vitest'
import { createKeyValueStorage, createStorageKeyLister } from './storage'

const storage = createKeyValueStorage(() => localStorage)

beforeEach(() => localStorage.clear())

it.each([['123456789'], ['true'], [''], [7], [false], [{ id: '1', tags: ['雨'] }]])(
  'gives %j back as it was',
  (value) => {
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
