/*
 * Checks what a finished video offers and how the list shows productions. The rules for actions
 * are tested directly on promoVideoActions, while the card and the list are mounted and judged by
 * their text, their disabled attributes and the events they emit. Labels in brackets stand for
 * disabled buttons throughout.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { emptyPromoCreations, type PromoCreationsState } from '../creations-state'
import type { PromoProductionRow } from '../production-row'
import { productionRow } from '../test-productions'
import MineHomePromoCard from './MineHomePromoCard.vue'
import { promoVideoActions } from './promo-video-actions'
import StoryPromoList from './StoryPromoList.vue'

/**
 * The defaults describe a draft with a confirmed final cut and a ready stream, so each row names
 * just what differs. That is why 'transcoding' alone is enough to disable publishing in the row
 * for a rejected video.
 */
const video = (more: Partial<PromoVideoListItem> = {}) =>
  ({
    assetId: 'video',
    title: '先导预告',
    published: false,
    releaseId: null,
    reviewStatus: 'draft',
    finalCutState: 'confirmed',
    finalCutMediaId: 'film',
    vodState: 'ready',
    ...more,
  }) as PromoVideoListItem

it.each<[Partial<PromoVideoListItem>, string]>([
  [{ reviewStatus: 'published', published: true, releaseId: 'r1' }, '分享好友'],
  [{ reviewStatus: 'published', published: true }, '(分享好友)'],
  [{ reviewStatus: 'pending' }, '(审核中)'],
  [{ reviewStatus: 'draft' }, '(继续创作) 发布视频'],
  [{ reviewStatus: 'rejected', vodState: 'transcoding' }, '(继续创作) (发布视频)'],
])('offers for a video %o: %s', (more, offered) => {
  const labels = promoVideoActions(video(more)).map(({ label, disabled }) => (disabled ? `(${label})` : label))
  expect(labels.join(' ')).toBe(offered)
})

it.each([
  ['draft', '发布视频'],
  ['rejected', '发布视频'],
  ['pending', '(审核中)'],
  ['approved', '(待发布)'],
  ['published', '分享好友'],
  ['unknown', '查看信息'],
] as const)('offers to publish only what can be published: %s', (reviewStatus, offered) => {
  // A disabled attribute that is present can read as an empty string, so it is compared with
  // undefined and not tested for truthiness.
  const button = mount(MineHomePromoCard, { props: { work: video({ reviewStatus }) } }).find('.row-button')
  expect(button.attributes('disabled') === undefined ? button.text() : `(${button.text()})`).toBe(offered)
})

/**
 * `lists` is spread last and replaces a whole list, so a case that passes `productions` makes
 * `rows` irrelevant.
 */
function open(rows: PromoProductionRow[], lists: Partial<PromoCreationsState> = {}) {
  const list = { items: [], loaded: true, loading: false, error: '' }
  const state = { ...emptyPromoCreations(), assets: list, productions: { ...list, items: rows }, ...lists }
  return mount(StoryPromoList, { props: { state } })
}

it('shows how far a video is that is being made, and goes on with one that waits for its creator', async () => {
  const rows = [productionRow('made', 'generating'), productionRow('there', 'delivered'), productionRow('waiting')]
  const shown = open(rows)
  for (const cover of shown.findAll('.work-card__cover')) await cover.trigger('click')
  // `emitted` holds one array of arguments per event, so this expects a single event carrying the
  // first row. Comparing both event names in full also proves that no row fires the wrong one.
  expect(shown.emitted('progress')).toEqual([[rows[0]]])
  expect(shown.emitted('production')).toEqual([[rows[1]], [rows[2]]])
  expect(shown.findAll('.production-card__work')).toHaveLength(2)
})

it('tells an empty list from one that is not there', () => {
  // Not loaded and with an error: the list has to show the message and not the invitation that
  // greets an empty list.
  const gone = { items: [], loaded: false, loading: false, error: '宣发制作记录暂时无法读取，请重试' }
  expect(open([]).text()).toContain('从已完成的故事生成第一部宣发视频')
  expect(open([], { productions: gone }).text()).toContain(gone.error)
  // A failed reading of the assets must be told even though there are productions to show.
  expect(open([productionRow('made')], { assets: gone }).text()).toContain(gone.error)
  expect(
    open([], { productions: { ...gone, error: '', loading: true } })
      .find('[aria-busy]')
      .exists(),
  ).toBe(true)
})
