import { hashAccountKey } from '@/lib/account-key'
import { isObjectRecord } from '@/lib/object-record'
import { ageMs } from '@/platform/clock'
import { storage } from '@/platform/storage'
import type { DramaWorkDetail } from '../../works/work-lists'

/**
 * What was sent to change a drama, and may not have been answered. It is noted before the request leaves, and forgotten when
 * the request has surely failed or the drama shows what it did. Until then nothing else may change the drama.
 */
export interface PendingScope {
  accountId: string
  assetId: string
}

interface PendingFields {
  publish: { savedAtMs: number }
  metadata: { metadataRevision?: number }
  submit: { draftSequence?: number; submissionId?: string | null }
  restore: { publicationRevision?: number; releaseId?: string }
  delist: { publicationRevision?: number; releaseId?: string }
}
export type PendingDramaOperation = keyof PendingFields

const OTHERS: readonly PendingDramaOperation[] = ['metadata', 'submit', 'restore', 'delist']
/** Nothing that was sent so long ago is still on its way. */
const PUBLISH_ON_ITS_WAY_MS = 2 * 60_000

export const dramaPublicationPendingKey = ({ accountId, assetId }: PendingScope): string =>
  `lumo.drama-publication-pending.v1.${hashAccountKey(accountId)}.${encodeURIComponent(assetId)}`

/** Undefined: there is none. Null: nobody can tell. */
function readStored(scope: PendingScope): unknown {
  try {
    return storage.get(dramaPublicationPendingKey(scope))
  } catch {
    return null
  }
}

/** Also when storage can't be read: better one tap too few than two publications. */
export const hasPendingDramaOperation = (scope: PendingScope): boolean => readStored(scope) !== undefined

export function readPendingDramaOperation(scope: PendingScope): PendingDramaOperation | null {
  const stored = readStored(scope)
  if (stored === undefined) return null
  const operation = isObjectRecord(stored) ? stored.operation : undefined
  return OTHERS.find((known) => known === operation) ?? 'publish'
}

/** Without its note a change isn't sent. */
export function savePendingDramaOperation<Operation extends PendingDramaOperation>(
  scope: PendingScope,
  operation: Operation,
  fields: PendingFields[Operation],
): boolean {
  try {
    storage.set(dramaPublicationPendingKey(scope), { operation, ...fields })
    return true
  } catch {
    return false
  }
}

export function clearPendingDramaOperation(scope: PendingScope): void {
  try {
    storage.remove(dramaPublicationPendingKey(scope))
  } catch {
    // It goes with the next refresh.
  }
}

export const submissionIdOf = ({ publication, openSubmission }: DramaWorkDetail): string | null =>
  publication?.candidate?.submissionId ?? openSubmission?.submissionId ?? null

/** Whether the drama shows what the request has done. */
export function isPendingDramaOperationSettled(scope: PendingScope, drama: DramaWorkDetail): boolean {
  const stored = readStored(scope)
  if (!isObjectRecord(stored) || drama.assetId !== scope.assetId) return false
  const { publication } = drama
  const hasGrown = (now: number, name: string): boolean => typeof stored[name] === 'number' && now > stored[name]
  const isPublicationNewer = publication !== undefined && hasGrown(publication.revision, 'publicationRevision')
  switch (stored.operation) {
    case 'metadata':
      return stored.metadataRevision === undefined || hasGrown(drama.metadataRevision, 'metadataRevision')
    case 'submit': {
      const submissionId = submissionIdOf(drama)
      const isNewSubmission = Boolean(submissionId) && submissionId !== (stored.submissionId ?? null)
      return hasGrown(drama.draftSequence, 'draftSequence') || isNewSubmission
    }
    case 'restore':
      return isPublicationNewer || (publication?.online ? publication.online.releaseId === stored.releaseId : false)
    case 'delist':
      return isPublicationNewer || publication?.workStatus === 'delisted'
    default:
      return false
  }
}

/** A drama says that it is to be published, or was. */
export const showsPublication = ({ releaseMode, publishedReleaseId, workStatus }: DramaWorkDetail): boolean =>
  Boolean(releaseMode || publishedReleaseId) || workStatus === 'delisted'

function isPublishLost(scope: PendingScope, canPublish: boolean): boolean {
  const stored = readStored(scope)
  const savedAtMs = isObjectRecord(stored) && typeof stored.savedAtMs === 'number' ? stored.savedAtMs : 0
  return canPublish && ageMs(savedAtMs) > PUBLISH_ON_ITS_WAY_MS
}

/**
 * Forgets the noted operation when the drama, read just now, shows its outcome. After a refresh by its owner (`isForced`) it goes
 * in any case, except for a publication that may still be on its way.
 */
export function settlePendingDramaOperation(
  scope: PendingScope,
  drama: DramaWorkDetail,
  { isForced, canPublish }: { isForced: boolean; canPublish: boolean },
): void {
  const operation = readPendingDramaOperation(scope)
  if (!operation) return
  const isSettled =
    operation === 'publish'
      ? showsPublication(drama) || (isForced && isPublishLost(scope, canPublish))
      : isForced || isPendingDramaOperationSettled(scope, drama)
  if (isSettled) clearPendingDramaOperation(scope)
}

interface DramaChange {
  ended: Promise<void>
  isCurrent(): boolean
}
const changes = new Map<string, DramaChange>()

/** Saving and handing in go on when their editor is left. */
export const noteDramaChange = (assetId: string, change: DramaChange): void => void changes.set(assetId, change)

/** Waits for what the drama's owner has begun. Read before that, the drama would leave its outcome open. */
export async function dramaSettled(assetId: string): Promise<void> {
  const change = changes.get(assetId)
  if (change?.isCurrent()) await change.ended
}
