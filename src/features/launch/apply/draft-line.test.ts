/*
 * Checks that events told to a draft line at the same time are applied one after the other,
 * survive a restart, and are turned down when they come too late. `posePhone` keeps entries and
 * files in memory, and `start` builds new lines over the same storage, which is how a restart is
 * played.
 */
import { expect, it } from 'vitest'
import { createStorageKeyLister, createKeyValueStorage } from '@/platform/storage'
import type { CeremonyRecording } from './ceremony-recording'
import { createDraftLines } from './draft-line'
import { createCeremonyDraftStore } from './draft-store'

const take: CeremonyRecording = {
  savedFilePath: 'voice',
  durationMs: 9000,
  sizeBytes: 40_000,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
}

function posePhone() {
  const files = new Set(['voice'])
  // A function, because `memory` is only set further down and naming it directly here would throw.
  const storage = createStorageKeyLister(createKeyValueStorage(() => memory))
  const entries = new Map<string, string>()
  const memory: Storage = {
    getItem: (key) => entries.get(key) ?? null,
    setItem: (key, value) => void entries.set(key, value),
    removeItem: (key) => void entries.delete(key),
    key: (index) => [...entries.keys()][index] ?? null,
    clear: () => entries.clear(),
    get length() {
      return entries.size
    },
  }
  const fileStore = { deleteRecording: async (path: string) => void files.delete(path) }
  const start = () => createDraftLines((accountId) => createCeremonyDraftStore({ accountId, storage, fileStore }))
  return { files, start }
}

it('joins what two pages and a recorder tell at once, each its own, also after a restart', async () => {
  const { start } = posePhone()
  const lineOf = start()
  // Ids are trimmed, so both calls lead to one line with one queue.
  const [one, other] = [lineOf('lin', 'rain'), lineOf(' lin', 'rain')]
  // The last event is dropped by its own `counts`, so the words typed before it stay.
  await Promise.all([
    one.tell({ type: 'typed', fields: { creatorWords: '欢迎' } }),
    other.tell({ type: 'spoke', recording: take }),
    other.tell({ type: 'typed', fields: { selectedSlotId: 'friday' } }),
    one.tell({ type: 'typed', fields: { creatorWords: '欢迎来' } }),
    one.tell({ type: 'typed', fields: { creatorWords: '太晚' } }, () => false),
  ])
  const whole = { creatorWords: '欢迎来', selectedSlotId: 'friday', recording: take }
  expect(other.draft.value).toMatchObject(whole)
  // New lines begin with no draft, so an equal result must come from storage.
  expect(await start()('lin', 'rain').load()).toEqual(one.draft.value)
  expect(await lineOf('lin', 'snow').load()).toBeNull()
})

it('neither begins a draft by an answer nor deletes one that may have been sent, and drops a take that came too late', async () => {
  const { files, start } = posePhone()
  const line = start()('lin', 'rain')
  // Only typing, speaking or picking may begin a draft.
  expect(await line.tell({ type: 'refused' })).toBeNull()
  await line.tell({ type: 'typed', fields: { creatorWords: '欢迎' } })
  await line.tell({ type: 'sending', price: { policyVersion: 1, maximumPoints: 0 }, at: '2026-12-01T08:00:00.000Z' })
  expect(await line.discard()).toBeNull()
  expect(await line.tell({ type: 'spoke', recording: take })).toBeNull()
  // Polled, so the test doesn't depend on the file being gone the moment `tell` answers.
  await expect.poll(() => files.size).toBe(0)
  await line.markSubmitted('2026-07-01T08:00:00.000Z')
  expect(await line.load()).toBeNull()
})
