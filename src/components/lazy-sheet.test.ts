/*
 * Opens a sheet through its lazy wrapper with three kinds of loader: one that delivers, one that
 * never settles and one that rejects. `open` mounts the wrapper closed, and `set` then changes
 * props as a page would. Props and slot have to reach the sheet, and `onClose` has to be called
 * when there is no sheet to ask for it.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { afterEach, expect, it } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { lazySheet } from './lazy-sheet'

const Sheet = defineComponent({
  props: { visible: Boolean, shownTitle: { type: String, default: '' } },
  emits: ['close'],
  setup:
    (props, { slots }) =>
    () =>
      h('p', props.visible ? [props.shownTitle, slots.default?.()] : 'left'),
})

afterEach(messages.hideToast)

function open(load: () => Promise<{ default: typeof Sheet }>) {
  // The wrapper declares no such prop, so the title travels as an attribute and Vue matches it to
  // `shownTitle`.
  const props = { visible: false, 'shown-title': '分享' } as object
  const view = mount(lazySheet(load), { props, slots: { default: () => '给好友' } })
  return { view, set: (props: object) => view.setProps(props as never) }
}

it('comes with all that it is given, and stays until it has left', async () => {
  const { view, set } = open(async () => ({ default: Sheet }))
  expect(view.text()).toBe('')
  await set({ visible: true })
  await flushPromises()
  expect(view.text()).toBe('分享给好友')
  await set({ visible: false })
  // The word comes from the sheet's own render; an empty text would mean that the wrapper had
  // dropped it on closing.
  expect(view.text()).toBe('left')
})

it('does not hold the page while it is on its way, or when it can not come', async () => {
  const closed: string[] = []
  const waiting = open(() => new Promise(() => {}))
  await waiting.set({ visible: true, onClose: () => closed.push('by the way back') })
  // Nothing is drawn yet, so it is the wrapper's own layer that has to answer the key.
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  const lost = open(() => Promise.reject(new TypeError('Failed to fetch dynamically imported module')))
  await lost.set({ visible: true, onClose: () => closed.push('by a lost connection') })
  await flushPromises()
  expect(closed).toEqual(['by the way back', 'by a lost connection'])
  expect(messages.state.toast?.text).toBe('网络异常，请稍后重试')
})

it('is refused by the types for a sheet that could not be closed without its script', () => {
  const Question = defineComponent({ emits: ['finish'], setup: () => () => null })
  // @ts-expect-error Nothing that it emits closes it.
  expect(lazySheet(async () => ({ default: Question }))).toBeDefined()
})
