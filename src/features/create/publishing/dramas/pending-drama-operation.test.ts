/*
 * Checks when the note of an unanswered change to a drama is dropped, and when it must stay. Most
 * cases store a note, let a decoded drama settle it, and then look whether it is gone. The rest
 * cover lost publications, other accounts and storage that can't be read.
 */
import { afterEach, expect, it, vi } from 'vitest'
import {
  approvedDrama,
  publishedDrama,
  sampleOwnedDrama,
  samplePublication,
} from '../../../../../tests/support/owned-drama'
import { storage } from '@/platform/storage'
import { decodeDramaWorkDetail } from '../../works/work-lists'
import {
  dramaPublicationPendingKey,
  hasPendingDramaOperation,
  readPendingDramaOperation,
  savePendingDramaOperation,
  settlePendingDramaOperation,
  type PendingDramaOperation,
} from './pending-drama-operation'

const scope = { accountId: 'lin', assetId: 'd1' }
const store = (value: unknown) => storage.set(dramaPublicationPendingKey(scope), value)

/** Whether the drama, as it is read now, frees itself. */
function isFreedBy(sent: object, { isForced = false, canPublish = true } = {}): boolean {
  const drama = decodeDramaWorkDetail(sent)
  if (!drama.ok) throw new Error(drama.message)
  settlePendingDramaOperation(scope, drama.data, { isForced, canPublish })
  return !hasPendingDramaOperation(scope)
}

afterEach(() => {
  vi.restoreAllMocks()
  window.localStorage.clear()
})

const openSubmission = { submissionId: 's1', versionId: 'v', state: 'queued', decision: null }
const offline = sampleOwnedDrama({ publication: samplePublication('delisted', { delistKind: 'author' }) })
// Each row gives the noted operation with its fields, the drama read later, and whether that
// settles it. Submission `s1` settles a note that knew of none, but not one that had already seen
// `s1`.
it.each<[PendingDramaOperation, object, object, boolean]>([
  ['metadata', { metadataRevision: 4 }, sampleOwnedDrama(), false],
  ['metadata', { metadataRevision: 3 }, sampleOwnedDrama(), true],
  ['metadata', {}, sampleOwnedDrama(), true],
  ['submit', { draftSequence: 2, submissionId: null }, sampleOwnedDrama(), false],
  ['submit', { draftSequence: 2, submissionId: null }, sampleOwnedDrama({ openSubmission }), true],
  ['submit', { draftSequence: 2, submissionId: 's1' }, sampleOwnedDrama({ openSubmission }), false],
  ['restore', { publicationRevision: 5, releaseId: 'r1' }, offline, false],
  ['restore', { publicationRevision: 6, releaseId: 'r1' }, publishedDrama(), true],
  ['delist', { publicationRevision: 6, releaseId: 'r1' }, publishedDrama(), false],
  ['delist', { publicationRevision: 6, releaseId: 'r1' }, offline, true],
  ['publish', {}, approvedDrama(), false],
  ['publish', {}, approvedDrama({ releaseMode: 'scheduled' }), true],
])('knows what became of "%s" with %j', (operation, fields, drama, isSettled) => {
  store({ operation, ...fields })
  expect(isFreedBy(drama)).toBe(isSettled)
})

it('never locks a drama for good when its publication was lost on the way', () => {
  // One minute is within the two that a publication may take, so even a forced refresh keeps the
  // note. At 130 seconds it goes, but only if the refresh is forced and the drama can be
  // published.
  savePendingDramaOperation(scope, 'publish', { savedAtMs: Date.now() - 60_000 })
  expect(isFreedBy(approvedDrama(), { isForced: true })).toBe(false)
  savePendingDramaOperation(scope, 'publish', { savedAtMs: Date.now() - 130_000 })
  expect(isFreedBy(approvedDrama())).toBe(false)
  expect(isFreedBy(approvedDrama(), { isForced: true, canPublish: false })).toBe(false)
  expect(isFreedBy(approvedDrama(), { isForced: true })).toBe(true)
  // A bare `true` names no operation, so it is read as a publication. It has no time either, which
  // counts as 0 and thus as long ago.
  store(true)
  expect([readPendingDramaOperation(scope), isFreedBy(approvedDrama(), { isForced: true })]).toEqual(['publish', true])
})

it('keeps accounts apart, and changes nothing while nobody can tell', () => {
  savePendingDramaOperation(scope, 'delist', {})
  expect(hasPendingDramaOperation({ ...scope, accountId: 'somebody' })).toBe(false)
  vi.spyOn(storage, 'get').mockImplementation(() => {
    throw new Error('locked')
  })
  // A failed read is not the same as no note: it counts as a pending publication, so that nothing
  // is sent twice.
  expect(readPendingDramaOperation({ ...scope, accountId: 'somebody' })).toBe('publish')
})
