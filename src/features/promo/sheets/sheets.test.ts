/*
 * Mounts three promo components by themselves and checks them from the outside, through button
 * texts, clicks and emitted events, including clicks that must have no effect.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import PromoExitDialog from './PromoExitDialog.vue'
import PromoIntroScreen from './PromoIntroScreen.vue'
import PromoSheet from './PromoSheet.vue'

it.each([
  [undefined, false, '生宣发视频', false],
  [undefined, true, '生宣发视频', false],
  ['loading', false, '生宣发视频正在准备…', true],
  ['loading', true, '查看已有制作', false],
  ['failed', false, '重试读取费用', false],
  ['failed', true, '查看已有制作或重试', false],
] as const)(
  'offers what can be started: policy %s, production to read %s',
  (status, canReadExisting, label, isBusy) => {
    // Spreading an undefined status adds no key, so the first two rows test the component with
    // `pointPolicyStatus` left out.
    const props = { busy: false, error: '', canReadExisting, ...(status && { pointPolicyStatus: status }) }
    const screen = mount(PromoIntroScreen, { props })
    const button = screen.findAll('button').at(-1)
    expect([button?.text(), button?.attributes('aria-busy') === 'true']).toEqual([label, isBusy])
  },
)

it('stays open while another layer lies over it', async () => {
  const sheet = mount(PromoSheet, { props: { title: '选择人物', inactive: true } })
  await sheet.get('.sheet').trigger('click')
  expect(sheet.emitted('close')).toBeUndefined()
  await sheet.setProps({ inactive: false })
  await sheet.get('.sheet').trigger('click')
  // One event after two clicks shows that the first was dropped, not kept for later.
  expect(sheet.emitted('close')).toHaveLength(1)
})

it('lets the creator leave without saving when nothing can be saved', async () => {
  const dialog = mount(PromoExitDialog, { props: { busy: false, saveDisabled: true, error: '' } })
  // The two buttons are told apart by their order alone. A test click does nothing on a disabled
  // button, hence no `save` event below.
  const [discard, save] = dialog.findAll('button')
  await save?.trigger('click')
  await discard?.trigger('click')
  expect([dialog.emitted('save'), dialog.emitted('discard')]).toEqual([undefined, [[]]])
})
