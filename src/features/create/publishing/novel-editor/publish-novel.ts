/*
 * Takes a story from edited details to an outcome the editor can show. It first asks whether the
 * story is already published, in review or changed elsewhere, and stops there before anything is
 * written. Otherwise it saves the details and, if the chosen preset needs review, submits the
 * story. Failures of the save and of the submission go through one function, which turns server
 * codes into outcomes and, when the answer was lost, looks up what really happened.
 */
import * as v from 'valibot'
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, lenient } from '@/lib/decode'
import { chineseTextOr } from '@/lib/chinese-text'
import { readUntil } from '@/lib/read-until'
import { invalidateNovelCaches } from '../../stories/novel/invalidate-novel-caches'
import { fetchNovelPublication } from '../../stories/novel/novel-client'
import { releasePresetNeedsReview } from '../release-presets'
import { detailsOf, type KnownDetails } from './novel-details'
import { BODY_MISSING, TITLE_UNFIT } from './novel-publish-gate'
import { fetchNovelRecord, novelPath } from './novel-record'
import { writeDetails, type DetailsOrder } from './write-details'

export type PublishOutcome =
  /** "private": saved, and nobody else sees it. */
  | { kind: 'submitted' | 'private' | 'conflict' }
  /** Without an id its page can't be opened yet. */
  | { kind: 'published'; releaseId?: string }
  | { kind: 'failed'; message: string }

const PUBLISH_FAILED = '发布失败'
const NOT_HEARD = '暂时没有查到发布结果，请稍后核对'

const failed = (message: string): PublishOutcome => ({
  kind: 'failed',
  message: chineseTextOr(message, PUBLISH_FAILED),
})

/**
 * Saves the details and hands the story in. What is already published or in review is told, and not sent again. Never
 * rejects.
 */
export async function publishNovel(
  { novelId, details }: Omit<DetailsOrder, 'revision'>,
  known: KnownDetails,
): Promise<PublishOutcome> {
  const publication = await fetchNovelPublication(novelId)
  if (!publication.ok) return failed(publication.message)
  if (publication.data.state === 'published') return { kind: 'published', releaseId: publication.data.releaseId }
  const record = await fetchNovelRecord(novelId)
  if (!record.ok) return failed(record.message)
  const { draft, submission } = record.data
  if (submission) return { kind: 'submitted' }
  // Compares contents, not revisions: a story whose revision grew through a new cover still
  // passes. This must come before the write, which starts from the revision just read and so
  // wouldn't show that older change as a conflict.
  if (known.isForeign(detailsOf(draft))) return { kind: 'conflict' }
  // Only a null or undefined legacySummary falls back to the intro; an empty one is kept.
  const intro = draft.legacySummary ?? draft.intro
  const written = await writeDetails({ novelId, details, intro, revision: draft.metadataRevision }, known)
  if (written.kind === 'failed') return refusalOf(written.error, novelId)
  if (written.kind === 'conflict') return { kind: 'conflict' }
  // The details are already saved here. A preset without review ends as "private", with no
  // submission sent.
  return releasePresetNeedsReview(details.releasePreset) ? submit(novelId) : { kind: 'private' }
}

const replySchema = v.object({ moderationRequired: lenient(v.boolean()) })

async function submit(novelId: string): Promise<PublishOutcome> {
  // Read again after the save, so the sequence that is sent doesn't come from the record fetched
  // before it.
  const record = await fetchNovelRecord(novelId)
  if (!record.ok) return failed(record.message)
  const body = JSON.stringify({ expectedDraftSequence: record.data.draft.draftSequence })
  try {
    const { data } = await getConsumerApiClient().request(novelPath(novelId, '/submit'), { method: 'POST', body })
    await invalidateNovelCaches()
    // Only a true moderationRequired means review. False, missing or unreadable counts as
    // published, and then without a releaseId.
    return { kind: decodeOrNull(replySchema, data)?.moderationRequired ? 'submitted' : 'published' }
  } catch (error) {
    return refusalOf(error, novelId)
  }
}

async function refusalOf(error: unknown, novelId: string): Promise<PublishOutcome> {
  const facts = failureFacts(error)
  // The server's own code goes before the client's. Codes are matched by part and in lower case,
  // so a prefix or suffix around them does no harm.
  const code = (facts.serverCode ?? facts.code ?? '').toLowerCase()
  if (code.includes('novel_body_required')) return failed(BODY_MISSING)
  if (code.includes('novel_profile_incomplete')) return failed(TITLE_UNFIT)
  if (code.includes('already_published')) {
    return (await findPublished(novelId)) ?? failed('故事已发布，但发布详情暂不可用，请返回重试')
  }
  if (code.includes('submission_open')) return { kind: 'submitted' }
  // An error with a known outcome is final. Only an unknown one goes on to the search below, since
  // the server may have done the work although its answer never came.
  if (!isOutcomeUnknown(error)) return failed(error instanceof Error ? error.message : '')
  // Publication is asked first, and the submission only if there is none. Null means nothing found
  // yet, which lets readUntil try again; if it ends with null, the creator is told to check later.
  const find = async () => (await findPublished(novelId)) ?? (await findSubmitted(novelId))
  return (await readUntil(find, (outcome) => outcome !== null)) ?? failed(NOT_HEARD)
}

async function findPublished(novelId: string): Promise<PublishOutcome | null> {
  const publication = await fetchNovelPublication(novelId)
  if (!publication.ok || publication.data.state !== 'published') return null
  return { kind: 'published', releaseId: publication.data.releaseId }
}

async function findSubmitted(novelId: string): Promise<PublishOutcome | null> {
  const record = await fetchNovelRecord(novelId)
  return record.ok && record.data.submission ? { kind: 'submitted' } : null
}
