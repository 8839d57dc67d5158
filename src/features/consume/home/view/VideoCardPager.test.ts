/*
 * Drives the pager with made-up fingers, wheels and keys, and checks where its track stands and
 * what it tells its owner. `open` mounts it under an owner that keeps the current index, and
 * records swipes, arrivals, taps and drawings in plain arrays. `point` and `drag` send events with
 * times of their own, so the speed of a finger doesn't depend on the machine. The glide runs in
 * real time, so a test has to wait for `settle` before it looks at the end of a movement.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent, h, nextTick, reactive } from 'vue'
import VideoCardPager from './VideoCardPager.vue'

const HEIGHT_PX = 800
const GLIDE_MS = 30

let owner: VueWrapper | undefined
// `trackPosition` takes the first track in the document, so a pager left over from the test before
// would be read instead of the new one.
afterEach(() => owner?.unmount())

const Card = defineComponent({
  props: { index: Number, text: String },
  emits: ['tap', 'draw'],
  setup:
    (props, { emit }) =>
    () => {
      // Runs with each drawing of the card, which is how the tests count drawings. The listener
      // pushes to a plain array, so this doesn't set off another one.
      emit('draw')
      return h('button', { class: 'card', onClick: () => emit('tap') }, props.text)
    },
})

/** An owner that makes the card current that the viewer swiped to, unless it refuses. */
function open(change: Record<string, unknown> = {}) {
  // Keys that only some tests give, such as `locked` or `circular`, go on to the pager as props.
  const state = reactive({ items: ['a', 'b', 'c'], current: 0, refuses: false, duration: GLIDE_MS, ...change })
  const heard: string[] = []
  const taps: number[] = []
  const drawn: number[] = []
  const Owner = defineComponent(() => () => {
    // `refuses` is meant for the owner and must not reach the pager.
    const { refuses, ...props } = state
    return h(
      VideoCardPager<string>,
      {
        ...props,
        itemKey: (item: string) => item,
        onSwipe: (index: number) => {
          heard.push(`swipe ${index}`)
          if (!refuses) state.current = index
        },
        onSettled: (index: number) => heard.push(`settled ${index}`),
      },
      {
        default: ({ item, index, active }: { item: string; index: number; active: boolean }) => {
          const onTap = () => taps.push(index)
          return h(Card, { index, text: active ? `[${item}]` : item, onTap, onDraw: () => drawn.push(index) })
        },
      },
    )
  })
  owner = mount(Owner, { attachTo: document.body })
  const pager = owner.find('.video-card-pager').element
  // A drag is measured against this height: 400 px of finger are half a card.
  vi.spyOn(pager, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 400, HEIGHT_PX))
  return { state, heard, taps, drawn, pager, cards: () => [...pager.querySelectorAll('.card')] }
}

/** Cards set off with a frame, which a busy machine may draw late. */
const settle = () =>
  new Promise((resolve) => requestAnimationFrame(() => setTimeout(() => setTimeout(resolve, GLIDE_MS * 3))))
const trackPosition = () => document.querySelector<HTMLElement>('.video-card-pager__track')?.style.transform

/**
 * The pointer keeps one id, and `buttons: 1` says that it is still pressed. A move without a
 * pressed button would end the drag.
 */
function point(target: Element, type: string, y: number, timeMs: number, x = 200): void {
  dispatchAt(
    target,
    new PointerEvent(type, { bubbles: true, pointerId: 1, buttons: 1, clientX: x, clientY: y }),
    timeMs,
  )
}

function dispatchAt(target: Element, event: Event, timeMs: number): void {
  // `timeStamp` can't be set through the constructor. An own property hides the inherited one.
  Object.defineProperty(event, 'timeStamp', { value: timeMs })
  target.dispatchEvent(event)
}

/** Each step takes a frame; `restMs` passes before the finger leaves. */
function drag(target: Element, ys: readonly number[], restMs = 0): void {
  const last = ys.length - 1
  ys.forEach((y, step) => point(target, step === 0 ? 'pointerdown' : 'pointermove', y, step * 16))
  // The finger leaves where it last was. With a rest of 100 ms or more the earlier points no
  // longer count, and its speed is 0.
  point(target, 'pointerup', ys[last] ?? 0, last * 16 + restMs)
}

