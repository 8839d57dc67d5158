/*
 * Checks how decoded entries become the cards of the history and comment pages. Times are built
 * from local calendar parts and turned into ISO strings, so the expected days and hours don't
 * depend on the time zone of the machine.
 */
import { expect, it } from 'vitest'
import type { CollectionResource } from '@/features/consume/content/collection-resource'
import type { MyCommentEntry } from '../my-comments'
import { commentCardOf } from './comment-cards'
import { groupByDay } from './history-days'

const resource: CollectionResource = {
  releaseId: 'r1',
  availability: 'available',
  contentKind: 'drama',
  title: '雨夜',
  subtitle: '',
  coverUrl: null,
  coverMediaId: null,
}

it('parts the history by the days of this phone’s calendar', () => {
  // Half past midnight on New Year's Day. Entry 'a' is 29 minutes old and belongs to today, 'b' is
  // 31 minutes old and already belongs to yesterday, so the calendar day decides and not the hours
  // that have passed.
  const now = new Date(2026, 0, 1, 0, 30)
  // The months count from zero, so 2 stands for March in the last label.
  const entryAt = (cursor: string, ...time: [number, number, number, number, number]) => {
    const updatedAt = new Date(...time).toISOString()
    return { cursor, updatedAt, releaseId: 'r1', componentId: 'e1', lastPosition: 60, resource }
  }
  const days = groupByDay(
    [entryAt('a', 2026, 0, 1, 0, 1), entryAt('b', 2025, 11, 31, 23, 59), entryAt('c', 2025, 2, 9, 8, 0)],
    now,
  )
  expect(days.map(({ label, countLabel }) => `${label} ${countLabel}`)).toEqual([
    '今天 已加载 1 条',
    '昨天 已加载 1 条',
    '2025年3月9日 已加载 1 条',
  ])
  expect(days[0]?.items[0]).toMatchObject({ subtitle: '进度 1 分钟', kindLabel: '视频', componentId: 'e1' })
})

const comment: MyCommentEntry = {
  commentId: 'c1',
  releaseId: 'r1',
  state: 'visible',
  kind: 'basic',
  category: 'comment',
  parentId: null,
  body: '看哭了',
  authorLabel: '我',
  createdAt: new Date(2026, 2, 5, 8, 4).toISOString(),
  resource,
}

// The changes are laid over the visible comment above. In the hidden case the work is still there,
// but the comment's state alone makes the card unavailable and replaces its action label.
it.each<[Partial<MyCommentEntry>, object]>([
  [{}, { context: '我的评论', actionLabel: '查看作品', target: 'player', dateLabel: '2026-03-05 08:04' }],
  [{ category: 'review' }, { context: '剧评', actionLabel: '查看剧评详情', target: 'reviews' }],
  [
    { category: 'reply', parentId: 'c0' },
    { context: '我的回复', actionLabel: '查看' },
  ],
  [
    { state: 'hidden', body: null },
    { body: '该评论已不可见', available: false, actionLabel: '内容暂不可用' },
  ],
])('says what kind of comment it is, and where it leads (%#)', (changes, card) => {
  expect(commentCardOf({ ...comment, ...changes })).toMatchObject(card)
})
