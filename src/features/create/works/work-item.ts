/*
 * Turns what the server sends about a story or drama into one common item, and derives from such
 * items what lists and publishing screens need. Decoding checks the publication, id, draft
 * sequence and parts first and returns a message on failure, then fills gaps in the remaining
 * fields with defaults. A story takes its status from its own fields, a drama from its
 * publication. The later helpers read the finished item: one swaps in the public version's
 * details, others tell whether a review runs and whether direct publishing or a premiere is open.
 */
import * as v from 'valibot'
import { decode, filledTrimmed, lenientOrNull } from '@/lib/decode'
import { normalizeCoverSource, type CoverSource } from '@/lib/cover-credit'
import { fieldsOf } from '@/lib/object-record'
import { trimmedOr } from '@/lib/text-values'
import { parseReleasePreset, type ReleasePreset } from '../publishing/release-presets'
import { decodeWorkPublication, type WorkPublication } from './drama-publication'
import { safeCountOrNull } from './record-readers'
import { WORK_STATUSES, type WorkStatus } from './work-status-policy'

export type WorkKind = 'novel' | 'drama'
export type VisualStatus = 'unpublished' | 'published' | 'removed' | 'pending' | 'approved'

/**
 * `deriveWorkStats` leaves the count that doesn't belong to the kind at 0: playCount for a novel,
 * viewCount for a drama.
 */
export interface WorkStats {
  likeCount: number
  viewCount: number
  playCount: number
}

const submissionSchema = v.object({
  submissionId: filledTrimmed,
  versionId: filledTrimmed,
  state: filledTrimmed,
  decision: lenientOrNull(v.string()),
})
/** A work that waits to be reviewed. */
export type WorkOpenSubmission = v.InferOutput<typeof submissionSchema>

/**
 * The state is the key and the flags follow from it, so `premiereEligibilityOf` has to choose only
 * the state. At most one flag is true in a row.
 */
const PREMIERE_STATES = {
  eligible: { eligible: true, hasActivePremiere: false, directPublishScheduled: false },
  drama_not_eligible: { eligible: false, hasActivePremiere: false, directPublishScheduled: false },
  release_mode_locked: { eligible: false, hasActivePremiere: false, directPublishScheduled: true },
  drama_premiere_active: { eligible: false, hasActivePremiere: true, directPublishScheduled: false },
} as const
type PremiereState = keyof typeof PREMIERE_STATES
export type WorkPremiereEligibility = { state: PremiereState } & (typeof PREMIERE_STATES)[PremiereState]

/** One work of a creator, as lists show it. */
export interface WorkItem {
  assetId: string
  kind: WorkKind
  title: string
  summary: string
  tags: string[]
  coverUrl: string | null
  coverMediaId: string | null
  coverSource: CoverSource
  /** An AI cover that waits for its owner's yes. */
  coverCandidateUrl: string | null
  coverCandidateMediaId: string | null
  draftSequence: number
  /** Chapters, or episodes. */
  itemCount: number
  visibility: string
  releasePreset: ReleasePreset | null
  reviewState: string
  openSubmission: WorkOpenSubmission | null
  /**
   * Missing on a drama that was decoded without a publication, since `novelStatusOf` sets it for
   * novels alone.
   */
  workStatus?: WorkStatus
  visualStatus?: VisualStatus
  publishedReleaseId: string | null
  publishedVersionId: string | null
  publishedAt?: string | null
  releaseMode: string | null
  premiereEligibility: WorkPremiereEligibility | null
  stats: WorkStats
  publication?: WorkPublication
  productionVersionId?: string | null
  confirmedVersionId?: string
}

/**
 * Decoders hand failures back as values instead of throwing, so a list decoder can stop at the
 * first bad item and pass its message on.
 */
export type DecodedWork<T> = { ok: true; data: T } | { ok: false; message: string }

const UNREADABLE_PUBLICATION = '视频发布状态暂不可用，请刷新后重试'
/**
 * `parts` names the array whose length becomes itemCount; `summary` is the last resort when the
 * metadata has no text for it.
 */
const NAMES = {
  novel: { parts: 'chapterIds', summary: '故事草稿' },
  drama: { parts: 'episodeIds', summary: '视频草稿' },
} as const

const textOrNull = (value: unknown): string | null => trimmedOr(value) || null

