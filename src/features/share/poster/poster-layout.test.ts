import { expect, it } from 'vitest'
import { layoutSharePoster } from './poster-layout'
import { wrapShareText } from './wrap-text'

it('breaks a long title into lines of about equal length', () => {
  const layoutOf = (title: string) => layoutSharePoster({ title, description: '', kindLabel: '视频', stats: [] })
  expect(layoutOf('雨'.repeat(17)).title.map((line) => line.length)).toEqual([9, 8])
  expect(layoutOf('雨夜\n归人').title).toEqual(['雨夜', '归人'])
  const { captionY, statsY, stubY, height, stats } = layoutOf('雨夜')
  expect([captionY, statsY, stubY, height]).toEqual([450, 488, 558, 698])
  expect(stats.map(({ label, value }) => label + value)).toEqual(['获赞—', '收藏—', '分享—'])
})

it('does not break a count in two', () => {
  const stats = ['12.3w', 'TavloAPP', '一个很长的笔名'].map((value) => ({ label: '作者', value }))
  const { statLines } = layoutSharePoster({ title: '雨夜', description: '', kindLabel: '故事', stats })
  expect(statLines.map(({ value }) => value)).toEqual([['12.3w'], ['TavloAPP'], ['一个很长的', '笔名']])
})

it('keeps whole characters and empty lines', () => {
  expect(wrapShareText('🌧🌧🌧\r\n', 10, 20)).toEqual(['🌧🌧', '🌧', ''])
})

it('begins no line with a mark that closes the one before', () => {
  expect(wrapShareText('她问：“雨停了？”没人答。', 10, 70)).toEqual(['她问：“雨停', '了？”没人答。'])
})
