/*
 * Chooses the actions for a finished video. The review status is mapped to a kind of offer, and
 * the switch turns that into actions. One that can't be used at the moment is returned with
 * `disabled` set rather than left out.
 */
import { promoReviewOf } from '@/features/create/works/promo-states'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { isPromoVideoPlayable } from '../production-row'

export interface StoryPromoAction {
  kind: 'share' | 'status' | 'continue' | 'publish' | 'regenerate'
  label: string
  disabled: boolean
  outlined?: boolean
}

type ActionFacts = Parameters<typeof isPromoVideoPlayable>[0] & Pick<PromoVideoListItem, 'published' | 'releaseId'>

/** What can be done with a finished video. */
export function promoVideoActions(video: ActionFacts): StoryPromoAction[] {
  const { label, offers } = promoReviewOf(video.reviewStatus)
  switch (offers) {
    case 'sharing':
      // Sharing needs both facts: a published video whose release id is null still gets a disabled
      // button.
      return [{ kind: 'share', label: '分享好友', outlined: true, disabled: !video.published || !video.releaseId }]
    case 'nothing':
      return [{ kind: 'status', label, disabled: true }]
    case 'publishing':
      return [
        { kind: 'continue', label: '继续创作', disabled: true },
        { kind: 'publish', label: '发布视频', disabled: !isPromoVideoPlayable(video) },
      ]
  }
}
