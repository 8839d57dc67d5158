/*
 * Mounts the purchase screen with loading and checking both set, and expects its busy element to
 * show the label followed by 查询中….
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import PointsPurchaseScreen from './PointsPurchaseScreen.vue'

it('speaks of a question, not of another purchase, while it asks what became of the last one', () => {
  const props = { packages: [], selectedId: '', ctaLabel: '查询购买结果', retryAvailable: true }
  const screen = mount(PointsPurchaseScreen, { props: { ...props, submitLoading: true, checking: true } })
  expect(screen.get('[aria-busy]').text()).toBe('查询购买结果查询中…')
})
