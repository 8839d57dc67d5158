import { withQuery } from '@/lib/query'

export type PromoReviewStatus = 'draft' | 'pending' | 'approved' | 'published' | 'rejected' | 'unknown'

export interface PromoReview {
  reviewStatus: PromoReviewStatus
  finalCutState: 'confirmed' | 'unconfirmed' | 'unknown'
}

const REVIEW_LABELS: Readonly<Record<PromoReviewStatus, string>> = {
  draft: '未发布',
  pending: '审核中',
  approved: '待发布',
  published: '已发布',
  rejected: '审核未通过',
  unknown: '状态待确认',
}

export function promoVideoStatusLabel({ reviewStatus, finalCutState }: PromoReview): string {
  return reviewStatus === 'draft' && finalCutState === 'unconfirmed' ? '未完成' : REVIEW_LABELS[reviewStatus]
}

export function promoShareCenterUrl({ assetId }: { assetId: string }, options: { play?: boolean } = {}): string {
  return withQuery('/pages/trailer/promo-share-center', { assetId, play: options.play ? 1 : undefined })
}

/**
 * The loads of promo video lists under way. Callers that ask for the same list share one; a reset makes every one of
 * them stale, so that none can show what was there before.
 */
export function createPromoListCache<T>() {
  let generation = 0
  const running = new Map<string, Promise<T>>()
  return {
    share(key: string, load: () => Promise<T>): Promise<T> {
      const shared = running.get(key)
      if (shared) return shared
      const started = load().finally(() => {
        if (running.get(key) === started) running.delete(key)
      })
      running.set(key, started)
      return started
    },
    /** Gives a check that is true until the next reset. */
    captureGeneration(): () => boolean {
      const captured = generation
      return () => captured === generation
    },
    reset(): void {
      generation += 1
      running.clear()
    },
  }
}
