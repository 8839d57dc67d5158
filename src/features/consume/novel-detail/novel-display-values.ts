import { shortCount } from '@/lib/short-count'
import type { NovelPublicSummary } from '../content/load-novel-detail'
import type { NovelReleaseDetail } from '../content/novel-release-detail'

/** What the viewer has done with the story, and how many wish for a drama. */
export interface NovelInteraction {
  wished: boolean
  favorited: boolean
  wishCount: number
}

export interface NovelMetric {
  label: string
  icon: string
  value: string | null
  /** As a screen reader says it. */
  spoken: string
}

export interface NovelCountSources {
  detail?: NovelReleaseDetail | null
  /** What is known before the detail has come. */
  summary?: NovelPublicSummary | null
  interaction?: NovelInteraction | null
}

export function describeNovelMetrics({ detail, summary, interaction }: NovelCountSources): NovelMetric[] {
  const wishCount = detail ? (interaction?.wishCount ?? detail.engagement.wishCount) : summary?.wishCount
  return [
    describe('view', '浏览', '次', detail?.viewCount ?? summary?.viewCount),
    describe('wish', '许愿成剧', '人', wishCount),
    describe('star', '收藏', '次', detail?.favoriteCount),
    describe('share', '分享', '次', detail?.shareCount ?? summary?.shareCount),
  ]
}

function describe(
  key: 'view' | 'wish' | 'star' | 'share',
  label: string,
  unit: string,
  count?: number | null,
): NovelMetric {
  const icon = `novel-metric-${key}`
  if (count == null) return { label, icon, value: null, spoken: `${label}次数暂不可用` }
  return { label, icon, value: shortCount(count), spoken: `${label}${count}${unit}` }
}
