/*
 * Holds a few sample novels, turns them into public content cards, and tells how many chapters a
 * sample has.
 */
import type { PublicContentCard } from './public-content-card'

const CHAPTER_COUNT = 4
/**
 * Each slug must be unique because it becomes part of the release id, as in
 * demo-novel-release-lighthouse.
 */
const SAMPLES = [
  {
    slug: 'lighthouse',
    title: '灯塔值班表',
    subtitle: '最后一位守塔人，每晚都替一艘没有回来的船点灯。',
    tags: ['海岛', '等待', '温情'],
  },
  {
    slug: 'night-market',
    title: '夜市第七摊',
    subtitle: '老街拆迁前的三十天，她把父亲的面摊又支了起来。',
    tags: ['市井', '父女'],
  },
]

/** For pages that are shown with sample data: nothing of it is asked for or written. */
export const DEMO_NOVEL_RELEASES: readonly PublicContentCard[] = SAMPLES.map(({ slug, title, subtitle, tags }) => ({
  releaseId: `demo-novel-release-${slug}`,
  contentKind: 'novel',
  title,
  subtitle,
  coverUrl: null,
  coverMediaId: null,
  coverSource: '',
  ownerUserId: 'demo-owner-1',
  ownerDisplayName: '林晚',
  accessPolicy: 'public',
  lifecycle: 'published',
  tags,
  availability: 'available',
  filingNumber: null,
}))

export function demoNovelChapterCount(releaseId: string): number | undefined {
  // All samples share one chapter count, 4. Undefined means that the id belongs to no sample,
  // which is not the same as a novel without chapters.
  return DEMO_NOVEL_RELEASES.some((card) => card.releaseId === releaseId) ? CHAPTER_COUNT : undefined
}
