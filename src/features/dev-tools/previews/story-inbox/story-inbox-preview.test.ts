/*
 * Drives the mounted inbox by its button labels, checking that flows open and lead back to the
 * cards and that a card's request shows up as a toast.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import StoryInboxPreview from './StoryInboxPreview.vue'

/**
 * Attached to the document because the opened text is looked for in the whole body, so each test
 * has to unmount the view again.
 */
function open() {
  const view = mount(StoryInboxPreview, { attachTo: document.body })
  // Matches the visible text or the aria-label exactly; without a match nothing is clicked.
  const tap = (label: string) =>
    view
      .findAll('button')
      .find((button) => [button.text(), button.attributes('aria-label')].includes(label))
      ?.trigger('click')
  return { view, tap }
}

it.each([
  ['预览采用与编辑流程', '确认故事版本'],
  ['预览语音时长布局', '1:00'],
])('opens "%s" and comes back to the cards', async (label, text) => {
  const { view, tap } = open()
  await tap(label)
  await expect.poll(() => document.body.textContent).toContain(text)
  await tap('取消')
  await tap('返回')
  expect(view.text()).toContain('十八岁那年')
  view.unmount()
})

it('names what a card asks for instead of opening it', async () => {
  const { view, tap } = open()
  await tap('阅读《十八岁那年》')
  expect(messages.state.toast?.text).toBe('read')
  view.unmount()
})
