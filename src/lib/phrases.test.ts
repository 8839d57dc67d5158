/*
 * Checks where a line is cut into phrases. Put together again, the pieces of each case give the
 * whole text, separators and line breaks included.
 */
import { expect, it } from 'vitest'
import { phrasesOf } from './phrases'

it.each([
  ['facts', '微信提现 · 2026/12/23 20:35 · 未确认', ['微信提现', ' · ', '2026/12/23 20:35', ' · ', '未确认']],
  ['a title with more behind it', '《旧书店》先导预告', ['《旧书店》', '先导预告']],
  ['a name with a dot inside', '约翰·史密斯来了，你好。', ['约翰·', '史密斯来了，', '你好。']],
  ['lines of their own', '处理中\n请稍候', ['处理中', '\n', '请稍候']],
])('cuts %s where a breath would be taken', (_, text, phrases) => {
  expect(phrasesOf(text)).toEqual(phrases)
})
