/*
 * Runs the journal store over a posed storage in memory. Reads and writes answer only after a
 * timer, so updates that overlapped would see the same old entry. Each test has entries of its
 * own, while the queue for each key belongs to the store's module.
 */
import { expect, it } from 'vitest'
import { createSerialJournalStore } from './serial-journal-store'

function poseStorage({ dropsWrites = false } = {}) {
  const entries = new Map<string, unknown>()
  const later = () => new Promise<void>((resolve) => setTimeout(resolve))
  return createSerialJournalStore(() => ({
    async read(key) {
      await later()
      return entries.get(key) ?? null
    },
    async write(key, value) {
      await later()
      // A dropped write still resolves, so only reading the entry back can reveal the loss.
      if (!dropsWrites) entries.set(key, value)
    },
    async remove(key) {
      if (!dropsWrites) entries.delete(key)
    },
  }))
}

it('shows the second of two updates what the first has written, also after one that failed', async () => {
  const journal = poseStorage()
  // Tells what it saw and stores one more: a missing entry gives 0 and stores 1, which the third
  // update then tells.
  const count = (stored: unknown) => ({ value: Number(stored ?? 0) + 1, result: Number(stored ?? 0) })
  const refuse = () => {
    throw new Error('refused')
  }
  // Nothing is awaited between the calls, so all three wait in one queue.
  const updates = [journal.update('a', count), journal.update('a', refuse), journal.update('a', count)]
  const outcomes = await Promise.allSettled(updates)
  expect(outcomes.map((outcome) => (outcome.status === 'fulfilled' ? outcome.value : 'failed'))).toEqual([
    0,
    'failed',
    1,
  ])
})

it('does not tell a change that the storage has dropped', async () => {
  const journal = poseStorage({ dropsWrites: true })
  await expect(journal.update('a', () => ({ value: 1, result: 'done' }))).rejects.toThrow('operation was not persisted')
})

it('clears an entry', async () => {
  const journal = poseStorage()
  await journal.update('a', () => ({ value: { id: 1 }, result: undefined }))
  expect(await journal.update('a', (stored) => ({ remove: true, result: stored }))).toEqual({ id: 1 })
  expect(await journal.update('a', (stored) => ({ result: stored }))).toBeNull()
})