export function decodeWorkItem(value: unknown, kind: WorkKind): DecodedWork<WorkItem> {
  const sent = fieldsOf(value)
  const publication = kind === 'drama' ? decodeWorkPublication(sent.publication) : undefined
  // Null means a publication that can't be read and fails the whole item, so a drama is not shown
  // with a guessed status. Undefined, as for a novel, goes on without one.
  if (publication === null) return { ok: false, message: UNREADABLE_PUBLICATION }
  const assetId = trimmedOr(sent.assetId)
  const draftSequence = safeCountOrNull(sent.draftSequence)
  const parts = sent[NAMES[kind].parts]
  // These three have no sensible default. A draftSequence of 0 is valid, hence the comparison with
  // null; an empty parts array is valid too and gives an itemCount of 0.
  if (!assetId || draftSequence === null || !Array.isArray(parts)) return { ok: false, message: 'works_item_invalid' }

  const metadata = fieldsOf(sent.metadata)
  const openSubmission = decode(lenientOrNull(submissionSchema), sent.openSubmission ?? null)
  // The first value that is neither undefined nor null wins, whether or not it can be parsed: an
  // unfamiliar `releasePreset` still hides a good `metadata.preset`.
  const preset = [sent.releasePreset, sent.release_preset, metadata.release_preset, metadata.preset].find(
    (one) => one !== undefined && one !== null,
  )
  // The order of the spreads matters. For a drama `novelStatusOf` first sets both published ids to
  // null, and the publication at the end replaces them and adds the status. Moved to the front, it
  // would lose its ids again.
  const data: WorkItem = {
    assetId,
    kind,
    draftSequence,
    openSubmission,
    itemCount: parts.length,
    title: trimmedOr(metadata.title, '未命名作品'),
    summary:
      trimmedOr(metadata.summary) || trimmedOr(metadata.description) || trimmedOr(metadata.intro, NAMES[kind].summary),
    tags: distinctTexts(metadata.tags),
    coverUrl: textOrNull(sent.coverUrl),
    coverMediaId: textOrNull(sent.coverMediaId),
    coverSource: normalizeCoverSource(sent.coverSource ?? metadata.coverSource),
    coverCandidateUrl: textOrNull(sent.coverCandidateUrl),
    coverCandidateMediaId: textOrNull(sent.coverCandidateMediaId),
    visibility: trimmedOr(sent.visibility, 'private_draft'),
    releasePreset: parseReleasePreset(preset),
    reviewState: isUnderReview(openSubmission?.state) ? 'pending' : 'not-submitted',
    ...novelStatusOf(sent, kind),
    releaseMode: typeof sent.releaseMode === 'string' ? sent.releaseMode : null,
    premiereEligibility: kind === 'drama' ? premiereEligibilityOf(sent) : null,
    stats: deriveWorkStats(sent, kind),
    ...(publication && { publication, ...mapPublicationStatus(publication) }),
  }
  return { ok: true, data }
}

/**
 * Other submission states, and no submission at all, do not count as a running review.
 */
const isUnderReview = (state: string | undefined): boolean => state === 'queued' || state === 'claimed'

function distinctTexts(value: unknown): string[] {
  const texts = Array.isArray(value) ? value.map((entry) => trimmedOr(entry)) : []
  // A Set keeps the order of first appearance, so ['b', '', 'a', 'b'] becomes ['b', 'a'].
  return [...new Set(texts)].filter(Boolean)
}

/** A story that is said to be online must say where. */
function novelStatusOf(sent: Record<string, unknown>, kind: WorkKind) {
  // Both ids are set explicitly to null because WorkItem requires them. For a drama, a publication
  // may still overwrite them.
  const offline = { publishedReleaseId: null, publishedVersionId: null }
  if (kind === 'drama') return offline
  // A status that is missing or not in the policy table becomes 'unavailable', which permits no
  // action.
  const workStatus = WORK_STATUSES.find((status) => status === sent.workStatus) ?? 'unavailable'
  if (workStatus !== 'published') return { workStatus, ...offline }
  const [publishedReleaseId, publishedVersionId] = [
    trimmedOr(sent.publishedReleaseId),
    trimmedOr(sent.publishedVersionId),
  ]
  // Both ids are needed. With just one, the story falls back to 'unavailable' and the one id is
  // dropped as well.
  return publishedReleaseId && publishedVersionId
    ? { workStatus, publishedReleaseId, publishedVersionId }
    : { workStatus: 'unavailable' as const, ...offline }
}

function premiereEligibilityOf(sent: Record<string, unknown>): WorkPremiereEligibility | null {
  const { eligible } = fieldsOf(sent.premiereEligibility)
  // Without a clear yes or no there is no eligibility at all, which `workPublishState` reports as
  // 'unknown' instead of 'ineligible'.
  if (typeof eligible !== 'boolean') return null
  const isLocked = sent.releaseMode === 'scheduled' || sent.releaseMode === 'locked'
  const open = eligible ? 'eligible' : 'drama_not_eligible'
  // A premiere that was entered outranks a locked release mode, and that outranks eligibility.
  // With eligible true, releaseMode 'scheduled' and premiereEntered true the state is
  // 'drama_premiere_active'; without the premiere it is 'release_mode_locked'.
  const state = sent.premiereEntered === true ? 'drama_premiere_active' : isLocked ? 'release_mode_locked' : open
  return { state, ...PREMIERE_STATES[state] } as WorkPremiereEligibility
}

