/*
 * Checks the rules that turn a candidate's state into a button, a status text and leave to draw
 * again, then mounts the sheet to see how long a typed wish lives. The rule tests call plain
 * functions with a preview and a few facts. The sheet tests press buttons by their text and read
 * what was emitted. Both start from the same preview, which is ready, can be modified and has one
 * seen picture, so a case names just what differs.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { operation } from '../../workbench/tiles/test-stage'
import { emptyPreview, previewImage, type PromoCandidatePreview } from './candidate-preview'
import { candidateAction, canModify, readableDefinition, statusMessage } from './candidate-sheet'
import PromoCandidateSheet from './PromoCandidateSheet.vue'
import { prop } from './test-assets'

const requirement = prop('umbrella')
const drawn = operation('draw', ['a'])
const tileOf = (key: string) => ({
  key,
  requirementId: 'umbrella',
  name: '道具候选 1',
  thumbnail: '',
  media: [],
  generation: drawn,
  origin: 'result' as const,
  state: 'ready' as const,
  result: drawn.candidates[0],
})
/**
 * The picture is loaded but not prepared. One of the two is enough for `areImagesUsable`, which
 * `canModify` needs besides the ready phase.
 */
const preview = (more: Partial<PromoCandidatePreview> = {}): PromoCandidatePreview => ({
  ...emptyPreview(tileOf('one'), requirement),
  phase: 'ready',
  canModify: true,
  images: [previewImage('front', 'data:,', { loaded: true })],
  ...more,
})
const waiting = (state: string) =>
  preview({ phase: 'waiting', tile: { ...tileOf('one'), generation: operation('draw', [], { state }) } })

// Rows follow the order of the branches in `candidateAction`. A ready preview needs `imageReady`,
// so the second row is disabled, while a loading one needs `canCheckImage` instead. With
// `pending`, a retry is offered for an unverified use, or for another use once that is blocked;
// otherwise the button just waits.
it.each([
  ['确认使用', 'confirm', true, preview(), { imageReady: true }],
  ['确认使用', 'confirm', false, preview(), {}],
  ['确认使用', 'confirm', false, preview(), { imageReady: true, pending: true }],
  ['准备中…', 'confirm', false, preview({ phase: 'loading' }), {}],
  ['确认使用', 'confirm', true, preview({ phase: 'loading' }), { canCheckImage: true }],
  ['重新准备', 'recoverView', true, preview({ phase: 'failed' }), {}],
  ['重新准备', 'recoverView', true, preview({ phase: 'pending' }), {}],
  ['重试确认', 'recover', true, preview(), { pending: true, retryUnverifiedUse: true }],
  ['重试确认', 'recover', true, preview(), { pending: true, anotherUsePending: true, confirmationState: 'blocked' }],
  ['上一项确认中…', 'confirm', false, preview(), { pending: true, anotherUsePending: true }],
  ['重试', 'confirm', true, waiting('blocked'), {}],
  ['重试', 'confirm', false, waiting('blocked'), { pending: true }],
  ['继续生成', 'confirm', true, waiting('preparing'), { pending: true, generationPending: true }],
  ['刷新进度', 'confirm', true, waiting('running'), {}],
  ['继续整套确认', 'continue', true, preview(), { batchPending: true }],
] as const)('offers "%s" (%s), enabled: %s', (label, intent, isEnabled, shown, facts) => {
  expect(candidateAction({ preview: shown, ...facts })).toMatchObject({ label, intent, isDisabled: !isEnabled })
})

it('sells no other picture that could not be chosen yet', () => {
  expect([false, true].map((batchPending) => canModify({ preview: preview(), batchPending }))).toEqual([true, false])
})

it('offers nothing for what can only be looked at, and speaks to people only', () => {
  // `readOnly` without `adopted` means there is nothing to press. An adopted preview would still
  // get a button.
  expect(candidateAction({ preview: preview({ readOnly: true }) })).toBeNull()
  expect(statusMessage({ preview: preview({ message: '正在同步处理进度，请稍候…' }) })).toBe('')
  // Just the leading machine line is cut, together with its line break.
  expect(readableDefinition('scene: background.3\n雨夜的车站')).toBe('雨夜的车站')
})

it('closes what was typed for one picture when another one is looked at', async () => {
  const sheet = mount(PromoCandidateSheet, { props: { preview: preview() } })
  const press = (text: string) =>
    sheet
      .findAll('button')
      .find((button) => button.text().includes(text))
      ?.trigger('click')
  await press('重新生成')
  await sheet.get('textarea').setValue('换成红色')
  await press('确认生成')
  expect(sheet.emitted('regenerate')?.[0]).toMatchObject(['换成红色', expect.any(Function), 'edit'])
  // Only the tile key differs, "one" against "two", and that alone must close the editor.
  // `dismissEditor` then returns false because nothing is open any more.
  await sheet.setProps({ preview: preview({ tile: tileOf('two') }) })
  expect(sheet.find('textarea').exists()).toBe(false)
  expect(sheet.vm.dismissEditor()).toBe(false)
  expect(sheet.emitted('dismissRegeneration')).toBeUndefined()
  sheet.unmount()
})

it('has the wish for another picture again after the app was closed, until it was taken', async () => {
  getAccountState().login('linwan')
  const open = async () => {
    const sheet = mount(PromoCandidateSheet, { props: { preview: preview() } })
    await sheet
      .findAll('button')
      .find((button) => button.text().includes('重新生成'))
      ?.trigger('click')
    return { sheet, text: () => sheet.get('textarea').element.value }
  }
  const first = await open()
  await first.sheet.get('textarea').setValue('换成红色')
  // Unmounting stands for closing the app: the next sheet is a new instance, so the text must have
  // been kept outside the component.
  first.sheet.unmount()

  const again = await open()
  expect(again.text()).toBe('换成红色')
  await again.sheet
    .findAll('button')
    .find((button) => button.text() === '确认生成')
    ?.trigger('click')
  // The second argument of the event is a callback. The wish is given up when it is called, not
  // when the button is pressed.
  const [, done] = again.sheet.emitted<[string, () => void]>('regenerate')?.[0] ?? []
  done?.()
  again.sheet.unmount()
  expect((await open()).text()).toBe('')
  getAccountState().logout()
})
