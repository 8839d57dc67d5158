/*
 * Checks that tags are trimmed and compared trimmed, and that blank or overlong text is reported
 * before a full list.
 */
import { expect, it } from 'vitest'
import { validateTag } from './work-tags'

const eight = Array.from('一二三四五六七八')

it.each([
  [['亲情'], ' 家庭 ', ['亲情', '家庭']],
  [eight, '  ', '请输入标签'],
  [eight, '一个足足有十三个字那么长的标签', '标签最多 12 个字'],
  [[' 家庭'], '家庭 ', '这个标签已经加过了'],
  [eight, '家庭', '标签最多 8 个'],
])('adds to %j the tag "%s": %j', (tags, text, outcome) => {
  const result = validateTag(tags, text)
  expect(result.ok ? result.tags : result.message).toEqual(outcome)
})
