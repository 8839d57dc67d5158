import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import CastReviewScreen from './CastReviewScreen.vue'

it.each(['婉拒', '要求重传', '通过参演'])('shows in the button "%s" that it runs, and in no other', async (name) => {
  const view = mount(CastReviewScreen, { props: { hasRecord: true, reason: '光线太暗' } })
  const buttons = () =>
    view.findAll('button').filter((button) => ['婉拒', '要求重传', '通过参演'].includes(button.text()))
  await buttons()
    .find((button) => button.text() === name)
    ?.trigger('click')
  await view.setProps({ busy: true, actionsDisabled: true })
  const running = buttons().filter((button) => button.attributes('aria-busy'))
  expect(running.map((button) => button.text())).toEqual([name])
  await view.setProps({ busy: false })
  expect(buttons().some((button) => button.attributes('aria-busy'))).toBe(false)
})
