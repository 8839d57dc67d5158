/*
 * Checks which event each way out of the login sheet emits: `confirm` from the button that holds
 * the focus after opening, `close` from the rest.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import HomeLoginSheet from './HomeLoginSheet.vue'

async function openSheet() {
  const sheet = mount(HomeLoginSheet, { props: { action: '查看关注' }, attachTo: document.body })
  // Waits for the focus, because the first test clicks whatever element holds it.
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('立即登录'))
  return sheet
}

afterEach(() => void document.body.replaceChildren())

it('offers to sign in first', async () => {
  const sheet = await openSheet()
  expect(sheet.get('h2').text()).toBe('登录后查看关注')
  document.activeElement?.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(sheet.emitted()).toMatchObject({ confirm: [[]] })
  sheet.unmount()
})

it('takes every other way out for a no', async () => {
  const sheet = await openSheet()
  await sheet.get('section').trigger('click')
  // A click on the section must not close the sheet, though one on `.sheet` does.
  expect(sheet.emitted('close')).toBeUndefined()
  await sheet.get('.sheet').trigger('click')
  await sheet.get('[aria-label=关闭]').trigger('click')
  await sheet.get('.login-sheet__later').trigger('click')
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  // One close each from `.sheet`, 关闭, the later button and Escape.
  expect([sheet.emitted('close')?.length, sheet.emitted('confirm')]).toEqual([4, undefined])
  sheet.unmount()
})
