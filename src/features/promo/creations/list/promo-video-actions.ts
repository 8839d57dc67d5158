import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { isPromoVideoPlayable } from '../production-row'

export interface StoryPromoAction {
  kind: 'share' | 'status' | 'continue' | 'publish' | 'regenerate'
  label: string
  disabled: boolean
  outlined?: boolean
}

const STANDINGS: Partial<Record<PromoVideoListItem['reviewStatus'], string>> = {
  pending: '审核中',
  approved: '待发布',
  unknown: '状态待确认',
}

type ActionFacts = Parameters<typeof isPromoVideoPlayable>[0] & Pick<PromoVideoListItem, 'published' | 'releaseId'>

/** What can be done with a finished video. */
export function promoVideoActions(video: ActionFacts): StoryPromoAction[] {
  const { reviewStatus, published, releaseId } = video
  if (reviewStatus === 'published') {
    return [{ kind: 'share', label: '分享好友', outlined: true, disabled: !published || !releaseId }]
  }
  const standing = STANDINGS[reviewStatus]
  if (standing) return [{ kind: 'status', label: standing, disabled: true }]
  return [
    { kind: 'continue', label: '继续创作', disabled: true },
    { kind: 'publish', label: '发布视频', disabled: !isPromoVideoPlayable(video) },
  ]
}
