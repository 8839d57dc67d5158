/*
 * Mounts the review screen with plain props and checks its status notice and the busy mark of its
 * decision buttons.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import CastReviewScreen from './CastReviewScreen.vue'

it.each(['success', 'warning'] as const)('tells what came of a decision in the colour of the actor: %s', (kind) => {
  const statusMessage = '已重新读取最新参演状态。'
  const view = mount(CastReviewScreen, { props: { hasRecord: true, statusMessage, statusKind: kind } })
  expect(view.get('.state-notice').classes()).toContain(`state-notice--${kind}`)
})

it.each(['婉拒', '要求重传', '通过参演'])('shows in the button "%s" that it runs, and in no other', async (name) => {
  const view = mount(CastReviewScreen, { props: { hasRecord: true, reason: '光线太暗' } })
  const running = () => view.findAll('button[aria-busy]').map((button) => button.text())
  await view
    .findAll('button')
    .find((button) => button.text() === name)
    ?.trigger('click')
  // The screen has to remember which button was pressed, because `busy` alone doesn't name the
  // decision. Comparing the whole array also proves that the other buttons carry no busy mark.
  await view.setProps({ busy: true, actionsDisabled: true })
  expect(running()).toEqual([`${name} 提交中…`])
  await view.setProps({ busy: false })
  expect(running()).toEqual([])
})
