/*
 * Checks how poster texts are broken and placed, and the words for each kind. Exact positions and
 * breaks are expected, so a changed width estimate, font size or gap shows up here.
 */
import { expect, it } from 'vitest'
import { shareKindOf, type ShareKindLabel } from '../share-kinds'
import { layoutSharePoster } from './poster-layout'
import { wrapShareText } from './wrap-text'

it('breaks a long title into lines of about equal length', () => {
  const layoutOf = (title: string) => layoutSharePoster({ title, description: '', kindLabel: '视频', stats: [] })
  // Seventeen characters of 22 px need 374 px and have 344, so two lines. The narrowest width that
  // still gives two is 198, nine characters.
  expect(layoutOf('雨'.repeat(17)).title.map((line) => line.length)).toEqual([9, 8])
  expect(layoutOf('雨夜\n归人').title).toEqual(['雨夜', '归人'])
  const { captionY, statsY, stubY, height, stats } = layoutOf('雨夜')
  // 418 + 26 + 6 = 450. The empty caption still takes a line: 450 + 18 + 20 = 488. The stats are
  // 48 high, so the stub is at 488 + 48 + 22 = 558, and 200 more make 758.
  expect([captionY, statsY, stubY, height]).toEqual([450, 488, 558, 758])
  expect(stats.map(({ label, value }) => label + value)).toEqual(['获赞—', '收藏—', '分享—'])
})

it('does not break a count in two', () => {
  const stats = ['12.3w', 'TavloAPP', '一个很长的笔名'].map((value) => ({ label: '作者', value }))
  const { statLines } = layoutSharePoster({ title: '雨夜', description: '', kindLabel: '故事', stats })
  // A column has about 98.7 px for text. Five characters of 18 px take 90, and a sixth would need
  // 108.
  expect(statLines.map(({ value }) => value)).toEqual([['12.3w'], ['TavloAPP'], ['一个很长的', '笔名']])
})

it('breaks no date in two, but an address', () => {
  expect(wrapShareText('想在 2026-12-26 05:32 首映。', 10, 120)).toEqual(['想在 ', '2026-12-26 ', '05:32 首映。'])
  // Thirteen Latin characters are too many for one piece of up to ten, so t, a and v go singly.
  // The remaining ten are one piece again and move to the next line together.
  expect(wrapShareText('见tavlo.example', 10, 120)).toEqual(['见tav', 'lo.example'])
})

it('keeps whole characters and empty lines', () => {
  expect(wrapShareText('🌧🌧🌧\r\n', 10, 20)).toEqual(['🌧🌧', '🌧', ''])
})

it('begins no line with a mark that closes the one before', () => {
  // 了？” is one piece of 30 px. After the 60 px before it, it would pass 70, so it moves down with
  // its marks.
  expect(wrapShareText('她问：“雨停了？”没人答。', 10, 70)).toEqual(['她问：“雨停', '了？”没人答。'])
})

it.each<[ShareKindLabel, string, string]>([
  ['主页', '创作者名片', '扫码查看个人主页'],
  ['App邀请', 'App邀请分享', '扫码下载TavloApp'],
  ['首映礼纪念', '首映礼纪念', '扫码查看首映礼'],
  ['故事', '故事分享', '扫码阅读完整故事'],
  ['视频', '视频分享', '扫码观看完整视频'],
])('invites to scan a poster of %s', (kind, posterTitle, scanHint) => {
  expect(shareKindOf(kind)).toMatchObject({ posterTitle, scanHint })
})
