/*
 * Mounts SecurityForm with two inputs and a button between them, and checks what Enter does on
 * each.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { nextTick } from 'vue'
import SecurityForm from './SecurityForm.vue'

it('leads from field to field with the keyboard’s own button, and lets a button do what it says', async () => {
  const form = { error: '', errorField: '', isSendingCode: false, isSubmitting: false }
  const view = mount(SecurityForm, {
    props: { title: '密码', heading: '重设密码', text: '', mode: 'next' as const, form },
    slots: { default: '<input id="code" /><button type="button">显示</button><input id="password" />' },
    attachTo: document.body,
  })
  /** Whether the browser goes on to press the button or to send the form. */
  async function enter(selector: string): Promise<boolean> {
    const element = view.get<HTMLElement>(selector).element
    element.focus()
    // dispatchEvent gives false once a handler has prevented the default, so true means the key is
    // left to the browser.
    const isLeft = element.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }),
    )
    await nextTick()
    return isLeft
  }
  // The focus passes over the button to the next input. On the last input Enter is left alone, so
  // that the browser can send the form.
  expect([await enter('#code'), document.activeElement?.id]).toEqual([false, 'password'])
  expect(await enter('#password')).toBe(true)
  expect([await enter('button[type=button]:not([aria-label])'), document.activeElement?.textContent]).toEqual([
    true,
    '显示',
  ])
})
