/*
 * Decides whether data kept on the phone still has the expected shape, and for the profile also
 * whether it belongs to the account. `canShowStored` picks the check by kind, and the schemas
 * before it are built from shared field checks. Nothing is repaired: in a list checked by a
 * schema, a single bad entry refuses the whole list. Keys that a schema doesn't name are let
 * through.
 */
import * as v from 'valibot'
import { filled } from '@/lib/decode'
import { WORK_STATUSES } from '../work-status-policy'
import { decodePromoVideoList } from '../work-lists'
import type { MineResourceKind } from './mine-resource-types'

// Another version of the app may have written the copies: what doesn't look as this one writes it is not shown.

const count = v.pipe(v.number(), v.safeInteger(), v.minValue(0))
/**
 * Null, undefined and a missing key all pass, unlike `v.optional`, which refuses null.
 */
const textOrNone = v.nullish(v.string())
const texts = v.array(v.string())

/**
 * `tags`, `regionCodes` and `education` may be missing but not null, and one `stage` outside the
 * list refuses the whole profile.
 */
const profileSchema = v.object({
  userId: filled,
  isCreator: v.boolean(),
  publicUserId: v.string(),
  defaultNickname: v.string(),
  defaultAvatarInitial: v.string(),
  maskedPhone: v.string(),
  phoneE164: v.string(),
  avatarUrl: textOrNone,
  coverUrl: textOrNone,
  coverMediaId: textOrNone,
  bio: textOrNone,
  birthday: textOrNone,
  region: textOrNone,
  passwordConfigured: v.optional(v.boolean()),
  gender: v.optional(v.picklist(['', 'female', 'male', 'unspecified'])),
  tags: v.optional(texts),
  regionCodes: v.optional(texts),
  education: v.optional(
    v.array(
      v.object({
        stage: v.picklist(['primary', 'middle', 'high', 'university', 'other']),
        schoolName: v.string(),
      }),
    ),
  ),
  stats: v.optional(
    v.object({
      followingCount: count,
      followerCount: count,
      likeCount: count,
      releaseCount: count,
      favoriteCount: v.optional(count),
    }),
  ),
})

const workFields = {
  assetId: filled,
  title: v.string(),
  summary: v.string(),
  visibility: v.string(),
  itemCount: count,
  releasePreset: v.nullish(v.picklist(['public', 'friends', 'private'])),
  tags: v.optional(texts),
  coverUrl: textOrNone,
  coverMediaId: textOrNone,
  coverCandidateUrl: textOrNone,
  coverCandidateMediaId: textOrNone,
  releaseMode: textOrNone,
  productionVersionId: textOrNone,
  coverSource: v.optional(v.picklist(['', 'ai', 'upload'])),
  workStatus: v.optional(v.picklist(WORK_STATUSES)),
  stats: v.optional(v.object({ likeCount: count, viewCount: count, playCount: count })),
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
}

/**
 * The visual status decides what else must be there. A published story needs its release, version
 * and time; an unpublished or pending one needs a confirmed version and must have none of the
 * three. So `pending` with a `publishedReleaseId` of r1 is refused.
 */
const storySchema = v.variant('visualStatus', [
  v.object({
    ...workFields,
    kind: v.literal('novel'),
    visualStatus: v.literal('published'),
    publishedReleaseId: filled,
    publishedVersionId: filled,
    publishedAt: v.string(),
  }),
  v.object({
    ...workFields,
    kind: v.literal('novel'),
    visualStatus: v.picklist(['unpublished', 'pending']),
    confirmedVersionId: filled,
    publishedReleaseId: v.nullish(v.null()),
    publishedVersionId: v.nullish(v.null()),
    publishedAt: v.nullish(v.null()),
  }),
])

/**
 * Here the publication fields don't depend on the visual status: a `published` drama without a
 * release id still passes.
 */
const dramaSchema = v.object({
  ...workFields,
  kind: v.literal('drama'),
  draftSequence: count,
  reviewState: v.picklist(['not-submitted', 'pending', 'unknown']),
  visualStatus: v.optional(
    v.picklist(['unpublished', 'published', 'removed', 'pending', 'approved', 'conference-failed']),
  ),
  publishedReleaseId: textOrNone,
  publishedVersionId: textOrNone,
  publishedAt: textOrNone,
})

/**
 * For a, b, a the set holds 2 of 3 values, so the answer is false.
 */
const areDistinct = (values: readonly string[]): boolean => new Set(values).size === values.length

/**
 * No cursor may occur twice, the next one included, for a repeated one would lead back to a page
 * already read. The story ids must differ as well.
 */
const storiesSchema = v.pipe(
  v.object({ items: v.array(storySchema), nextCursor: v.nullable(filled), cursors: v.array(filled) }),
  v.check(
    ({ items, nextCursor, cursors }) =>
      areDistinct([...cursors, ...(nextCursor === null ? [] : [nextCursor])]) &&
      areDistinct(items.map(({ assetId }) => assetId)),
  ),
)

const premieresSchema = v.array(
  v.object({
    id: filled,
    dramaId: v.optional(v.string()),
    dramaTitle: v.string(),
    slotLabel: v.string(),
    deadlineAt: v.string(),
    status: v.picklist(['booking', 'scheduled', 'cancelled', 'live', 'ended']),
    assistCount: count,
    threshold: count,
    remain: count,
    watchReserveCount: v.nullish(count),
  }),
)

/** Whether a copy that the phone has kept can be shown to this account. */
export function canShowStored(kind: MineResourceKind, data: unknown, accountId: string): boolean {
  // There is no default: under strict checks, a new kind doesn't compile until it has a case here.
  switch (kind) {
    case 'profile':
      // The order matters: `userId` is read only from data that the schema has passed.
      return v.is(profileSchema, data) && data.userId === accountId
    case 'novels':
      return v.is(storiesSchema, data)
    case 'promos':
      return decodePromoVideoList({ items: data }, accountId).ok
    case 'dramas':
      return v.is(v.array(dramaSchema), data)
    case 'premieres':
      return v.is(premieresSchema, data)
  }
}
