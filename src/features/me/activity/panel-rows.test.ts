/*
 * Checks the rows of the activity panel for three cases: a watched work, a liked one, and a
 * watched one that is gone. The same resource serves all of them, so differences in the rows come
 * from the kind of entry, the metric and the availability.
 */
import { expect, it } from 'vitest'
import type { CollectionResource } from '@/features/consume/content/collection-resource'
import { mineActivityItemOf } from './panel-rows'

/**
 * The title is empty, not null, to show that an empty one is replaced too.
 */
const resource: CollectionResource = {
  releaseId: 'r1',
  availability: 'available',
  contentKind: 'drama',
  title: '',
  subtitle: '一把伞',
  coverUrl: null,
  coverMediaId: null,
}
const liked = { interactionId: 'like-1', releaseId: 'r1', state: 'enabled', resource }
/**
 * 75 seconds is told as one minute and 15 seconds.
 */
const watched = { cursor: 'h1', releaseId: 'r1', componentId: 'e2', lastPosition: 75, updatedAt: '', resource }

it('says of each work what was done with it, and nothing of one that is gone', () => {
  const gone = { ...resource, availability: 'deleted', contentKind: null, title: null, subtitle: null } as const
  const rows = [
    mineActivityItemOf(watched, 'views'),
    mineActivityItemOf(liked, 'favorites'),
    mineActivityItemOf({ ...watched, resource: gone }, 'views'),
  ]
  expect(
    rows.map(({ id, title, subtitle, progress, metricLabel }) => [id, title, subtitle, progress, metricLabel]),
  ).toEqual([
    ['h1', '未命名作品', '一把伞', '1 分 15 秒', '浏览过'],
    ['like-1', '未命名作品', '一把伞', '', '已收藏'],
    ['h1', '内容暂不可用', '该内容已不可访问', '', ''],
  ])
  // A favourite has no component, so it gets null. The work that is gone loses its texts but keeps
  // 'e2'.
  expect(rows.map(({ available, componentId }) => [available, componentId])).toEqual([
    [true, 'e2'],
    [true, null],
    [false, 'e2'],
  ])
})
