/*
 * Mounts the row of persons and the sheet by themselves and drives them through props, clicks and
 * emitted events, without a client or server. The tests cover retrying a lost picture, the
 * messages for an empty or unread row, drawing one period anew, and the limit on loading more by
 * itself.
 */
import { mount } from '@vue/test-utils'
import { expect, it, onTestFinished, vi } from 'vitest'
import { nextTick } from 'vue'
import type { PersonLibraryItem } from './library-items'
import type { PersonPreview } from './person-library-types'
import PromoPersonLibrary from './PromoPersonLibrary.vue'
import PromoPersonSheet from './PromoPersonSheet.vue'

const item = (name: string, more: Partial<PersonLibraryItem> = {}): PersonLibraryItem => ({
  person_id: name,
  display_name: name,
  thumbnail: `data:${name}`,
  source: 'library',
  selected: false,
  ...more,
})
const openRow = (items: PersonLibraryItem[], more: object = {}) =>
  mount(PromoPersonLibrary, { props: { items, generating: [], ready: true, ...more } })

it('loads a lost face again at a tap, and opens nobody with it', async () => {
  const row = openRow([item('苏云')])
  await row.get('img').trigger('error')
  expect(row.text()).toContain('重试图片')
  await row.get('[aria-label="重试苏云的图片"]').trigger('click')
  // The retry brings the picture element back and emits no `open`; only the tap on the person
  // below does.
  expect([row.find('img').exists(), row.emitted('open')]).toEqual([true, undefined])
  await row.get('[aria-label="预览人物苏云"]').trigger('click')
  expect(row.emitted('open')).toEqual([['苏云']])
})

// An empty row has three reasons not to say so: somebody is being drawn, more pages are to come,
// or reading failed. A row with persons can still be loading.
it('says that there is nobody only when nobody is on the way', () => {
  const drawn = [{ key: 'draw', name: '小满' }]
  expect(openRow([]).text()).toContain('还没有人物')
  expect(openRow([], { generating: drawn }).text()).not.toContain('还没有人物')
  expect(openRow([], { more: true }).text()).not.toContain('还没有人物')
  expect(openRow([], { error: '暂未读取', ready: false }).text()).toContain('人物库加载失败')
  expect(openRow([item('苏云', { ready: false })], { ready: false }).text()).toContain('正在加载人物库')
})

it('draws one age of a chosen person anew, and steps back from that first', async () => {
  const images = [{ key: 'one', url: 'data:', loaded: true, failed: false }]
  const period = { id: 'young', label: '青年', required: true, definition: '', state: 'ready' as const, images }
  const preview: PersonPreview = {
    personId: 'one',
    name: '苏云',
    roleId: 'hero',
    periods: [period],
    loading: false,
    message: '',
  }
  const props = { preview, confirmed: true, imageReady: true, historyReady: true }
  const sheet = mount(PromoPersonSheet, { props, global: { stubs: { transition: true } } })
  // Looked up anew at each call, so that it finds the button as last rendered.
  const again = () => sheet.findAll('button').find((button) => button.text() === '重新生成')
  await sheet.setProps({ batchPending: true })
  expect(again()?.attributes('disabled')).toBeDefined()
  await sheet.setProps({ batchPending: false })
  await again()?.trigger('click')
  await sheet.get('textarea').setValue('短发')
  await sheet
    .findAll('button')
    .find((button) => button.text() === '确认生成')
    ?.trigger('click')
  // Only the period and the wording are compared; further arguments of the event are left open.
  expect(sheet.emitted('regenerate')?.[0]?.slice(0, 2)).toEqual(['young', '短发'])
  await sheet.setProps({ regenerating: true })
  // The first call has an editor to close and says so with true. The second finds none and returns
  // false, which leaves the step back to the caller, and no second event is emitted.
  expect([sheet.vm.dismissEditor(), sheet.vm.dismissEditor()]).toEqual([true, false])
  expect(sheet.emitted('dismissRegeneration')).toHaveLength(1)
  sheet.unmount()
})

it('fills a short row by itself, but asks no more of a server that only repeats its persons', async () => {
  // Gives the row a fixed width to fill, which doesn't depend on any layout in the test; it is put
  // back afterwards.
  const width = vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(400)
  onTestFinished(() => width.mockRestore())
  const row = openRow([item('苏云')], { more: true })
  const asked = () => row.emitted('more')?.length ?? 0
  // Plays one answer: the state goes to loading, then back to null together with the items.
  const answer = async (items: PersonLibraryItem[]) => {
    await row.setProps({ moreState: 'loading' })
    await row.setProps({ items, moreState: null })
    await nextTick()
  }
  await nextTick()
  // Thirty answers with the same person lead to ten requests in all, the one made at mounting
  // included. A new person then allows the eleventh.
  for (let count = 0; count < 30; count += 1) await answer([item('苏云')])
  expect(asked()).toBe(10)
  await answer([item('苏云'), item('小满')])
  expect(asked()).toBe(11)
})
