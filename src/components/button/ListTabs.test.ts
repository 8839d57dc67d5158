/*
 * Presses keys on the selected tab and checks that choice and focus move together, past either end
 * of the list too.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { ref } from 'vue'
import ListTabs from './ListTabs.vue'

const TABS = [
  { id: 'invited', label: '受邀采访' },
  { id: 'ongoing', label: '采访中' },
  { id: 'ended', label: '已结束' },
]

// The first two rows go past an end and come out at the other: right from the third tab gives the
// first, left from the first gives the third.
it.each([
  ['ArrowRight', 'ended', 'invited'],
  ['ArrowLeft', 'invited', 'ended'],
  ['ArrowLeft', 'ended', 'ongoing'],
  ['Home', 'ended', 'invited'],
  ['End', 'invited', 'ended'],
])('goes with %s from %s to %s', async (key, from, to) => {
  const chosen = ref(from)
  const tabs = mount(
    {
      components: { ListTabs },
      setup: () => ({ chosen, TABS }),
      template: '<ListTabs v-model="chosen" label="采访分类" :tabs="TABS" />',
    },
    { attachTo: document.body },
  )
  await tabs.get('[aria-selected="true"]').trigger('keydown', { key })
  expect(chosen.value).toBe(to)
  expect(document.activeElement?.getAttribute('aria-selected')).toBe('true')
  tabs.unmount()
})
