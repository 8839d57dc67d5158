/*
 * Sends a story's details as a PATCH that names the revision it starts from, and reads the record
 * back when the server refuses or the outcome is unknown. send() turns whatever is thrown into an
 * outcome, deliver() decides from the copy on the server whether to report or try once more, and
 * writeDetails() keeps the known details and the caches in step.
 */
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import { readUntil } from '@/lib/read-until'
import { invalidateNovelCaches } from '../../stories/novel/invalidate-novel-caches'
import { releasePresetVisibility } from '../release-presets'
import { detailsOf, isSameNovel, type KnownDetails, type NovelDetails } from './novel-details'
import { fetchNovelRecord, novelPath } from './novel-record'

export interface DetailsOrder {
  novelId: string
  /** The revision that the details start from. */
  revision: number
  details: NovelDetails
  intro?: string
}

export type DetailsOutcome =
  | { kind: 'written' | 'conflict'; revision: number }
  | { kind: 'failed'; message: string; error: unknown }

/** Saves a story's details, unless somebody has changed them elsewhere: then nothing is overwritten. Never rejects. */
export async function writeDetails(order: DetailsOrder, known: KnownDetails): Promise<DetailsOutcome> {
  // Noted before the request leaves, so it is on record even if the answer gets lost. settle()
  // follows only when the write is certain.
  known.send(order.details)
  const outcome = await deliver(order, known)
  if (outcome.kind !== 'written') return outcome
  known.settle(order.details)
  await invalidateNovelCaches()
  return outcome
}

async function deliver(order: DetailsOrder, known: KnownDetails): Promise<DetailsOutcome> {
  const first = await send(order, known)
  if (first.kind !== 'failed') return first
  const isRefused = isConflict(first.error)
  if (!isRefused && !isOutcomeUnknown(first.error)) return first
  // After a refusal the first answer will do. After an unknown outcome, reading goes on until the
  // server's copy matches the order or a read fails.
  const record = await readUntil(
    () => fetchNovelRecord(order.novelId),
    (answer) => isRefused || !answer.ok || isSameNovel(detailsOf(answer.data.draft), order.details),
  )
  if (!record.ok) return isRefused ? first : { ...first, message: '还不知道有没有保存，请稍后重试' }
  const { draft } = record.data
  const { metadataRevision: revision } = draft
  const copy = detailsOf(draft)
  // The answer was lost, not the save.
  if (isSameNovel(copy, order.details)) return { kind: 'written', revision }
  if (known.isForeign(copy)) return { kind: 'conflict', revision }
  if (!isRefused) return first
  // Refused, yet the copy isn't foreign: the same details go out once more from the revision just
  // read. An order from 4 that finds the record at 6 now expects 6.
  const second = await send({ ...order, revision }, known)
  return second.kind === 'failed' && isConflict(second.error) ? { kind: 'conflict', revision } : second
}

async function send(
  { novelId, revision: expectedRevision, details, intro }: DetailsOrder,
  known: KnownDetails,
): Promise<DetailsOutcome> {
  const { releasePreset, isToldAnew, ...texts } = details
  // Readers whom only newer versions know stay, until their author chooses others.
  const isKept = releasePreset === 'other' || (isToldAnew && known.isForSameReaders(details))
  const audience = { visibility: releasePresetVisibility(releasePreset), release_preset: releasePreset }
  // An undefined intro is dropped by JSON.stringify, so the patch doesn't mention it.
  const patch = { ...texts, intro, ...(!isKept && audience) }
  try {
    const body = JSON.stringify({ expectedRevision, patch })
    const { data } = await getConsumerApiClient().request(novelPath(novelId, '/metadata'), { method: 'PATCH', body })
    const revision = isObjectRecord(data) && typeof data.revision === 'number' ? data.revision : expectedRevision
    // Starting from 4, only an answer of 5 counts as written. An answer without a numeric revision
    // falls back to 4 and so counts as a conflict.
    return { kind: revision === expectedRevision + 1 ? 'written' : 'conflict', revision }
  } catch (error) {
    return { kind: 'failed', message: error instanceof Error ? error.message : '', error }
  }
}

function isConflict(error: unknown): boolean {
  const { status, serverCode, code = '' } = failureFacts(error)
  return status === 409 || /conflict/i.test(serverCode ?? code)
}
