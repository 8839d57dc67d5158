/*
 * Mounts the friend picker with plain props and reads its text and disabled attributes. Each case
 * starts from the same bare props and overrides only what it is about, so a difference in the
 * result comes from that override.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import ShareFriendPicker from './ShareFriendPicker.vue'

type Props = InstanceType<typeof ShareFriendPicker>['$props']

const nothing: Props = {
  friends: [],
  ready: false,
  selected: [],
  loading: false,
  hasMore: false,
  query: '',
  message: '',
  busy: false,
  sent: [],
  pending: false,
}

it.each<[string, Partial<Props>, string | undefined]>([
  ['before the first friends have arrived', {}, undefined],
  ['without friends', { ready: true }, '暂无好友'],
  ['without a match', { ready: true, query: '林' }, '未找到匹配的好友'],
  ['after a failure', { message: '好友读取失败' }, '好友读取失败重试'],
])('says what is missing %s', (_when, changes, text) => {
  // The block is absent in the first case, so it is looked up with find; get would throw there.
  const empty = mount(ShareFriendPicker, { props: { ...nothing, ...changes } }).find('.failed-page')
  expect(empty.exists() ? empty.text() : undefined).toBe(text)
})

it('keeps choice and search as they are while sends await their confirmation', () => {
  const friends = [{ userId: 'a', name: '林晚' }]
  const props = { ...nothing, ready: true, friends, selected: ['a'], sent: ['a'], pending: true, hasMore: true }
  const picker = mount(ShareFriendPicker, { props })
  // A disabled control has the attribute as an empty string and an enabled one gives undefined, so
  // three empty strings mean that all three are locked.
  const frozen = ['input', '[role=checkbox]', '.list-end'].map((part) => picker.get(part).attributes('disabled'))
  expect(frozen).toEqual(['', '', ''])
  expect(picker.get('[role=checkbox]').text()).toContain('已发送')
  expect(picker.text()).toContain('重试未确认项')
})

it.each([
  [{ preparing: true }, '正在准备…'],
  [{ busy: true }, '发送中…'],
])('says that it sends only once it does: %o', (changes, waiting) => {
  const picker = mount(ShareFriendPicker, { props: { ...nothing, ready: true, ...changes } })
  expect(picker.get('[aria-busy]').text()).toBe(`发送${waiting}`)
})
