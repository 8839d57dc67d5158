/*
 * Mounts the works list with a made-up view and scroll state, and checks what it draws and what it
 * reports through "tell". Rows count as covered once they hold an image, which shows how far
 * around the window covers are looked for. Other tests follow the ids reported as under review,
 * and the texts and buttons for empty, failed and outdated lists. Covers are found asynchronously,
 * so those tests flush promises before they count.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import type { MineWorkLists } from '@/features/create/works/mine/mine-resource-kinds'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import type { WorkItem } from '@/features/create/works/work-item'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { useRegionPaint } from '../use-region-paint'
import type { MineWorksView } from './mine-works-view'
import MineWorks from './MineWorks.vue'

const story: MineStoryItem = {
  assetId: 's',
  kind: 'novel',
  title: '末班轮渡',
  summary: '',
  tags: [],
  itemCount: 3,
  visibility: 'public',
  coverUrl: 'https://media.tavlo.test/s.jpg',
  coverMediaId: null,
  reviewState: 'published',
  releasePreset: 'public',
  publishedReleaseId: 'r',
  publishedVersionId: 'v',
  publishedAt: null,
  stats: { likeCount: 0, viewCount: 0, playCount: 0 },
}
const promo: PromoVideoListItem = {
  assetId: 'p',
  ownerUserId: 'lin',
  published: false,
  draftSequence: 1,
  title: '末班轮渡',
  intro: '',
  coverMediaId: null,
  coverUrl: 'https://media.tavlo.test/p.jpg',
  releaseId: null,
  finalCutMediaId: null,
  coverSource: 'ai',
  reviewStatus: 'draft',
  vodState: 'ready',
  finalCutState: 'confirmed',
}
/**
 * Copies differ only in their id, which gets the place appended: "s" becomes s0, s1 and so on.
 */
const many = <Work extends { assetId: string }>(work: Work, count: number): Work[] =>
  Array.from({ length: count }, (_, place) => ({ ...work, assetId: `${work.assetId}${place}` }))

const NO_WORKS: MineWorkLists = { novels: [], promos: [], dramas: [], premieres: [] }
/**
 * The view of somebody without works. Tests override only the fields that matter to them.
 */
const nothing: MineWorksView = {
  isShown: true,
  tab: 'novels',
  state: 'ready',
  isRetrying: false,
  isRefreshing: false,
  premiereFilter: 'all',
  lists: NO_WORKS,
  hasProductions: false,
  authorName: '林晚',
  storyPaging: { hasMore: false, busy: false, failed: false },
}

function showWorks(view: Partial<MineWorksView>) {
  const scrollTop = shallowRef(0)
  const layoutCount = shallowRef(0)
  const scroll = {
    scrollTop,
    layoutCount,
    surfaceTop: shallowRef(334),
    // Agrees with the surface: 334 plus the 296 units from there to the list make 630, so measured
    // and calculated lists begin at the same height.
    placeOf: () => 630,
    windowSize: shallowRef({ height: 956, scale: 1 }),
  }
  const tell = vi.fn()
  const screen = mount(
    {
      components: { MineWorks },
      props: ['view'],
      // useRegionPaint calls provide, which Vue accepts only during setup, so the paint is made
      // here and not by the test.
      setup: () => ({ paint: useRegionPaint(), scroll, tell }),
      template: '<MineWorks :view :paint :scroll :tell />',
    },
    { props: { view: { ...nothing, ...view } } },
  )
  // Gives the places of the rows that have an image. flatMap drops the empty array that stands for
  // a row without one.
  const covered = (): number[] =>
    screen.findAll('.work-row').flatMap((row, place) => (row.find('.buffered-image img').exists() ? place : []))
  return { screen, scrollTop, layoutCount, tell, covered }
}

