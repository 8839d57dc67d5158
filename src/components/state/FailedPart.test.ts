/*
 * Checks that the button label carries its waiting text once `loading` is given, even as false,
 * and lacks the attribute otherwise.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import FailedPart from './FailedPart.vue'

it.each([
  [undefined, undefined],
  [false, '读取中'],
])('leaves room beside its message only where it may wait (%s)', (loading, kept) => {
  const part = mount(FailedPart, { props: { message: '评论加载结果未知，请重试', loading } })
  expect(part.get('.button-label').attributes('data-wait-label')).toBe(kept)
})
