/*
 * Mounts the dialog with different balances and requirements and compares the whole sentence it
 * shows.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import PointsInsufficientDialog from './PointsInsufficientDialog.vue'

// A negative requirement or a NaN balance is left out of the text, while a balance of -300 is
// shown as it is.
it.each([
  [{ requiredPoints: 1200 }, '本次操作需要预留 1,200 积分，请补充积分后继续。'],
  [{ requiredPoints: 0, comparison: 'gt' as const }, '继续操作需要可用积分大于 0，请补充积分后继续。'],
  [
    { requiredPoints: 30, availablePoints: -300, comparison: 'gte' as const },
    '启动创作需要至少 30 积分，最终按实际消耗结算。你当前的可用积分为 -300 积分。请补充积分后继续。',
  ],
  [{ requiredPoints: -1, availablePoints: Number.NaN }, '当前可用积分不足。请补充积分后继续。'],
])('says with %j how many points are missing', (props, text) => {
  const dialog = mount(PointsInsufficientDialog, { props })
  expect(dialog.get('#points-missing-text').text()).toBe(text)
  dialog.unmount()
})
