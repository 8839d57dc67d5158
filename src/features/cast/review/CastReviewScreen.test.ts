import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import CastReviewScreen from './CastReviewScreen.vue'

it.each(['婉拒', '要求重传', '通过参演'])('shows in the button "%s" that it runs, and in no other', async (name) => {
  const view = mount(CastReviewScreen, { props: { hasRecord: true, reason: '光线太暗' } })
  const running = () => view.findAll('button[aria-busy]').map((button) => button.text())
  await view
    .findAll('button')
    .find((button) => button.text() === name)
    ?.trigger('click')
  await view.setProps({ busy: true, actionsDisabled: true })
  expect(running()).toEqual([`${name} 提交中…`])
  await view.setProps({ busy: false })
  expect(running()).toEqual([])
})
