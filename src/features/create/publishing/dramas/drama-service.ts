/*
 * Reads and changes an owner's dramas over the API and turns replies and errors into a
 * DramaResult. Changes go through changeDrama, which also refreshes the cached lists, and each
 * caller then checks that the reply really confirms what it asked for. Revisions travel with the
 * changes, so they name the state the caller last saw. Input that can't be right is refused before
 * any request.
 */
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { chineseTextOr } from '@/lib/chinese-text'
import type { ReleaseSummary, WorkPublication } from '../../works/drama-publication'
import { invalidateWorksCache } from '../../works/invalidate-works-cache'
import { safeCountOrNull, unwrapData } from '../../works/record-readers'
import { decodeDramaWorkDetail, type DramaWorkDetail } from '../../works/work-lists'
import type { ReleasePreset } from '../release-presets'
import {
  mapDramaFailure,
  mapDramaWriteOutcome,
  mapSubmissionFailure,
  refuse,
  UNCONFIRMED,
  type DramaFailure,
  type DramaResult,
} from './drama-failures'

const UNREADABLE = '视频资料暂不可用'

/**
 * The id is encoded so that a slash in it can't alter the path. An empty action adds nothing: "d1"
 * with "submit" ends in "/d1/submit", without it in "/d1".
 */
export const dramaPath = (assetId: string, action = ''): string =>
  `/api/v1/dramas/${encodeURIComponent(assetId)}${action && `/${action}`}`

/** Sends a change. Once it went through, lists of dramas load again. */
export async function changeDrama(path: string, body: object, method = 'POST'): Promise<unknown> {
  const { data } = await getConsumerApiClient().request(path, { method, body: JSON.stringify(body) })
  // A request that throws never gets here, so the lists stay cached when a change is known or
  // feared to have failed.
  await invalidateWorksCache(['dramas'])
  return data
}

/** Reads a drama for its owner. */
export async function fetchOwnedDrama(assetId: string): Promise<DramaResult<DramaWorkDetail>> {
  try {
    const drama = decodeDramaWorkDetail((await getConsumerApiClient().request(dramaPath(assetId))).data)
    // The decoder's message is shown only if it suits a Chinese reader; otherwise the general one
    // takes its place.
    if (!drama.ok) return refuse(chineseTextOr(drama.message, UNREADABLE))
    return drama.data.assetId === assetId ? drama : refuse('视频资料标识不匹配，请重新进入')
  } catch (error) {
    // The status is kept beside the message because useOwnedDrama drops the drama on 401, 403 and
    // 404 but keeps it after other failures.
    const status = failureFacts(error).status
    return { ...mapDramaFailure(error, UNREADABLE), ...(status !== undefined && { status }) }
  }
}

export interface DramaMetadataChange {
  assetId: string
  expectedRevision: number
  title: string
  description: string
  /** Without it the drama stays visible to whom it was. */
  visibility?: string
  /**
   * Sent only together with a visibility; by itself it has no effect.
   */
  releasePreset?: ReleasePreset
}

/** Gives the new revision of the drama's details. */
export async function saveDramaMetadata(change: DramaMetadataChange): Promise<DramaResult<number>> {
  const { assetId, expectedRevision, title, description, visibility, releasePreset = 'public' } = change
  if (safeCountOrNull(expectedRevision) === null) return refuse('版本号不合法')
  const patch = { title, summary: description, ...(visibility && { visibility, release_preset: releasePreset }) }
  try {
    const body = { expected_revision: expectedRevision, patch }
    const reply = await changeDrama(dramaPath(assetId, 'metadata'), body, 'PATCH')
    const revision = safeCountOrNull(unwrapData(reply)?.revision)
    // The change went through, but without a valid revision the next save would have nothing to
    // build on, so the result counts as unconfirmed.
    return revision === null ? UNCONFIRMED : { ok: true, data: revision }
  } catch (error) {
    return mapDramaWriteOutcome(error, '保存失败，请稍后重试')
  }
}

export interface DramaSubmission {
  submissionId: string | null
  state: 'pending' | 'unknown'
}

