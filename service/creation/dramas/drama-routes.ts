/*
 * Answers the calls with which authors list, edit, submit, publish, take down and restore their
 * finished dramas, and a dev call that shifts the timing. Each author's request passes
 * `inCreation`, finds the drama among that account's own and changes it in place, so later
 * requests see the result. Counters guard the changes: callers send the number they last saw, and
 * a mismatch is refused with 409 before anything is written. The way to the public has a fixed
 * order: a submission, its approval, a bound home preview, then the release.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { resolveReleasePreset } from '@/features/create/publishing/release-presets'
import { episodesOf } from '../../catalogue/videos'
import { countsOf } from '../../catalogue/cards'
import { signMediaAddress } from '../../media-addresses'
import { eligibilityOf } from '../../premieres/applications/own-premieres'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, type CreationCall } from '../creation-call'
import { creationOf } from '../creation-world'
import { addSampleChats } from '../sample-chats'
import { dramasOf, dramaWorldOf, requireDrama } from './dramas'
import {
  capabilitiesOf,
  describePublication,
  goOnline,
  isInReview,
  statusOf,
  versionOf,
  type FinishedDrama,
} from './finished-drama'

const DRAMA = '/api/v1/dramas/:assetId'
/**
 * At pace 1. The pace multiplies it, so 0.5 means ten seconds and 0 means that the decision is due
 * at once.
 */
const REVIEW_TAKES_MS = 20_000

/**
 * Finds the drama under the account's id before the handler runs, so handlers needn't check the
 * owner themselves.
 */
const inDrama = (answer: (drama: FinishedDrama, call: CreationCall) => Response) =>
  inCreation((call) => {
    const assetId = decodeURIComponent(call.params.assetId ?? '')
    return answer(requireDrama(call.creation, call.account.userId, assetId), call)
  })

const episodeIdsOf = ({ work }: FinishedDrama): string[] => episodesOf(work).map(({ episodeId }) => episodeId)

function describeDrama(drama: FinishedDrama, { world }: CreationCall) {
  const { assetId, draftSequence, metadataRevision, work, title, intro, tags, releasePreset, candidate } = drama
  const { cover, coverCandidate, homePreviewBinding, isOnline, publishAtMs, delisting, approved } = drama
  const episodeIds = episodeIdsOf(drama)
  // A drama without episodes gets '' as the episode of its home preview.
  const [first = ''] = episodeIds
  const { likeCount, playCount } = countsOf(world, work)
  // An early drama tells its release by `workStatus` and only while online; the others carry a
  // `publication` instead. Spreading `false` adds no field. `releaseMode` is 'scheduled' also for
  // a drama that is online or was taken down, not just for one that waits. The counts read 0 while
  // it is offline.
  return {
    assetId,
    draftSequence,
    metadataRevision,
    episodeIds,
    metadata: { title, summary: intro, tags },
    visibility: releasePreset === 'private' ? 'private_draft' : 'public_candidate',
    releasePreset,
    coverUrl: cover?.url ?? null,
    coverMediaId: cover?.mediaId ?? null,
    coverSource: cover?.source ?? '',
    coverCandidateUrl: coverCandidate?.url ?? null,
    coverCandidateMediaId: coverCandidate?.mediaId ?? null,
    openSubmission:
      candidate && isInReview(drama)
        ? {
            submissionId: candidate.submissionId,
            versionId: candidate.version.versionId,
            state: 'queued',
            decision: null,
          }
        : null,
    releaseMode: isOnline || delisting || publishAtMs !== null ? 'scheduled' : null,
    premiereEligibility: { eligible: capabilitiesOf(drama).canPremiere },
    premiereEntered: eligibilityOf(world, drama) === 'drama_premiere_active',
    filingNumber: work.filingNumber ?? null,
    homePreviews: [{ episodeId: first, previewMediaId: `${work.releaseId}-preview`, revision: 1, state: 'ready' }],
    homePreviewBinding,
    stats: isOnline ? { likeCount, playCount } : { likeCount: 0, playCount: 0 },
    ...(!drama.isEarly && { publication: describePublication(drama) }),
    ...(drama.isEarly &&
      isOnline && {
        workStatus: 'published',
        publishedReleaseId: approved?.releaseId,
        publishedVersionId: approved?.versionId,
      }),
  }
}

/**
 * The fields are in snake case, unlike the bodies of the other calls here. Unknown fields are
 * dropped without an error.
 */
const metadataSchema = v.object({
  expected_revision: v.number(),
  patch: v.object({
    title: v.string(),
    summary: v.string(),
    visibility: v.optional(v.string()),
    release_preset: v.optional(v.string()),
  }),
})

/**
 * An open submission is asked about first, so that it gets its own code and not
 * 'already_approved'.
 */