it('looks for the covers of the works that are near, and keeps those that were found', async () => {
  const { scrollTop, covered } = showWorks({ lists: { ...NO_WORKS, novels: many(story, 40) } })
  await flushPromises()
  // The window ends at 956, which is 326 below the list's top, so rows of 190 put places 0 and 1
  // in sight. One more row on each side is near, which adds place 2.
  expect(covered()).toEqual([0, 1, 2])
  scrollTop.value = 4000
  await flushPromises()
  // At 4000 the rows from 16 up to 22 are in range, and one neighbour on each side makes it 15 to
  // 23. The first three keep their covers although they are far away now.
  expect(covered()).toEqual([0, 1, 2, 15, 16, 17, 18, 19, 20, 21, 22, 23])
})

it("shows an icon for a cover that can't be had, until the work gets another", async () => {
  // Neither an address nor a file that can be found, so the lookup ends in a failure and not in a
  // cover.
  const lost = { ...story, coverUrl: null, coverMediaId: 'lost' }
  const { screen, covered } = showWorks({ lists: { ...NO_WORKS, novels: [lost, story] } })
  await flushPromises()
  expect(covered()).toEqual([1])
  await screen.get('.buffered-image img').trigger('error')
  expect(covered()).toEqual([])
  await screen.setProps({
    view: { ...nothing, lists: { ...NO_WORKS, novels: [{ ...lost, coverUrl: 'https://media.tavlo.test/new.jpg' }] } },
  })
  await flushPromises()
  // A new address alone doesn't bring the cover back: the failure is remembered until coverMediaId
  // changes as well.
  expect(covered()).toEqual([])
  const other = { ...lost, coverMediaId: 'found', coverUrl: 'https://media.tavlo.test/new.jpg' }
  await screen.setProps({ view: { ...nothing, lists: { ...NO_WORKS, novels: [other] } } })
  await flushPromises()
  expect(covered()).toEqual([0])
})

it('finds promo videos by where they stand, however high they are, and again after a hidden page was shown', async () => {
  // Stands in for layout, which the test's DOM doesn't do: titles with the long sign make a row
  // 400 high, others 190. They alternate, so two rows take 590.
  const heightOf = (row: Element): number => (row.querySelector('[aria-label*="长"]') ? 400 : 190)
  let isHidden = true
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(function (this: HTMLElement) {
    // While the page is hidden no row has a height, and the measurement is thrown away. Later a
    // row's top is the sum of the heights before it.
    const rows = this.matches('.work-row') && !isHidden ? [...(this.parentElement?.children ?? [])] : []
    const above = rows.slice(0, rows.indexOf(this)).reduce((sum, row) => sum + heightOf(row), 0)
    return new DOMRect(0, above, 400, rows.length > 0 ? heightOf(this) : 0)
  })
  const promos = many(promo, 40).map((one, place) => ({ ...one, title: place % 2 ? '长' : '短' }))
  const { scrollTop, layoutCount, covered } = showWorks({ tab: 'promos', lists: { ...NO_WORKS, promos } })
  await flushPromises()
  expect(covered()).toEqual([])
  isHidden = false
  // Tells the list that the page was laid out again. Nothing else would make it measure, since
  // neither the works nor the scroll position has changed.
  layoutCount.value += 1
  await flushPromises()
  // The window reaches 326 into the list. The rows at 0 and 190 begin above that, the one at 590
  // doesn't, but is near as their neighbour.
  expect(covered()).toEqual([0, 1, 2])
  scrollTop.value = 99_999
  await flushPromises()
  // Far beyond the end, the last screenful counts: the list is 11800 high, so the window is taken
  // to begin at 10844. Place 36 ends at 10810, so 37 is the first in sight and 36 its neighbour.
  expect(covered()).toEqual([0, 1, 2, 36, 37, 38, 39])
})