export async function submitDramaForReview(draft: {
  assetId: string
  expectedDraftSequence: number
}): Promise<DramaResult<DramaSubmission>> {
  const { assetId, expectedDraftSequence } = draft
  if (safeCountOrNull(expectedDraftSequence) === null) return refuse('草稿版本不合法')
  try {
    const body = { expected_draft_sequence: expectedDraftSequence }
    const reply = unwrapData(await changeDrama(dramaPath(assetId, 'submit'), body))
    // A reply without this flag means that no review has taken up the submission, whatever state
    // it reports.
    if (reply?.moderationRequired !== true) return refuse('提交未被审核受理，请刷新后查看状态')
    const state = typeof reply.state === 'string' ? reply.state.trim() : ''
    const submissionId = typeof reply.submissionId === 'string' ? reply.submissionId : null
    // "queued" and "claimed" both mean waiting for a result. Any other state becomes "unknown",
    // though the submission still counts as made.
    return { ok: true, data: { submissionId, state: ['queued', 'claimed'].includes(state) ? 'pending' : 'unknown' } }
  } catch (error) {
    return mapSubmissionFailure(error)
  }
}

/**
 * Restoring and delisting need the revisions and capabilities of a publication, so the type keeps
 * out dramas that carry none.
 */
export type PublishedDrama = DramaWorkDetail & { publication: WorkPublication }

/** Puts the version online again that was approved before its author took the drama down. */
export async function restoreDramaRelease(drama: PublishedDrama): Promise<DramaResult<null>> {
  const { revision, suppressionRevision, currentApproved, capabilities, delistKind } = drama.publication
  // A drama taken down by anyone but its author is refused here, even if the server lists
  // canRestore.
  if (!currentApproved || !capabilities.canRestore || delistKind !== 'author') return refuse('当前视频暂不支持重新发布')
  const { releaseId, revision: releaseRevision } = currentApproved
  const body = { publicationRevision: revision, releaseId, releaseRevision, suppressionRevision }
  return changeRelease(dramaPath(drama.assetId, 'restore'), body, '重新发布结果待确认，请刷新详情核对', (reply) => {
    // Only a readable drama with the same id confirms the restoration.
    const restored = decodeDramaWorkDetail(reply)
    return restored.ok && restored.data.assetId === drama.assetId
  })
}

export async function delistDramaRelease({ publication }: PublishedDrama): Promise<DramaResult<null>> {
  const { online, capabilities } = publication
  if (!online || !capabilities.canDelist) return refuse('当前视频暂不支持下架')
  // The online release is what gets delisted, so its own revision is sent, not the publication's.
  const { releaseId, revision }: ReleaseSummary = online
  const body = { expectedRevision: revision, reasonCode: 'author_requested', reasonText: '作者主动下架' }
  const path = `/api/v1/releases/${encodeURIComponent(releaseId)}/delist`
  return changeRelease(path, body, '下架结果待确认，请刷新详情核对', (reply) => {
    const release = unwrapData(reply)
    // Both must fit: a reply about another release, or one whose lifecycle isn't "delisted",
    // leaves the result unconfirmed.
    return release?.releaseId === releaseId && release.lifecycle === 'delisted'
  })
}

/**
 * Shared by restoring and delisting, which differ in path, body and what they accept as proof. A
 * reply that fails confirms keeps outcomeUnknown from UNCONFIRMED and only changes its message,
 * since the request itself went through.
 */
async function changeRelease(
  path: string,
  body: object,
  unconfirmed: string,
  confirms: (reply: unknown) => boolean,
): Promise<DramaResult<null>> {
  try {
    const isConfirmed = confirms(await changeDrama(path, body))
    return isConfirmed ? { ok: true, data: null } : { ...UNCONFIRMED, message: unconfirmed }
  } catch (error) {
    return releaseFailureOf(error)
  }
}

function releaseFailureOf(error: unknown): DramaFailure {
  // A 409 means the release has moved on since it was read, so this is a conflict and not an open
  // outcome.
  if (failureFacts(error).status === 409) {
    return { ok: false, kind: 'conflict', message: '视频状态已变化，请刷新详情后重试' }
  }
  const message = '操作暂未确认，请刷新视频详情后核对'
  // The flag is added only when the error leaves the outcome open; otherwise the property is
  // absent, not false.
  return { ...refuse(message), ...(isOutcomeUnknown(error) && { outcomeUnknown: true }) }
}
