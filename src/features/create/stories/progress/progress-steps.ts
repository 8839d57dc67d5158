/*
 * Turns a story's progress, its film and the state of its review into the rows of a step list,
 * with texts ready to show. It works from its arguments alone and names each button's action by an
 * intent, so carrying that out is left to the caller. `published` settles the release step, while
 * `promoReady` settles the video step and unlocks the two that depend on it.
 */
import type { StoryFilm } from '@/features/wallet/production/story-production'
import type { NovelProgress } from '../novel/novel-records'

export type ProgressIntent =
  | 'edit-novel'
  | 'open-trailer'
  | 'open-read'
  | 'open-invite'
  | 'open-production'
  | 'open-conference'

export interface WorkProgressStep {
  title: string
  /** "plain": it can be done at any time. */
  state: 'done' | 'current' | 'locked' | 'plain'
  caption: string
  /**
   * Set for the premiere step alone. The invitation step can be locked while its button isn't
   * disabled, so don't derive one from the other.
   */
  action: { label: string; intent: ProgressIntent; disabled?: boolean }
}

const UNPUBLISHED = '完成资料并提交审核后上线'
/**
 * A state without an entry, such as '', falls back to `UNPUBLISHED`; null has its own entry, so
 * "not read yet" and "no review" stay apart.
 */
const REVIEWS: ReadonlyMap<string | null, string> = new Map([
  // Whoever has just submitted it isn't asked to do so. The line keeps its place.
  [null, '\u00a0'],
  ['reviewing', '审核中，通过后自动上线'],
  ['rejected', '审核未通过，修改资料后可重新提交'],
])

/** The way from a text to its premiere. */
export function workProgressSteps(
  progress: NovelProgress,
  film: StoryFilm | null = null,
  reviewState: string | null = '',
): WorkProgressStep[] {
  const { chapters, wordCountLabel, published, promoReady, readCountLabel } = progress
  const afterPromo = promoReady ? 'plain' : 'locked'
  // An array, so that a missing count leaves no empty part between two separators.
  const readers = readCountLabel ? [`${readCountLabel} 阅读`] : []
  // The page's test picks the release step by index 1.
  return [
    {
      title: '故事编辑',
      state: chapters > 0 ? 'done' : 'current',
      caption: `PC 已完成 · ${chapters} 章 · ${wordCountLabel} 字`,
      action: { label: '阅读', intent: 'open-read' },
    },
    {
      title: '故事发布',
      state: published ? 'done' : 'current',
      caption: published
        ? ['App 可阅读', ...readers, '可许愿成剧'].join(' · ')
        : (REVIEWS.get(reviewState) ?? UNPUBLISHED),
      action: { label: '资料', intent: 'edit-novel' },
    },
    {
      title: '宣发视频',
      state: promoReady ? 'done' : 'current',
      caption: promoReady ? '宣发视频已就绪 · 可分享与邀请参演' : '选择出演方式，生成宣发视频并分享',
      action: { label: promoReady ? '查看' : '去设置', intent: 'open-trailer' },
    },
    {
      title: '邀请好友来演',
      state: afterPromo,
      caption: promoReady ? '查看角色与参演邀请' : '请先生成宣发视频后再邀请好友参演',
      action: { label: '邀请', intent: 'open-invite' },
    },
    {
      title: '视频制作',
      state: 'plain',
      caption: film?.label ?? '采用文稿后即可购买专业承制',
      action: { label: film ? '查看' : '承制', intent: 'open-production' },
    },
    {
      title: '首映礼',
      state: afterPromo,
      caption: promoReady ? '查看首映礼申请与进展' : '请先生成宣发视频后再申请首映礼',
      action: { label: '申请', intent: 'open-conference', disabled: !promoReady },
    },
  ]
}
