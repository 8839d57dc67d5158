/*
 * Runs useTagEditing on a plain array instead of a real draft. Each table row writes one tag and
 * compares a single outcome, which is either the refusal or the resulting tags. The last test
 * covers taps on ready-made tags when there are already too many.
 */
import { expect, it } from 'vitest'
import { useTagEditing } from './tag-editing'

function open(...own: string[]) {
  const said: string[] = []
  let tags: readonly string[] = own
  const editing = useTagEditing({
    read: () => tags,
    change: (next) => (tags = next),
    refuse: (text) => said.push(text),
  })
  // Edit comes first because it puts the old tag into the text, which would overwrite what was
  // written. An empty "edited" stands for a new tag.
  const write = (text: string, edited = ''): void => {
    editing.edit(edited)
    editing.text.value = text
    editing.submit()
  }
  // The last refusal wins over the tags, so a row that expects tags also shows that nothing was
  // refused.
  return { ...editing, write, outcome: () => said.at(-1) ?? tags.join() }
}

it.each<[what: string, own: string[], text: string, edited: string, outcome: string]>([
  ['trims a new one', ['慢热'], ' 下雨天 ', '', '慢热,下雨天'],
  ['needs a text', [], ' ', '', '请输入自定义标签'],
  ['has a limit', [], '一二三四五六七八九', '', '自定义标签最多 8 个字'],
  ['knows those that are offered', ['真实故事'], '真实故事', '', '标签已存在'],
  ['leaves one as it is', ['慢热', '下雨天'], '慢热', '慢热', '慢热,下雨天'],
  ['changes one of too many', ['一', '二', '三', '四'], '五', '二', '一,五,三,四'],
  ['adds none to enough', ['一', '二', '三'], '四', '', '最多选择 3 个标签'],
  [
    'shortens an old one',
    ['一二三四五六七八九十'],
    '一二三四五六七八九',
    '一二三四五六七八九十',
    '自定义标签最多 8 个字',
  ],
])('a written tag: %s', (_what, own, text, edited, outcome) => {
  const tags = open(...own)
  tags.write(text, edited)
  expect(tags.outcome()).toBe(outcome)
})

// Four tags are over the limit of three: adding is refused and the text stays, while taking one
// away still works.
it('keeps half a word when a tap is refused, and takes tags away from too many', () => {
  const tags = open('真实故事', '二', '三', '四')
  tags.text.value = '半'
  tags.toggle('治愈日常')
  expect([tags.outcome(), tags.text.value]).toEqual(['最多选择 3 个标签', '半'])
  const fewer = open('真实故事', '二', '三', '四')
  fewer.toggle('真实故事')
  expect(fewer.outcome()).toBe('二,三,四')
})
