import type { ContentCardState } from '../content/public-content-card'

/** What is told of a story that can be opened. */
export const describeOriginal = ({ card, chapterCount }: Extract<ContentCardState, { state: 'ready' }>) => ({
  title: card.title,
  line: chapterCount === null ? '可阅读' : `共${chapterCount}章 · 可阅读`,
  card,
})
