/*
 * Checks captions, the cleaning of texts and short counts, mainly at the lengths and numbers where
 * the result changes.
 */
import { expect, it } from 'vitest'
import { buildShareCaption, clampShareText, formatShareCount } from './share-caption'
import type { ShareKindLabel } from './share-kinds'

// The ending for 视频 has 16 characters and leaves 14: twelve and two marks just fit, while twenty
// are cut to eleven and an ellipsis. For 故事 it has 12 and leaves 18.
it.each<[string, ShareKindLabel, string]>([
  ['雨'.repeat(12), '视频', `《${'雨'.repeat(12)}》真实故事改编视频，精彩推荐给你！`],
  ['雨'.repeat(20), '视频', `《${'雨'.repeat(11)}…》真实故事改编视频，精彩推荐给你！`],
  ['🌧'.repeat(17), '故事', `《${'🌧'.repeat(15)}…》真实故事，值得分享给你！`],
  ['《雨夜》', '故事', '《雨夜》真实故事，值得分享给你！'],
  ['《雨夜》与《晴天》', '故事', '《雨夜》与《晴天》真实故事，值得分享给你！'],
  ['《雨夜》归来', '故事', '《雨夜》归来真实故事，值得分享给你！'],
  [`《雨夜》${'雨'.repeat(15)}`, '故事', `《雨夜${'雨'.repeat(13)}…》真实故事，值得分享给你！`],
  ['《雨夜》与《晴天》', '名片', '《雨夜》与《晴天》'],
])('recommends %s as %s', (title, kind, caption) => expect(buildShareCaption(title, kind)).toBe(caption))

it("prefers the sharer's own words, of at most thirty characters", () => {
  expect(buildShareCaption('雨夜', '故事', '  ')).toBe('《雨夜》真实故事，值得分享给你！')
  expect(buildShareCaption('雨夜', '故事', ` ${'🌧'.repeat(40)}`)).toBe('🌧'.repeat(30))
  expect(clampShareText('\n一起\t看 ')).toBe('一起 看')
})

it('shortens counts', () => {
  // 9999 rounds to 10.0 and so reads 10k, not 1w. The last three are no counts and give a dash.
  const counts = [0, 999, 1000, 1234, 9999, 10_000, 12_345, -5, 2.5, undefined]
  expect(counts.map(formatShareCount)).toEqual(['0', '999', '1k', '1.2k', '10k', '1w', '1.2w', '—', '—', '—'])
})
