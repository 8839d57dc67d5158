/*
 * Builds the trailers that belong to one owner and shapes them for replies. promosOf joins two
 * sources, videos from the catalogue and samples made from released manuscripts, and both pass
 * through promo, which derives the final cut and release fields from a few facts so that they
 * agree with each other. The other functions read a finished Promo and change nothing: a summary,
 * a full description and the rule for invitations. No list is kept here, so a call to promosOf
 * builds its result afresh.
 */
import type { CreatorPromoSummary } from '@/features/create/publishing/dramas/promo-summaries'
import { stillAddress } from '../../catalogue/cards'
import { promoVideos } from '../../catalogue/promo-videos'
import { ownerIdOf } from '../../catalogue/works'
import { hasSamples } from '../../people'
import type { Manuscript } from '../stories/manuscript'

/** A short trailer of somebody's story, finished or not. */
export interface Promo extends CreatorPromoSummary {
  title: string
  intro: string
  cover: string
  releaseId: string | null
}

/**
 * The facts that differ from one trailer to the next; promo works out the remaining fields from
 * them.
 */
type Facts = Pick<Promo, 'title' | 'vodState' | 'reviewStatus' | 'starringMode' | 'cover'>

/**
 * The position in this list becomes part of the asset id, so the second entry ends in "-2".
 * Reordering or inserting entries would give existing ids to other trailers.
 */
const SAMPLES: readonly Facts[] = [
  {
    title: '本人出镜版',
    vodState: 'transcoding',
    reviewStatus: 'draft',
    starringMode: 'self',
    cover: 'kitchen-cover-2',
  },
  { title: '先导预告', vodState: 'ready', reviewStatus: 'published', starringMode: 'ai', cover: 'lanterns-cover-2' },
  { title: '人物预告', vodState: 'ready', reviewStatus: 'rejected', starringMode: 'ai', cover: 'snow-cover-2' },
  { title: '一分钟故事', vodState: 'ready', reviewStatus: 'pending', starringMode: 'ai', cover: 'forest-cover-1' },
]

/** What stands in the catalogue, and samples: one in each state for every story that was published. */
export function promosOf(ownerId: string, manuscripts: readonly Manuscript[]): Promo[] {
  const listed = promoVideos.filter((video) => ownerIdOf(video) === ownerId)
  // promo would invent a release id such as "asset-r1-release" for a published video, so the real
  // releaseId and the subtitle are spread in after it and win.
  const published = listed.map(({ releaseId, storyId, title, subtitle, cover }): Promo => {
    const facts = { title, vodState: 'ready', reviewStatus: 'published', starringMode: 'ai', cover } as const
    return { ...promo(`asset-${releaseId}`, `${storyId}-v1`, facts), releaseId, intro: subtitle }
  })
  // A manuscript without a release, or an owner without samples, adds nothing; otherwise it adds
  // one trailer for each entry of SAMPLES.
  const told = manuscripts.flatMap(({ release, title }) =>
    release && hasSamples(ownerId)
      ? SAMPLES.map((facts, index) =>
          promo(`promo-${release.releaseId}-${index + 1}`, release.versionId, {
            ...facts,
            title: `《${title}》${facts.title}`,
          }),
        )
      : [],
  )
  return [...told, ...published]
}

function promo(assetId: string, novelVersionId: string, facts: Facts): Promo {
  // A cut exists once the video is ready. A "transcoding" draft therefore gets "unconfirmed" and
  // two nulls, while a "ready" one with id "a" gets the cut "a-cut".
  const isCut = facts.vodState === 'ready'
  return {
    assetId,
    novelVersionId,
    draftSequence: 1,
    intro: '',
    ...facts,
    finalCutState: isCut ? 'confirmed' : 'unconfirmed',
    finalCutMediaId: isCut ? `${assetId}-cut` : null,
    releaseId: facts.reviewStatus === 'published' ? `${assetId}-release` : null,
  }
}

export const summarizePromo = (promo: Promo): CreatorPromoSummary => {
  const { assetId, draftSequence, novelVersionId, finalCutState, finalCutMediaId } = promo
  const { vodState, reviewStatus, starringMode } = promo
  return {
    assetId,
    draftSequence,
    novelVersionId,
    finalCutState,
    finalCutMediaId,
    vodState,
    reviewStatus,
    starringMode,
  }
}

/** Nobody is asked to act in a video that may yet have to be cut anew. */
export const canInviteFor = ({ finalCutState, reviewStatus }: Promo): boolean =>
  finalCutState === 'confirmed' && reviewStatus !== 'pending'

/**
 * Review state "pending" goes out as "reviewing", while the other states keep their names. Whether
 * it is published follows from the release id, not from the review state.
 */
export function describePromo(promo: Promo, ownerUserId: string) {
  const { assetId, title, intro, cover, draftSequence, reviewStatus, releaseId } = promo
  const { vodState, finalCutState, finalCutMediaId, novelVersionId } = promo
  return {
    assetId,
    ownerUserId,
    title,
    intro,
    draftSequence,
    releaseId,
    vodState,
    finalCutState,
    finalCutMediaId,
    coverMediaId: cover,
    coverUrl: stillAddress(cover),
    coverSource: 'ai',
    reviewStatus: reviewStatus === 'pending' ? 'reviewing' : reviewStatus,
    published: releaseId !== null,
    novelVersionId,
    capabilityFlags: { castInvite: canInviteFor(promo) },
  }
}
