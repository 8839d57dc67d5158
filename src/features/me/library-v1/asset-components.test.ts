/*
 * Mounts the asset form and the detail view and checks them by their visible buttons. The form
 * tests go through `openForm`, which plays the parent by merging each change and passing the draft
 * back, so a later press sees the result of the earlier ones. The detail tests pass sample records
 * with small changes and compare the buttons on offer or the text of the save button.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { createAssetDraft, type AssetDraft } from './asset-draft'
import AssetLibraryDetail from './AssetLibraryDetail.vue'
import AssetLibraryForm from './AssetLibraryForm.vue'
import type { AssetKind, AssetLibraryRecord } from './asset-records'
import { sampleAssets } from './preview-samples'

/** Every change is merged, as its owner does it. */
function openForm(kind: AssetKind, changes: Partial<AssetDraft>) {
  const state = { draft: { ...createAssetDraft(kind), ...changes } }
  const form = mount(AssetLibraryForm, {
    props: {
      draft: state.draft,
      busy: false,
      selecting: null,
      // Without handing the merged draft back, the form would keep showing its first props and a
      // second press couldn't undo the first.
      onChange(change: Partial<AssetDraft>) {
        state.draft = { ...state.draft, ...change }
        void form.setProps({ draft: state.draft })
      },
    },
  })
  // Labels must match exactly. A group narrows the search by its `aria-label`, which is needed
  // where the same age can be pressed both as photo period and as drawing period.
  const buttonOf = (label: string, group = '') =>
    form.findAll(group ? `[aria-label="${group}"] button` : 'button').find((button) => button.text() === label)
  // `press` does nothing when no such button exists, so a wrong label shows up only in the later
  // expectation.
  return { state, form, press: async (...names: [string, string?]) => buttonOf(...names)?.trigger('click'), buttonOf }
}

it('keeps the age of the photos among those that are drawn', async () => {
  const { state, press, buttonOf } = openForm('character', { mode: 'photo' })
  await press('青年', '照片时期')
  await press('幼年', '生成时期')
  expect(buttonOf('青年', '生成时期')?.attributes()).toMatchObject({ 'aria-pressed': 'true', disabled: '' })
  await press('幼年', '生成时期')
  // The photo age stays out of `periods`: "幼年" was added and taken away again, which leaves an
  // empty list, while "青年" is shown as pressed because of `sourcePeriod` alone.
  expect([state.draft.sourcePeriod, state.draft.periods]).toEqual(['youth', []])
})

it('takes one sex and any other traits', async () => {
  const { state, press } = openForm('character', { mode: 'ai' })
  // "男性" replaces "女性" because that group is single; the second "短发" takes the first one back.
  // Left over are "男性" and "卷发".
  for (const tag of ['女性', '短发', '男性', '卷发', '短发']) await press(tag)
  expect(state.draft.traits).toEqual(['男性', '卷发'])
})

it('takes a year or an era, and no more characters than there may be', async () => {
  const { state, form, press } = openForm('scene', { mode: 'ai' })
  await press('民国')
  await form.get('[aria-label="年份"]').setValue('1998')
  expect(state.draft).toMatchObject({ year: '1998', era: '' })
  await press('当代')
  expect(state.draft).toMatchObject({ year: '', era: '当代' })
  await press('当代')
  expect(state.draft.era).toBe('')
  const name = form.get<HTMLInputElement>('[aria-label="资产名称"]')
  // Each lantern is one code point but two UTF-16 units, so a cut by `length` would leave 15. The
  // input itself must be cut too, not just the draft.
  await name.setValue('🏮'.repeat(31))
  expect([state.draft.name, name.element.value]).toEqual(Array(2).fill('🏮'.repeat(30)))
})

/**
 * Relies on the order of the samples: the first must be a character, the second a prop.
 */
const [character, prop] = sampleAssets() as [AssetLibraryRecord, AssetLibraryRecord]
const silence = {
  audioUrl: '',
  audioDirty: false,
  recording: false,
  recordSeconds: 0,
  playing: false,
  position: 0,
  duration: 0,
}
const drawing = (state: 'running' | 'unknown') => ({ generation: { operationKey: 'k', taskId: null, state } })

// Each row lists the exact buttons in order. A missing picture adds "创建形象", a running drawing
// shows "生成中" in its place, and an unknown one offers a check instead of a new drawing. `readOnly`
// leaves nothing.
it.each<[string, AssetLibraryRecord, string[]]>([
  ['a character', character, ['重新生成', '上传音频', '开始录音', '删除资产']],
  ['a character without a picture', { ...character, variants: {} }, ['创建形象', '上传音频', '开始录音', '删除资产']],
  ['a prop', prop, ['删除资产']],
  ['a prop without a picture', { ...prop, result: null }, ['创建形象', '删除资产']],
  ['a prop that is being drawn', { ...prop, result: null, ...drawing('running') }, ['生成中', '删除资产']],
  ['a prop whose drawing is unknown', { ...prop, result: null, ...drawing('unknown') }, ['核对结果', '删除资产']],
  ['a catalogued prop', { ...prop, result: null, readOnly: true }, []],
])('offers what can be done with %s', (_case, asset, offered) => {
  const detail = mount(AssetLibraryDetail, { props: { asset, period: 'youth', busy: false, ...silence } })
  // Tabs are left out because they switch the view and do nothing to the asset.
  expect(detail.findAll('button:not([role=tab])').map((button) => button.text())).toEqual(offered)
})

it('says that a voice is saved only while it is, not while the next one is begun', async () => {
  const props = { ...silence, asset: character, period: 'youth' as const, busy: false, audioUrl: 'a', audioDirty: true }
  const detail = mount(AssetLibraryDetail, { props })
  await detail.setProps({ busy: true })
  // `busy` alone must not claim a save, since it is also set when a recording begins. The label
  // may change only after the save button was pressed.
  const whileRecordingBegins = detail.text().includes('保存中…')
  await detail.setProps({ busy: false })
  const save = detail.findAll('button').find((button) => button.text() === '保存声音')
  await save?.trigger('click')
  await detail.setProps({ busy: true })
  expect([whileRecordingBegins, save?.text()]).toEqual([false, '保存声音保存中…'])
})
