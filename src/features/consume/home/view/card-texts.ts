import { AI_ASSISTED_PORTRAIT_LABEL } from '@/lib/ai-labels'
import type { FeedContentItem } from '../../content/feed-item'
import type { PublicContentCard } from '../../content/public-content-card'

/** Whether viewers may wish for the story behind a promo video, or sponsor it. */
export function isSupportablePromo(card: PublicContentCard): boolean {
  const isPublic = card.lifecycle === 'published' && card.accessPolicy === 'public' && card.availability === 'available'
  return card.contentKind === 'promo_video' && isPublic
}

/** On the phone a promo video has nothing more to show than itself. */
export const canOpenContentDetail = (contentKind: string): boolean => contentKind !== 'promo_video' || !__PHONE__

/** Filings from before the app got its name carry the old one. */
export const normalizeFilingLabel = (text: string): string => text.replace(/^Orlenta(?=网微剧备字[（(])/, 'Tavlo')

export function introTextOf({
  publicContentCard: card,
  independentPreviewSummary: own,
  previewEpisode: episode,
}: FeedContentItem): string {
  if (card.contentKind !== 'drama') return ''
  if (own !== undefined) return own.trim()
  if (!episode) return ''
  const summary = episode.summary.trim()
  return `第${episode.episodeNumber}集${summary && `\u00A0\u00A0${summary}`}`
}

/** `isCollection`: what the makers of this phone call a whole drama. */
export function watchLabelOf(item: FeedContentItem, isCollection: boolean): string {
  const { episodeCount, fullEpisodeDurationSeconds: seconds } = item
  if (episodeCount !== 1) return `${isCollection ? '合集' : '观看完整剧情'} · 全${episodeCount ?? 0}集`
  const label = isCollection ? '合集' : '观看完整视频'
  return seconds ? `${label} · 共${Math.ceil(seconds / 60)}分钟` : label
}

export function noteOf({ publicContentCard: card, showAiLabel }: FeedContentItem): string {
  const isPromo = card.contentKind === 'promo_video'
  if (showAiLabel && (isPromo || card.contentKind === 'drama')) return AI_ASSISTED_PORTRAIT_LABEL
  return isPromo ? '宣发视频' : ''
}
