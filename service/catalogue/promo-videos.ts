/*
 * Builds the catalogue's trailers from a short table when the module loads. Each row supplies its
 * own texts, films and view count, while the owner, the tags and the publishing time come from the
 * story that the row names. A row whose story can't be found stops the load with an error, so a
 * promo video in this list has a story behind it.
 */
import { stories } from './stories'
import type { PromoVideo } from './work'

type Row = [name: string, storyId: string, title: string, subtitle: string, films: PromoVideo['films'], views: number]

/**
 * The name becomes the releaseId, so it must be unique here. The storyId may repeat: 'bookshop'
 * and 'porridge' both belong to one story.
 */
const rows: Row[] = [
  [
    'bookshop',
    'story-bookshop',
    '《旧书店不打烊》先导预告',
    '第一封信，寄给三十年前的自己',
    ['snow', 'kitchen'],
    48_200,
  ],
  ['sword', 'story-sword-school', '《江湖补习班》招生啦', '学费：一坛酒，或者一个故事', ['forest', 'stage'], 73_900],
  ['lamps', 'story-river-lamps', '《河灯不渡人》人物预告·青禾', '她放的不是灯，是名字', ['lanterns', 'snow'], 126_500],
  ['whale', 'story-dreaming-line', '《九号线梦见了鲸》概念片', '下一站，太平洋', ['metro', 'sea'], 9_400],
  ['key', 'story-seventh-key', '《第七把钥匙》60 秒看懂七扇门', '别眨眼，钥匙在第三个镜头', ['train', 'rain'], 311_700],
  ['village', 'story-forty-years', '《给孙女讲四十年》第一讲', '从一盏煤油灯说起', ['lake', 'lighthouse'], 64_800],
  ['moon', 'story-moon-fever', '《月亮也会发烧》哄睡版预告', '声音请调到最小', ['stage', 'lanterns'], 37_300],
  ['salt', 'story-salt-lake', '《盐湖以西三百里》路上版', '没有台词，只有风', ['sea', 'forest'], 15_600],
  ['rain', 'story-umbrella', '《雨停之前别回头》读者剪辑', '那把红伞，原来是她自己买的', ['rain', 'snow'], 92_100],
  ['porridge', 'story-bookshop', '《旧书店不打烊》番外·早市', '书店隔壁，粥刚刚好', ['kitchen', 'rain'], 21_500],
  [
    'lighthouse',
    'story-salt-lake',
    '《盐湖以西三百里》终章预告',
    '陆地的尽头，还有人亮着灯',
    ['lighthouse', 'lake'],
    18_800,
  ],
]

/** A trailer comes two weeks after its story. */
export const promoVideos = rows.map(([name, storyId, title, subtitle, films, views]) => {
  const story = stories.find(({ releaseId }) => releaseId === storyId)
  if (!story) throw new Error(`${name} is the trailer of no story`)
  // The sum is in milliseconds, and toISOString writes UTC: a story of 22:10 at +08:00 gets a
  // trailer at 14:10Z, fourteen days later.
  const publishedAt = new Date(Date.parse(story.publishedAt) + 14 * 86_400_000).toISOString()
  const { owner, tags } = story
  // The const assertion keeps the literal type that a film cover needs; a plain string would fail
  // the check against PromoVideo below.
  const cover = `${films[0] ?? 'rain'}-cover-1` as const
  return {
    kind: 'promo_video',
    releaseId: `promo-${name}`,
    title,
    subtitle,
    tags,
    owner,
    publishedAt,
    views,
    cover,
    films,
    storyId,
  } satisfies PromoVideo
})
