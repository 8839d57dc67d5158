/*
 * Drives real layers on a mounted page through one shared list of names, `open`. The page draws a
 * layer for a name in that list, and a way back reaches `close` through the layer's `back`, which
 * takes the name out again. The DOM follows only after a tick, so a test has to await `settle`
 * between changing the list and looking at the focus, the z-index or the hidden elements.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h, nextTick, shallowReactive, useTemplateRef } from 'vue'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { pause } from '@/lib/pause'
import { isLayerOpen, useLayer } from './layers'
import { PageStack, pressBack, relaunchPage, startPageHost } from './page-host'
import { DOUBLE_TAP_MS } from '@/lib/double-tap'

const NAMES = ['comments', 'report', 'picker', 'question']

/** In order of opening. */
const open = shallowReactive<string[]>([])
/**
 * May be called for a name that has gone already. Without the check, `indexOf` would give -1 and
 * `splice` would take away the newest layer instead.
 */
const close = (name: string) => void (open.includes(name) && open.splice(open.indexOf(name), 1))

/**
 * The outer element carries the z-index and the inner one is the panel. The button's text is the
 * layer's name, so `focused()` can be compared with an entry of `open`.
 */
const Layer = defineComponent(
  (props: { name: string }) => {
    const panel = useTemplateRef<HTMLElement>('panel')
    const zIndex = useLayer({
      panel: () => panel.value,
      first: (element) => element.querySelector('button'),
      back: () => close(props.name),
    })
    return () =>
      h('div', { id: props.name, style: { zIndex: zIndex.value } }, h('div', { ref: 'panel' }, h('button', props.name)))
  },
  { props: ['name'] },
)

/**
 * Drawn in the order of `NAMES`, not of opening: with `open` at ['question', 'comments'], comments
 * stands first in the DOM and still has to lie on top. So only the z-index can put it there.
 */
const Page = defineComponent(() => () => [
  h('button', { id: 'opener' }, '评论'),
  ...NAMES.filter((name) => open.includes(name)).map((name) => h(Layer, { key: name, name })),
])

let stack: VueWrapper

beforeEach(async () => {
  startPageHost({ pages: () => () => Promise.resolve({ default: Page }), hooks: {} })
  stack = mount(PageStack, { attachTo: document.body })
  await relaunchPage('/pages/consume/player')
  // Makes the opener the last used control, to which the focus returns when the last layer has
  // gone.
  stack.get<HTMLElement>('#opener').element.focus()
})
afterEach(() => {
  stack.unmount()
  open.length = 0
})

/**
 * The first tick draws the change. The second lets `takeFocus` run, which `openLayer` puts off by
 * a tick of its own.
 */
const settle = async (): Promise<void> => {
  await nextTick()
  await nextTick()
}
const focused = () => document.querySelector('button:focus')?.textContent

/** The same numbers at every run. */
function createDice(seed: number): (sides: number) => number {
  let state = seed
  return (sides) => {
    // The product stays far below 2 ** 53, so the numbers are exact. Seed 7 gives 337897 first,
    // and 337897 % 4 = 1 picks 'report'; then 1278240558 % 4 = 2 opens it.
    state = (state * 48_271) % 2_147_483_647
    return state % sides
  }
}

async function press(key: string): Promise<void> {
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
}

it('keeps the newest on top, whatever is opened, stepped back or goes by itself', async () => {
  const roll = createDice(7)
  for (let step = 0; step < 3000; step += 1) {
    const name = NAMES[roll(NAMES.length)] ?? ''
    const before = [...open]
    // 0 is the way back, 1 is Escape, and 2 or 3 close the named layer if it is open and open it
    // otherwise.
    const way = roll(4)
    if (way === 0) await pressBack()
    else if (way === 1) await press('Escape')
    else if (before.includes(name)) close(name)
    else open.push(name)
    const expected = way < 2 ? before.slice(0, -1) : before.filter((one) => one !== name)
    // After a way back the whole list counts. Otherwise the named layer is left out on both sides,
    // so one comparison serves for opening and closing.
    expect(open.filter((one) => way < 2 || one !== name)).toEqual(expected)
    await settle()

    const layers = open.map((one) => stack.get<HTMLElement>(`#${one}`).element)
    const heights = layers.map(({ style }) => Number(style.zIndex))
    expect(heights).toEqual([...heights].sort((one, other) => one - other))
    expect(layers.map((layer) => layer.firstElementChild?.hasAttribute('inert'))).toEqual(
      layers.map((layer) => layer !== layers.at(-1)),
    )
    // Just one element may be left for screen readers: the newest layer, or the opener when none
    // is open.
    expect([stack.get('#opener').element, ...layers].filter((one) => !one.hasAttribute('aria-hidden'))).toEqual([
      layers.at(-1) ?? stack.get('#opener').element,
    ])
    expect(focused()).toBe(open.at(-1) ?? '评论')
    expect(isLayerOpen()).toBe(open.length > 0)
  }
})

it('lets nobody hear what the page draws below a layer, and changes nothing that says so itself', async () => {
  const page = stack.get('.page').element
  const heard = () => [...page.querySelectorAll('p:not([aria-hidden=true])')].map(({ textContent }) => textContent)
  page.insertAdjacentHTML('beforeend', '<p aria-hidden="true">装饰</p><p aria-hidden="false">工具栏</p><p>价格</p>')
  open.push('question')
  await settle()
  // Drawn while the layer is open, so only the `MutationObserver` can hide it.
  page.insertAdjacentHTML('beforeend', '<p>新价格</p>')
  await settle()
  expect(heard()).toEqual(['工具栏'])
  open.length = 0
  await settle()
  // '装饰' stays hidden, since closing takes `aria-hidden` only from elements that the layers had
  // marked themselves.
  expect(heard()).toEqual(['工具栏', '价格', '新价格'])
})

it('takes no second tap for what lies below a layer that has just gone', async () => {
  const heard: string[] = []
  const opener = stack.get<HTMLElement>('#opener').element
  opener.addEventListener('click', () => heard.push('opener'))
  const tap = (element: Element, clientY: number): void => {
    element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientY }))
    element.dispatchEvent(new MouseEvent('click', { bubbles: true, clientY, detail: 1 }))
  }
  tap(opener, 600)
  open.push('question')
  await settle()
  const send = stack.get('#question button').element
  tap(send, 600)
  // It shows now that it waits.
  send.replaceWith('…')
  open.length = 0
  await settle()
  // Close to the last tap in time and only 10 px away, so it isn't heard. The next one comes just
  // as soon but 300 px off, and counts.
  tap(opener, 610)
  expect(heard).toEqual(['opener'])
  tap(opener, 300)
  await pause(DOUBLE_TAP_MS)
  tap(opener, 600)
  expect(heard).toEqual(['opener', 'opener', 'opener'])

  open.push('question')
  await settle()
  await pause(DOUBLE_TAP_MS)
  // Lands on the outer element, beside the panel. The tap at the same height after closing is
  // expected to be heard.
  tap(stack.get('#question').element, 600)
  open.length = 0
  await settle()
  tap(opener, 600)
  expect(heard).toHaveLength(4)
})