function checkEditable(drama: FinishedDrama): void {
  if (isInReview(drama)) throw new Refusal(409, 'submission_open')
  if (!capabilitiesOf(drama).canEdit) throw new Refusal(409, 'already_approved')
}

function saveMetadata(drama: FinishedDrama, { body }: CreationCall): Response {
  const order = v.safeParse(metadataSchema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { expected_revision: expected, patch } = order.output
  checkEditable(drama)
  // Two editors who both loaded revision 4 can't overwrite each other: the first save makes it 5,
  // and the second one, still expecting 4, is refused.
  if (expected !== drama.metadataRevision) throw new Refusal(409, 'version_conflict')
  drama.title = patch.title.trim()
  drama.intro = patch.summary.trim()
  // The preset changes only when a visibility is sent; a `release_preset` alone leaves it as it
  // was.
  if (patch.visibility) {
    drama.releasePreset = resolveReleasePreset({ releasePreset: patch.release_preset, visibility: patch.visibility })
  }
  drama.metadataRevision += 1
  return success({ revision: drama.metadataRevision })
}

function submit(drama: FinishedDrama, { body, creation }: CreationCall): Response {
  checkEditable(drama)
  // Compares the draft's sequence, not the metadata's revision, so saving a title doesn't
  // invalidate a submission.
  if (body.expected_draft_sequence !== drama.draftSequence) throw new Refusal(409, 'version_conflict')
  // Both texts are trimmed when they are saved through the metadata call, so spaces at the ends
  // don't help to reach 2 and 20.
  if (drama.title.length < 2 || drama.intro.length < 20) throw new Refusal(422, 'drama_profile_incomplete')
  if (!capabilitiesOf(drama).canSubmit) throw new Refusal(409, 'already_approved')
  const submissionId = `submission-${randomUUID()}`
  // Versions count on from the last candidate, or else from the approved one. With an approved
  // revision 2 and no candidate the new one is 3; the very first is 1.
  const last = drama.candidate?.version ?? drama.approved
  const version = versionOf(drama, (last?.revision ?? 0) + 1)
  // Only the time of the decision is stored here; no timer is started.
  const decidedAtMs = Date.now() + REVIEW_TAKES_MS * creation.pace
  drama.candidate = { submissionId, version, state: 'queued', reason: null, decidedAtMs }
  drama.revision += 1
  return success({ moderationRequired: true, state: 'queued', submissionId })
}

function bindHomePreview(drama: FinishedDrama, { body }: CreationCall): Response {
  // A drama without a binding counts as revision 0, so the first call has to expect 0 and gets
  // back 1.
  const revision = drama.homePreviewBinding?.revision ?? 0
  if (body.expectedRevision !== revision) throw new Refusal(409, 'binding_revision_conflict')
  // Looks the id up among the drama's own episodes, which also turns a body field of unknown type
  // into a string.
  const episodeId = episodeIdsOf(drama).find((known) => known === body.episodeId)
  if (!episodeId) throw new Refusal(422, 'home_preview_missing')
  drama.homePreviewBinding = { episodeId, state: 'active', revision: revision + 1 }
  return success(drama.homePreviewBinding)
}

function setReleaseMode(drama: FinishedDrama, { body }: CreationCall): Response {
  // Once online, taken down or planned, a drama can't get a release mode again. One that was taken
  // down comes back through `restore`.
  if (drama.isOnline || drama.delisting || drama.publishAtMs !== null) throw new Refusal(409, 'release_mode_locked')
  if (statusOf(drama) !== 'approved') throw new Refusal(409, 'drama_not_eligible')
  if (!drama.homePreviewBinding) throw new Refusal(409, 'home_preview_binding_required')
  // Anything but a string, a missing field included, means now.
  const publishAt = typeof body.publishAt === 'string' ? body.publishAt : null
  const atMs = publishAt === null ? Date.now() : Date.parse(publishAt)
  // Written as a negation so that a date that can't be parsed is refused too: Date.parse gives
  // NaN, and NaN > now is false.
  if (publishAt !== null && !(atMs > Date.now())) throw new Refusal(422, 'invalid_publish_at')
  if (publishAt === null) goOnline(drama, atMs)
  else Object.assign(drama, { publishAtMs: atMs, revision: drama.revision + 1 })
  // The mode is the same for both cases; only a `publishAt` of null tells that the drama went
  // online at once.
  return success({ assetId: drama.assetId, releaseMode: 'scheduled', publishAt })
}

function restore(drama: FinishedDrama, call: CreationCall): Response {
  const { publicationRevision, releaseId, releaseRevision, suppressionRevision } = call.body
  // All four values must match what the author last saw. If the drama was changed, approved anew
  // or taken down again since then, one of them differs and the old request is refused.
  const isSame =
    publicationRevision === drama.revision &&
    releaseId === drama.approved?.releaseId &&
    releaseRevision === drama.approved?.revision &&
    suppressionRevision === drama.suppressionRevision
  if (!isSame || !capabilitiesOf(drama).canRestore) throw new Refusal(409, 'version_conflict')
  // Has to come before the description, so that the answer shows the drama as restored.
  goOnline(drama, Date.now())
  return success(describeDrama(drama, call))
}

/**
 * Addressed by the release and not by the asset, so it can't use `inDrama` and searches the
 * account's dramas itself. Somebody else's release is therefore simply not found.
 */
const delist = inCreation(({ creation, account, params, body }) => {
  const releaseId = decodeURIComponent(params.releaseId ?? '')
  const drama = dramasOf(creation, account.userId).find(({ work }) => work.releaseId === releaseId)
  if (!drama) throw new Refusal(404, 'release_not_found', '作品不存在或已下架')
  // Expects the revision of the approved version, not that of the drama, which also counts
  // submissions and planned releases.
  if (!drama.isOnline || body.expectedRevision !== drama.approved?.revision) throw new Refusal(409, 'version_conflict')
  drama.isOnline = false
  drama.delisting = { kind: 'author', reason: null }
  // `restore` has to send this number, so a request made for an earlier takedown doesn't undo a
  // later one.
  drama.suppressionRevision += 1
  drama.revision += 1
  return success({ releaseId, lifecycle: 'delisted' })
})

function leaseEpisode(drama: FinishedDrama, { params, creation }: CreationCall): Response {
  const episode = episodesOf(drama.work).find(({ episodeId }) => episodeId === params.episodeId)
  if (!episode) throw new Refusal(404, 'episode_not_found', '这一集不存在')
  const { episodeId, mediaId } = episode
  // One moment serves `expiresAt` and both signed addresses, so the player is told exactly the
  // time that the addresses carry.
  const untilMs = Date.now() + dramaWorldOf(creation).leaseMs
  return success({
    assetId: drama.assetId,
    episodeId,
    mediaId,
    generation: 1,
    expiresAt: new Date(untilMs).toISOString(),
    sources: [
      { protocol: 'hls', url: signMediaAddress(`/videos/${mediaId}/540p.m3u8`, untilMs) },
      { protocol: 'mp4', url: signMediaAddress(`/videos/${mediaId}/540p.mp4`, untilMs) },
    ],
  })
}

export const dramaRoutes: Routes = {
  'GET /api/v1/dramas': inCreation((call) => {
    const own = dramasOf(call.creation, call.account.userId)
    return success({ items: own.map((drama) => describeDrama(drama, call)) })
  }),
  [`GET ${DRAMA}`]: inDrama((drama, call) => success(describeDrama(drama, call))),
  [`PATCH ${DRAMA}/metadata`]: inDrama(saveMetadata),
  [`POST ${DRAMA}/submit`]: inDrama(submit),
  [`POST ${DRAMA}/home-preview-binding`]: inDrama(bindHomePreview),
  [`POST ${DRAMA}/release-mode`]: inDrama(setReleaseMode),
  [`POST ${DRAMA}/restore`]: inDrama(restore),
  [`GET ${DRAMA}/episodes/:episodeId/preview`]: inDrama(leaseEpisode),
  'POST /api/v1/releases/:releaseId/delist': delist,
}

/**
 * Strict, so that a misspelt field gives a 400 and doesn't pass as an order that does nothing.
 */
const orderSchema = v.strictObject({
  /** How long the next leases of episodes last. */
  leaseSeconds: v.optional(v.pipe(v.number(), v.minValue(1))),
  /** Puts a drama online when its time comes, which is now. */
  publishNow: v.optional(v.string()),
})

export const dramaTools: Routes = {
  'POST /dev/dramas': ({ world, body }) => {
    const order = v.safeParse(orderSchema, body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    const { leaseSeconds, publishNow } = order.output
    // The dev call may be the first to touch this world, so the creation data is made here if need
    // be, with the same sample chats as elsewhere.
    const dramaWorld = dramaWorldOf(creationOf(world, addSampleChats))
    // The schema asks for at least 1, so this skips only a missing value. Leases handed out before
    // keep their end.
    if (leaseSeconds) dramaWorld.leaseMs = leaseSeconds * 1000
    // Searches the dramas of all owners, as this call has no account. Without `publishNow` nothing
    // matches.
    const scheduled = [...dramaWorld.byOwner.values()].flat().find(({ assetId }) => assetId === publishNow)
    // Moves a planned time to the present and leaves a drama without one alone. An unknown id is
    // no error either; the answer is the same.
    if (scheduled?.publishAtMs) scheduled.publishAtMs = Date.now()
    return success({})
  },
}