/**
 * 100 px in 48 ms are about 0.0026 cards per ms at 800 px, well above the 0.0004 of a flick. So
 * the speed decides here, not the distance.
 */
const FLICK_UP = [600, 580, 540, 500]
const FLICK_DOWN = [300, 320, 360, 400]

it('follows the finger, and goes on by one card however fast it was', async () => {
  const { pager, heard, cards } = open()
  await settle()
  point(pager, 'pointerdown', 700, 0)
  point(pager, 'pointermove', 690, 16)
  // The move before went 10 px, enough to take hold at 690. From there 400 px of 800 make half a
  // card.
  point(pager, 'pointermove', 290, 32)
  expect(trackPosition()).toBe('translateY(-50%)')
  point(pager, 'pointerup', 290, 33)
  await settle()
  expect(trackPosition()).toBe('translateY(-100%)')
  expect(heard).toEqual(['settled 0', 'swipe 1', 'settled 1'])
  expect(cards().map((card) => card.textContent)).toEqual(['a', '[b]', 'c'])
})

it.each([
  ['a short way, slowly', { ys: [600, 560, 520], restMs: 300 }],
  ['across', { ys: FLICK_UP, x: 600 }],
  ['beyond the first card', { ys: FLICK_DOWN }],
  ['a locked pager', { ys: FLICK_UP, locked: true }],
  ['a single card', { ys: FLICK_UP, singleCard: true }],
  ['the only card of a circle', { ys: FLICK_UP, circular: true, items: ['a'] }],
])('stays where it is: %s', async (_name, { ys, restMs, x, ...props }: Record<string, unknown> & { ys: number[] }) => {
  const { pager, heard, state } = open(props)
  if (typeof x === 'number') {
    point(pager, 'pointerdown', 600, 0)
    // 400 px across against 10 px along: the finger is given up here, so the long way up that
    // follows moves nothing.
    point(pager, 'pointermove', 590, 16, x)
    point(pager, 'pointermove', 400, 32, x)
    point(pager, 'pointerup', 400, 33, x)
  } else drag(pager, ys, Number(restMs ?? 0))
  await settle()
  expect([state.current, heard.filter((event) => event.startsWith('swipe'))]).toEqual([0, []])
  expect(trackPosition()).toBe('translateY(0%)')
})

it.each([
  [['a', 'b', 'c'], 2],
  [['a', 'b'], 1],
])('goes round in a circle of %j', async (items, last) => {
  const { pager, state, cards } = open({ items, circular: true })
  drag(pager, FLICK_DOWN)
  await settle()
  // Going back from the first card leads to the last index, though the track moves by one card
  // only and doesn't run past the others.
  expect(state.current).toBe(last)
  // The last card lies above the first one now, where the viewer went.
  expect([trackPosition(), cards()[last]?.parentElement?.style.transform]).toEqual([
    'translateY(100%)',
    'translateY(-100%)',
  ])
  drag(pager, FLICK_UP)
  await settle()
  expect([state.current, trackPosition()]).toEqual([0, 'translateY(0%)'])
})

it('leaves the card that goes out where it was, though it also comes next', async () => {
  const { pager, cards } = open({ items: ['a', 'b'], circular: true })
  drag(pager, FLICK_UP)
  // With two cards the first is also the one after the second. Placed for that role it would jump
  // to 200% while the viewer still sees it leave.
  expect(cards().map((card) => card.parentElement?.style.transform)).toEqual(['translateY(0%)', 'translateY(100%)'])
  await settle()
})

it('swipes without an animation', async () => {
  const { pager, heard } = open({ duration: 0 })
  await settle()
  drag(pager, FLICK_UP)
  await settle()
  expect(heard).toEqual(['settled 0', 'swipe 1', 'settled 1'])
})

it('goes back when its owner keeps the card', async () => {
  const { pager, heard } = open({ refuses: true })
  await settle()
  drag(pager, FLICK_UP)
  await settle()
  await settle()
  // The index of the owner never changes, so no new prop calls the pager back. It has to return by
  // itself, and tells of its arrival again.
  expect([heard, trackPosition()]).toEqual([['settled 0', 'swipe 1', 'settled 0'], 'translateY(0%)'])
})

