/*
 * Reads the dramas and the releases of the account and joins them into one list of works. That
 * list comes back later: `hasMovedOn` holds one of its entries against a fresh answer, and
 * `canShowCopy` measures a kept one against the schema. Unreadable answers leave as exceptions
 * rather than as an empty list.
 */
import * as v from 'valibot'
import { filled, wholeNumber } from '@/lib/decode'
import { storedWorkFields, textOrNone } from '../../stored-work'
import { decodeWorkItem, type WorkItem } from '../../work-item'
import { decodeReleasesList, decodeWorksList, mergeReleasesIntoWorks } from '../../work-lists'
import { findWork, readStatus, type MineWorkResource } from './mine-resource'

/**
 * `satisfies` ties the schema to `WorkItem`: a field added there needs an entry here before this
 * compiles.
 */
const storedSchema = v.object({
  ...storedWorkFields,
  kind: v.literal('drama'),
  draftSequence: wholeNumber,
  reviewState: v.picklist(['not-submitted', 'pending', 'unknown']),
  visualStatus: v.optional(
    v.picklist(['unpublished', 'published', 'removed', 'pending', 'approved', 'conference-failed']),
  ),
  publication: v.optional(v.unknown()),
  confirmedVersionId: textOrNone,
  publishedReleaseId: textOrNone,
  publishedVersionId: textOrNone,
  publishedAt: textOrNone,
  releaseMode: textOrNone,
  coverSource: v.optional(v.picklist(['', 'ai', 'upload'])),
  coverCandidateUrl: textOrNone,
  coverCandidateMediaId: textOrNone,
  openSubmission: v.nullish(
    v.object({ submissionId: filled, versionId: filled, state: filled, decision: v.nullish(v.string()) }),
  ),
  premiereEligibility: v.nullish(
    v.object({
      state: v.picklist(['eligible', 'drama_not_eligible', 'release_mode_locked', 'drama_premiere_active']),
      eligible: v.boolean(),
      hasActivePremiere: v.boolean(),
      directPublishScheduled: v.boolean(),
    }),
  ),
} satisfies Record<keyof WorkItem, v.GenericSchema>)

export const ownDramas: MineWorkResource<WorkItem[]> = {
  async load({ read }) {
    const [works, entries] = await Promise.all([read('/api/v1/dramas'), read('/api/v1/releases')])
    // One unreadable list fails the whole load, because the merge needs both.
    const [dramas, releases] = [decodeWorksList(works, 'drama'), decodeReleasesList(entries)]
    if (!dramas.ok || !releases.ok) throw new Error('视频暂不可用')
    return mergeReleasesIntoWorks(dramas.data, releases.data)
  },
  isUnderWay: ({ reviewState, visualStatus }) => reviewState === 'pending' || visualStatus === 'pending',
  async hasMovedOn(dramas, id, server) {
    const drama = findWork(dramas, id)
    if (!drama) return false
    const decoded = decodeWorkItem(await readStatus(server, `/api/v1/dramas/${encodeURIComponent(id)}`), 'drama')
    if (!decoded.ok) throw new Error(decoded.message)
    // With the review state unchanged, a listed `pending` against a fresh `published` counts as
    // moved on when the answer has a publication; without one, the difference is passed over.
    const { publication, reviewState, visualStatus } = decoded.data
    // What of a drama without a publication is online stands in another list.
    return reviewState !== drama.reviewState || (publication !== undefined && visualStatus !== drama.visualStatus)
  },
  canShowCopy: (copy) => v.is(v.array(storedSchema), copy),
}
