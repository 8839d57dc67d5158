/*
 * Mounts the PIN dialog with a `submit` that rejects 1111 and accepts other PINs, then types three
 * entries in turn: an incomplete one, a wrong one and a right one.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import MinorPinDialog from './MinorPinDialog.vue'

it('takes four digits and nothing else, says what was wrong, and closes once the PIN is right', async () => {
  const sent: string[] = []
  const submit = async (pin: string) => {
    sent.push(pin)
    if (pin === '1111') throw new ApiClientError('forbidden', '', { serverCode: 'minor_mode_credential_incorrect' })
  }
  const dialog = mount(MinorPinDialog, {
    props: { title: '', message: '', confirmLabel: '确认关闭', submit },
    attachTo: document.body,
  })
  const field = dialog.find('input')
  const enter = async (pin: string) => {
    await field.setValue(pin)
    await field.trigger('keydown', { key: 'Enter' })
    await flushPromises()
    return dialog.find('[role=alert]')
  }

  expect((await enter('1x2')).text()).toBe('请输入 4 位监护密码')
  // The letter is dropped from 1x2, and the two digits left are too few to be submitted.
  expect([field.element.value, sent]).toEqual(['12', []])
  expect((await enter('1111')).text()).toBe('监护密码不正确，请重新输入')
  expect(field.element.value).toBe('')
  // After a wrong PIN the field is emptied and keeps the focus for the next attempt.
  expect(document.activeElement).toBe(field.element)
  expect(dialog.emitted('close')).toBeUndefined()
  expect((await enter('2580')).exists()).toBe(false)
  // One close event without arguments.
  expect([sent, dialog.emitted('close')]).toEqual([['1111', '2580'], [[]]])
  dialog.unmount()
})