export function deriveWorkStats(sent: Record<string, unknown>, kind: WorkKind): WorkStats {
  const stats = fieldsOf(sent.stats)
  // Takes the first valid count, and 0 is one: it stops the search just as 12 would. Negative
  // numbers, fractions and numeric strings are skipped.
  const first = (...values: unknown[]): number => values.map(safeCountOrNull).find((count) => count !== null) ?? 0
  // The shared fallback when `stats` lacks the count of the kind. A drama with a top-level
  // readCount of 3 and playCount of 9, and no `stats`, gets a playCount of 3, because readCount
  // comes earlier.
  const read = first(stats.readCount, sent.readCount, sent.viewCount, sent.playCount)
  return {
    likeCount: first(stats.likeCount, sent.likeCount),
    viewCount: kind === 'novel' ? first(stats.viewCount, read) : 0,
    playCount: kind === 'drama' ? first(stats.playCount, read) : 0,
  }
}

/**
 * The first entry selects the row of the status policy, the second is the finer state for display.
 * 'approved' and 'scheduled' therefore keep the permissions of a draft and differ from it only in
 * the second entry.
 */
const PUBLICATION_STATUSES: Readonly<Record<WorkPublication['workStatus'], [WorkStatus, VisualStatus]>> = {
  published: ['published', 'published'],
  delisted: ['delisted', 'removed'],
  reviewing: ['reviewing', 'pending'],
  approved: ['draft', 'approved'],
  scheduled: ['draft', 'approved'],
  draft: ['draft', 'unpublished'],
  rejected: ['rejected', 'unpublished'],
}

export function mapPublicationStatus({ workStatus, online }: WorkPublication) {
  const [status, visualStatus] = PUBLICATION_STATUSES[workStatus]
  // The ids and the date come from the online version alone. A publication that has just an
  // approved version gives null for all three.
  return {
    workStatus: status,
    visualStatus,
    publishedReleaseId: online?.releaseId ?? null,
    publishedVersionId: online?.versionId ?? null,
    publishedAt: online?.publishedAt ?? null,
  }
}

/** A drama is listed as the public sees it, not as its draft stands. */
export function projectDramaPublication(item: WorkItem): WorkItem {
  const { kind, publication } = item
  if (kind !== 'drama' || !publication) return item
  // The online version comes first, then the approved one. With neither, the draft's title, cover
  // and tags stay, while the status fields are still replaced.
  const version = publication.online ?? publication.currentApproved
  return {
    ...item,
    ...mapPublicationStatus(publication),
    ...(version && {
      title: version.title || '未命名视频',
      summary: version.intro ?? '',
      tags: [...version.tags],
      coverUrl: version.coverUrl,
      coverMediaId: version.coverMediaId,
      coverSource: version.coverSource ?? '',
    }),
  }
}

/**
 * Any one of three signs is enough: a candidate that is 'claimed' counts even when the item has no
 * open submission. No item gives false.
 */
export const isPublicationInFlight = (item: WorkItem | null | undefined): boolean =>
  Boolean(item) &&
  (isUnderReview(item?.publication?.candidate?.state) ||
    item?.reviewState === 'pending' ||
    isUnderReview(item?.openSubmission?.state))

/** Something of it was online once. */
export function hasPublicationHistory({ publication }: Pick<WorkItem, 'publication'>): boolean {
  if (!publication) return false
  const { firstPublishedAt, online, currentApproved, delistKind } = publication
  // An approved version alone proves nothing, as it may still wait to go online. Together with a
  // delisting it does count, since the work was taken down.
  return Boolean(firstPublishedAt || online || (delistKind !== 'none' && currentApproved))
}

export interface WorkPublishState {
  state: 'pending' | 'published' | 'unknown' | 'scheduled' | 'approved' | 'ineligible'
  directPublish: 'enabled' | 'unavailable'
  premiere: 'enabled' | 'blocked'
}

/**
 * The checks run from strongest to weakest and the first match decides. A published work with a
 * new submission under review is 'pending', not 'published'. Both ways to publish open together,
 * and only in the last step.
 */
export function workPublishState(item: WorkItem): WorkPublishState {
  const closed = (state: WorkPublishState['state']): WorkPublishState => ({
    state,
    directPublish: 'unavailable',
    premiere: 'blocked',
  })
  const { reviewState, publishedReleaseId, premiereEligibility, releaseMode } = item
  if (reviewState === 'pending') return closed('pending')
  if (publishedReleaseId) return closed('published')
  // Decoding gives novels no premiere eligibility, so a novel that is neither pending nor
  // published ends here.
  if (!premiereEligibility) return closed('unknown')
  const { hasActivePremiere, directPublishScheduled, eligible } = premiereEligibility
  const isLocked = releaseMode === 'scheduled' || releaseMode === 'locked'
  if (hasActivePremiere || directPublishScheduled || isLocked) return closed('scheduled')
  return eligible ? { state: 'approved', directPublish: 'enabled', premiere: 'enabled' } : closed('ineligible')
}
