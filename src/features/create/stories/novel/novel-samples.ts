/*
 * Holds one made-up story as progress, meta and title suggestions, which the `visualSeed` paths
 * return in place of a server's answer.
 */
import type { NovelMeta, NovelProgress } from './novel-records'

/** For looking at a page without a story of one's own. */
const SAMPLE = { novelId: 'sample-red-umbrella', title: '外婆的红伞', serverVersion: 1, published: false }

/**
 * Labels are written out, because samples don't pass through the schema that derives them.
 */
export const SAMPLE_PROGRESS: NovelProgress = {
  ...SAMPLE,
  chapters: 7,
  wordCount: 12_300,
  wordCountLabel: '1.2w',
  stageDoneLabel: '4/6',
  promoReady: false,
  readCountLabel: null,
}

export const SAMPLE_META: NovelMeta = {
  ...SAMPLE,
  authorName: '林晚',
  tags: ['亲情', '回忆'],
  coverHint: '雨巷里的一把红伞',
  visibility: 'private_draft',
  releasePreset: null,
}

export const SAMPLE_TITLES = ['外婆的红伞', '灯笼巷的雨', '往我这边歪的伞'].map((text) => ({
  text,
  reason: '取自故事里反复出现的那把伞',
  disclosureMark: 'visual-seed',
}))