it('has those works watched that are in sight and under review', async () => {
  // Every third work is under review, beginning with the first.
  const novels = many(story, 20).map((one, place) => ({ ...one, reviewState: place % 3 ? 'published' : 'reviewing' }))
  const lists = { ...NO_WORKS, novels }
  const { screen, scrollTop, tell } = showWorks({ lists })
  const watched = (): unknown => tell.mock.lastCall
  expect(watched()).toEqual(['visible-pending', ['s0']])
  scrollTop.value = 1000
  await nextTick()
  // The rows from 0 up to 6 are in range at 1000, and of these 0, 3 and 6 are under review.
  expect(watched()).toEqual(['visible-pending', ['s0', 's3', 's6']])
  scrollTop.value = 1001
  await nextTick()
  // One pixel further the same works are in sight, so there is no third report after those at
  // mounting and at 1000.
  expect(tell).toHaveBeenCalledTimes(2)
  await screen.setProps({ view: { ...nothing, lists, isShown: false } })
  expect(watched()).toEqual(['visible-pending', []])
})

const premiere: MyPremiereItem = {
  id: 'e',
  dramaId: 'd',
  dramaTitle: '末班轮渡',
  status: 'booking',
  slotLabel: '',
  deadlineAt: '',
  assistCount: 1,
  threshold: 9,
  remain: 8,
  cancelReason: null,
  watchReserveCount: null,
}
const paging = { hasMore: true, busy: false, failed: false }

it.each<[string, Partial<MineWorksView>, string, string[]]>([
  ['nothing told yet', {}, '把你的想法变成一个故事', ['open-create']],
  ['no video', { tab: 'dramas' }, '选择一个故事，把它做成视频', ['select-works-tab', 'novels']],
  ['no promo video', { tab: 'promos' }, '从已完成的故事生成第一部宣发视频', ['select-works-tab', 'novels']],
  ['no premiere', { tab: 'premieres' }, '选择一部视频，申请你的第一场首映礼', ['select-works-tab', 'dramas']],
  ['a failed list', { tab: 'dramas', state: 'error' }, '视频加载失败', ['retry-region', 'dramas']],
  [
    'an old list',
    { tab: 'premieres', state: 'stale', lists: { ...NO_WORKS, premieres: [premiere] } },
    '首映礼更新失败，显示上次结果',
    ['retry-region', 'premieres'],
  ],
  ['more stories', { lists: { ...NO_WORKS, novels: [story] }, storyPaging: paging }, '加载更多', ['load-more-stories']],
  [
    'more that failed',
    { lists: { ...NO_WORKS, novels: [story] }, storyPaging: { ...paging, failed: true } },
    '加载失败，点击重试',
    ['load-more-stories'],
  ],
])('leads on from %s', async (_where, view, words, wish) => {
  const { screen, tell } = showWorks(view)
  expect(screen.text()).toContain(words)
  // Rows have buttons of their own, so only those outside are ways on. If there were none, the
  // last report would still be the one about works under review, and the test would fail.
  const ways = screen.findAll('button').filter((button) => !button.element.closest('.work-row'))
  await ways.at(-1)?.trigger('click')
  expect(tell).toHaveBeenLastCalledWith(...wish)
})

// Compares the whole text, so anything extra fails: no hint to make a first video while
// productions may stand above, and no button for more stories below a failed list.
it.each<[string, Partial<MineWorksView>, string]>([
  ['promo videos that are being made', { tab: 'promos', hasProductions: true }, ''],
  ['no premiere of one kind', { tab: 'premieres', premiereFilter: 'booking' }, '暂无助力中的首映礼'],
  ['a failed list with more', { state: 'error', storyPaging: paging }, '作品加载失败重试'],
])('says no more than it knows of %s', (_what, view, words) => {
  expect(showWorks(view).screen.text()).toBe(words)
})

it('gives a premiere the cover of its video', async () => {
  const drama = { ...story, assetId: 'd', kind: 'drama' } as unknown as WorkItem
  // A premiere has no picture itself and borrows that of the video with its dramaId. The second
  // one's video isn't in the list, so its row stays without.
  const premieres = [premiere, { ...premiere, id: 'e2', dramaId: 'gone' }]
  const { covered } = showWorks({ tab: 'premieres', lists: { ...NO_WORKS, premieres, dramas: [drama] } })
  await flushPromises()
  expect(covered()).toEqual([0])
})
