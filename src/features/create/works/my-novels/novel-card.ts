/*
 * Works out what the card of a story offers and says. The status goes through the shared policy
 * for label, tone and the two permissions, and through a table here for the second button; the
 * promo video is chosen by published version and then put into words. No state is kept between
 * calls.
 */
import type { CreatorPromoSummary } from '../../publishing/dramas/promo-summaries'
import { PROMO_REVIEWS, PROMO_VOD } from '../promo-states'
import type { WorkItem } from '../work-item'
import { workStatusPolicy, type WorkStatus, type WorkStatusPolicy } from '../work-status-policy'

export interface NovelCardActions extends Pick<WorkStatusPolicy, 'label' | 'tone'> {
  showRead: boolean
  secondaryLabel: string
  secondaryAction: 'open' | 'retry' | 'edit'
  showCreatePromo: boolean
  showProduction: boolean
}

/**
 * The type demands a row for each status, so a new status doesn't compile until it has its label
 * and action here.
 */
const SECONDARY: Readonly<Record<WorkStatus, readonly [string, NovelCardActions['secondaryAction']]>> = {
  generating: ['刷新生成状态', 'retry'],
  draft: ['编辑发布', 'edit'],
  reviewing: ['查看审核', 'edit'],
  rejected: ['修改后重提', 'edit'],
  published: ['查看详情', 'open'],
  delisted: ['查看下架', 'edit'],
  unavailable: ['刷新重试', 'retry'],
}

/** What can be done with a story in its present status. */
export function novelCardActions(status: WorkStatus = 'unavailable'): NovelCardActions {
  const { label, tone, canCreatePromo, canPurchaseProduction } = workStatusPolicy(status)
  const [secondaryLabel, secondaryAction] = SECONDARY[status]
  // Reading hangs on the second button: `generating` and `unavailable` offer `retry` and therefore
  // hide it.
  return {
    label,
    tone,
    showRead: secondaryAction !== 'retry',
    secondaryLabel,
    secondaryAction,
    showCreatePromo: canCreatePromo,
    showProduction: canPurchaseProduction,
  }
}

/** The promo video of the version that readers have; a finished one, if there is one. */
export function promoOfWork(
  { publishedVersionId }: Pick<WorkItem, 'publishedVersionId'>,
  promos: readonly CreatorPromoSummary[],
): CreatorPromoSummary | undefined {
  // Without this, a promo whose `novelVersionId` is null too would match a null version.
  if (!publishedVersionId) return undefined
  const own = promos.filter(({ novelVersionId }) => novelVersionId === publishedVersionId)
  // A confirmed cut counts as finished only with its media id. Of an unfinished and a finished one
  // the finished is returned, whatever the order; of unfinished ones alone, the first.
  return own.find(({ finalCutState, finalCutMediaId }) => finalCutState === 'confirmed' && finalCutMediaId) ?? own[0]
}

export const describePromo = ({ starringMode, reviewStatus, vodState }: CreatorPromoSummary) => ({
  starring: starringMode === 'self' ? '本人主演版' : 'AI 角色主演版',
  review: PROMO_REVIEWS[reviewStatus].storyLabel,
  video: PROMO_VOD[vodState].processing,
})