it('tells once where it stands when it moves without an animation', async () => {
  const { state, heard } = open({ duration: 0 })
  await nextTick()
  // Emptied in place, because the listeners go on pushing to this same array.
  heard.length = 0
  state.current = 1
  await nextTick()
  state.current = 2
  await settle()
  // Card 1 is current for a moment only. Whether its arrival is told is left open, but that of
  // card 2 must be told exactly once.
  expect([heard.filter((event) => event !== 'settled 1'), trackPosition()]).toEqual([
    ['settled 2'],
    'translateY(-200%)',
  ])
})

it('keeps the card in view, and its element in place, when the list changes around it', async () => {
  const { state, pager, heard } = open({ current: 1 })
  await settle()
  const card = pager.querySelectorAll('.card')[1]
  // Vue moves elements with `insertBefore` of their parent, here the one that holds the frames.
  // The others may move around this card.
  const moved = vi.spyOn(card?.parentElement?.parentElement as HTMLElement, 'insertBefore')
  heard.length = 0
  Object.assign(state, { items: ['b', 'x', 'a'], current: 0 })
  await nextTick()
  // Without an animation: the viewer sees the same as before.
  expect(trackPosition()).toBe('translateY(0%)')
  // The brackets show that the slot was told the card is active, and the frame without `inert` is
  // the one that can be used.
  expect(pager.querySelector('.card-frame:not([inert])')?.textContent).toBe('[b]')
  expect(moved.mock.calls.some(([element]) => element === card?.parentElement)).toBe(false)
  await settle()
  expect(heard).toEqual(['settled 0'])
})

it('isn’t led by a mouse whose button was released elsewhere, and hears the next one', async () => {
  const { pager, state } = open()
  point(pager, 'pointerdown', 600, 0)
  pager.dispatchEvent(new PointerEvent('pointermove', { pointerId: 1, buttons: 0, clientX: 200, clientY: 100 }))
  expect(trackPosition()).toBe('translateY(0%)')
  // No `pointerup` came before this. A press that never took hold of the cards gives way to the
  // next one, and so does this one to the start of the drag.
  point(pager, 'pointerdown', 600, 900)
  drag(pager, FLICK_UP)
  await settle()
  expect(state.current).toBe(1)
})

it('makes no tap of a swipe, and a tap of nothing else', async () => {
  const { cards, taps } = open()
  const [first] = cards()
  if (!first) throw new Error('There is no card')
  drag(first, FLICK_UP)
  // The drag ended at 48 ms, so a click at 60 still belongs to it. The one at 900 comes far later
  // than the 100 ms allowed.
  dispatchAt(first, new MouseEvent('click', { bubbles: true }), 60)
  expect(taps).toEqual([])
  // Keys and screen readers tap without a finger.
  dispatchAt(first, new MouseEvent('click', { bubbles: true }), 900)
  expect(taps).toEqual([0])
  await settle()
})

it('takes arrow keys and one push of a wheel as one swipe', async () => {
  const { pager, state } = open({ items: ['a', 'b', 'c', 'd', 'e', 'f'] })
  // Sent to the body, above the pager, so keys have to be heard without the focus being inside it.
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true, cancelable: true }))
  await settle()
  expect(state.current).toBe(1)
  // A touchpad goes on for a while.
  for (const timeMs of [1000, 1016, 1032, 1100, 1200])
    dispatchAt(pager, new WheelEvent('wheel', { deltaY: 30 }), timeMs)
  await settle()
  // The first 30 px pass the 24 that a push needs. The later events follow within 100 ms, less
  // than the pause of 120 that would begin a new push.
  expect(state.current).toBe(2)
})

it('draws only the cards near the current one, and again only those that a swipe or a change touches', async () => {
  const items = Array.from({ length: 300 }, (_, index) => `card ${index}`)
  const { pager, state, cards, drawn } = open({ items, current: 100 })
  await settle()
  expect(cards()).toHaveLength(5)
  drawn.length = 0
  drag(pager, FLICK_UP)
  await settle()
  // Card 100 stops being active, 101 becomes it, and 103 comes into reach. 99 and 102 stay as they
  // are, and 98 leaves without being drawn.
  expect([state.current, drawn]).toEqual([101, [100, 101, 103]])
  drawn.length = 0
  state.items = items.map((item, index) => (index === 102 ? 'liked' : item))
  await nextTick()
  expect(drawn).toEqual([102])
})
