/*
 * Holds the sample stories and one private story as plain data that is ready when the module
 * loads. A helper fills in what can be derived, the id from the novel's name and the chapter and
 * word counts from its text, so these can't drift from the novel. The private story is built in
 * the same way but stays out of the public array; lookups by id add it separately, so that it can
 * be found without being listed.
 */
import { countCharacters, novels, type NovelName } from '../novels/novels'
import type { Story } from './work'

/**
 * Leaves out exactly the four fields that the helper below sets, so an entry that tries to give
 * its own count or id doesn't compile.
 */
type StoryFacts = Omit<Story, 'kind' | 'releaseId' | 'chapterCount' | 'wordCount'>

/**
 * The name must be a key of novels, which the compiler checks. 'umbrella' becomes
 * 'story-umbrella', and that id is what trailers and dramas hold as their storyId, so renaming a
 * novel means changing it there too.
 */
const story = (name: NovelName, facts: StoryFacts): Story => ({
  kind: 'novel',
  releaseId: `story-${name}`,
  chapterCount: novels[name].length,
  wordCount: countCharacters(name),
  ...facts,
})

/**
 * The entries aren't sorted by date, so code that needs an order has to sort them itself.
 */
export const stories: readonly Story[] = [
  story('umbrella', {
    title: '雨停之前别回头',
    subtitle: '一把伞撑了七年，伞下的人换了三个',
    tags: ['都市', '慢热', '下雨天'],
    owner: 'linwan',
    publishedAt: '2026-03-14T22:10:00+08:00',
    views: 284_600,
    cover: 'rain-cover-2',
  }),
  story('bookshop', {
    title: '旧书店不打烊',
    subtitle: '每本书里都夹着一封没有寄出的信',
    tags: ['都市', '治愈', '书信'],
    owner: 'linwan',
    publishedAt: '2026-11-11T11:11:00+08:00',
    views: 96_800,
    cover: 'snow-cover-2',
  }),
  story('seventh-key', {
    title: '第七把钥匙',
    subtitle: '山城的每一级台阶，都有人在数',
    tags: ['悬疑', '反转', '山城'],
    owner: 'chenmo',
    publishedAt: '2025-12-01T20:00:00+08:00',
    views: 1_320_500,
    cover: 'train-cover-2',
  }),
  story('river-lamps', {
    title: '河灯不渡人',
    subtitle: '渡得了魂，渡不了她',
    tags: ['古风', '宿命', '虐恋'],
    owner: 'tangli',
    publishedAt: '2026-02-12T20:00:00+08:00',
    views: 760_900,
    cover: 'lanterns-cover-2',
  }),
  story('forty-years', {
    title: '给孙女讲四十年',
    subtitle: '一个语文老师的村史，一天讲一件',
    tags: ['乡土', '家书', '老照片'],
    owner: 'heqingshan',
    publishedAt: '2026-01-01T08:00:00+08:00',
    views: 418_000,
    cover: 'kitchen-cover-2',
  }),
  story('dreaming-line', {
    title: '九号线梦见了鲸',
    subtitle: '写代码的人，替地铁写了一份梦境日志',
    tags: ['科幻', '脑洞', '猫'],
    owner: 'zhouyi',
    publishedAt: '2026-08-20T23:50:00+08:00',
    views: 12_700,
    cover: 'metro-cover-2',
  }),
  story('moon-fever', {
    title: '月亮也会发烧',
    subtitle: '写给大人的童话：难受的时候，要多喝水',
    tags: ['治愈', '童话', '夜班'],
    owner: 'guyun',
    publishedAt: '2026-04-02T03:20:00+08:00',
    views: 352_400,
    cover: 'stage-cover-2',
  }),
  story('salt-lake', {
    title: '盐湖以西三百里',
    subtitle: '摄影师不肯露脸，却拍下了所有人的背影',
    tags: ['公路', '纪录', '西北'],
    owner: 'suye',
    publishedAt: '2026-05-06T18:00:00+08:00',
    views: 88_300,
    cover: 'sea-cover-2',
  }),
  story('sword-school', {
    title: '江湖补习班',
    subtitle: '天下第一开了个班，只收不想学武的人',
    tags: ['武侠', '轻喜', '师徒'],
    owner: 'tangli',
    publishedAt: '2026-10-10T10:10:00+08:00',
    views: 205_100,
    cover: 'forest-cover-1',
  }),
  story('anthology', {
    title: '一口气读完',
    subtitle: '十个故事，不分章，适合很长的火车',
    tags: ['合集', '长读'],
    owner: 'linwan',
    publishedAt: '2026-12-01T09:00:00+08:00',
    views: 4_300,
    cover: 'train-cover-1',
  }),
]

/** Only people with its link may read it. */
export const privateStory: Story = {
  ...story('grandma-letter', {
    title: '外婆的信',
    subtitle: '她不识字，却留下了一盒信',
    tags: ['家书'],
    owner: 'linwan',
    publishedAt: '2026-12-10T21:00:00+08:00',
    views: 12,
    cover: 'kitchen-cover-1',
  }),
  shareToken: 'for-the-family',
}
