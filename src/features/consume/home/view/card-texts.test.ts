/*
 * Checks the words on a card: the offer to watch the whole work, the introduction, the note below
 * it and the filing label. `workOf` turns a sample entry into a work of the wanted kind, and the
 * tables pair its changes with the exact text.
 */
import { expect, it } from 'vitest'
import { sampleEntry } from '../../../../../tests/support/home-feed'
import type { FeedContentItem } from '../../content/feed-item'
import { introTextOf, normalizeFilingLabel, noteOf, watchLabelOf } from './card-texts'

const episode = (summary: string) => ({ episodeId: 'e3', episodeNumber: 3, title: '雾', summary })
const workOf = (contentKind: string, changes: Partial<FeedContentItem> = {}): FeedContentItem => {
  const work = sampleEntry('a', changes)
  return { ...work, publicContentCard: { ...work.publicContentCard, contentKind } }
}

// An unknown number of episodes is written as 0 and still reads as a series. Only a single episode
// makes it a video, and 61 seconds round up to 2 minutes.
it.each<[Partial<FeedContentItem>, string, string]>([
  [{ episodeCount: 12 }, '观看完整剧情 · 全12集', '合集 · 全12集'],
  [{ episodeCount: null }, '观看完整剧情 · 全0集', '合集 · 全0集'],
  [{ episodeCount: 1 }, '观看完整视频', '合集'],
  [{ episodeCount: 1, fullEpisodeDurationSeconds: 61 }, '观看完整视频 · 共2分钟', '合集 · 共2分钟'],
])('offers the whole drama of %o as "%s", and as "%s" on some phones', (changes, usual, collection) => {
  const drama = workOf('drama', changes)
  expect([watchLabelOf(drama, false), watchLabelOf(drama, true)]).toEqual([usual, collection])
})

// Spaces around a summary are cut off. If nothing is left, the two non-breaking spaces after the
// episode number go too.
it.each<[string, Partial<FeedContentItem>, string]>([
  ['drama', { previewEpisode: episode(' 起雾了。 ') }, '第3集\u00A0\u00A0起雾了。'],
  ['drama', { previewEpisode: episode('  ') }, '第3集'],
  ['drama', { previewEpisode: episode('起雾了。'), independentPreviewSummary: '' }, ''],
  ['drama', { independentPreviewSummary: ' 三个人，一张票。' }, '三个人，一张票。'],
  ['novel', { previewEpisode: episode('起雾了。') }, ''],
])('introduces a %s with %o as "%s"', (kind, changes, text) => {
  expect(introTextOf(workOf(kind, changes))).toBe(text)
})

it.each([
  ['promo_video', true, 'AI辅助生成 · 肖像权已授权'],
  ['promo_video', false, '宣发视频'],
  ['drama', true, 'AI辅助生成 · 肖像权已授权'],
  ['drama', false, ''],
  ['novel', true, ''],
])('notes under a %s (made with AI: %s) "%s"', (kind, isMadeWithAi, note) => {
  // The AI note takes the place of the one for promo videos.
  expect(noteOf(workOf(kind, isMadeWithAi ? { showAiLabel: true } : {}))).toBe(note)
})

// The leading word changes only in the first row. The second lacks the year in brackets, and the
// third has something before that word.
it.each([
  ['Orlenta网微剧备字（2025）第1号', 'Tavlo网微剧备字（2025）第1号'],
  ['Orlenta网微剧备字第1号', 'Orlenta网微剧备字第1号'],
  ['（浙）Orlenta网微剧备字（2025）第1号', '（浙）Orlenta网微剧备字（2025）第1号'],
])('shows the filing %s as %s', (filing, shown) => expect(normalizeFilingLabel(filing)).toBe(shown))
