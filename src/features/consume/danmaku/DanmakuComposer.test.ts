/*
 * Mounts the composer inside a real page stack, with an owner that holds the draft and records the
 * other events. Tests write into the field or press buttons, then look at the field's value and at
 * `heard`. The draft makes a full round: the composer emits it, the page stores it in `props`, and
 * the composer gets it back as a prop.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h, ref } from 'vue'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { PageStack, relaunchPage, startPageHost } from '@/platform/page-host'
import DanmakuComposer from './DanmakuComposer.vue'

const props = ref<Record<string, unknown>>({})
const heard = ref<unknown[][]>([])
/**
 * Keeps an event's name together with its values, so order, number and arguments can be compared
 * at once.
 */
const hear =
  (event: string) =>
  (...values: unknown[]) =>
    heard.value.push([event, ...values])

/** A page whose owner keeps the draft. */
const Page = defineComponent(
  () => () =>
    h(DanmakuComposer, {
      ...props.value,
      'onUpdate:draft': (draft: string) => (props.value = { ...props.value, draft }),
      onSubmit: hear('submit'),
      onEnable: hear('enable'),
      onDisable: hear('disable'),
      onClose: hear('close'),
    }),
)

let page: VueWrapper
async function open(options: Record<string, unknown> = {}): Promise<void> {
  props.value = options
  startPageHost({ pages: () => () => Promise.resolve({ default: Page }), hooks: {} })
  // The page has to be in the document, since a detached element can't take the focus.
  page = mount(PageStack, { attachTo: document.body })
  await relaunchPage('/pages/consume/player')
}

beforeEach(() => (heard.value = []))
afterEach(() => page.unmount())

const field = () => page.get<HTMLInputElement>('[name=content]')
const button = (label: string) => page.get(`[aria-label="${label}"]`)

it('cuts a draft after 40 signs, of which an emoji is one', async () => {
  // The line break becomes one space, so the start has 3 + 1 + 3 = 7 signs and leaves room for 33
  // more.
  await open({ draft: `第一行\r\n第二行${'很'.repeat(40)}` })
  expect(field().element.value).toBe(`第一行 第二行${'很'.repeat(33)}`)
  // This emoji takes two UTF-16 units, so a limit on `length` would stop at 20 of them.
  await field().setValue('🌧'.repeat(41))
  expect(field().element.value).toBe('🌧'.repeat(40))
  await page.get('form').trigger('submit')
  expect(heard.value).toEqual([['submit', '🌧'.repeat(40)]])
})

// Inner line breaks shrink to one space and the ends are trimmed. If nothing is left, nothing is
// sent.
it.each([
  ['  a\n\nb  ', [['submit', 'a b']]],
  ['   ', []],
])('sends %j as %j', async (written, sent) => {
  await open({ draft: written })
  await page.get('form').trigger('submit')
  expect(heard.value).toEqual(sent)
})

// The form is submitted directly, past the disabled button, so the composer itself must refuse.
it.each([{ enabled: false }, { sending: true }])('sends nothing with %j', async (state) => {
  await open({ draft: '好看', ...state })
  await page.get('form').trigger('submit')
  expect(button('发送弹幕').attributes()).toHaveProperty('disabled')
  expect(heard.value).toEqual([])
})

it('leaves a word alone that is still being put together', async () => {
  await open({ draft: '很'.repeat(39) })
  const typed = `${'很'.repeat(39)}hao kan`
  // 39 + 7 = 46 signs, well over the limit. Cutting here would destroy the syllables that the
  // input method still has to turn into characters.
  field().element.value = typed
  field().element.dispatchEvent(new InputEvent('input', { isComposing: true }))
  // Gives Vue time to update, so a wrong cut would show by now.
  await new Promise((resolve) => setTimeout(resolve))
  expect(field().element.value).toBe(typed)
  field().element.value = `${'很'.repeat(39)}好看`
  // Now the word is done and the limit applies: 39 + 2 = 41, so the last sign goes.
  await field().trigger('compositionend')
  expect(field().element.value).toBe(`${'很'.repeat(39)}好`)
})

it('adds an emoji only when all of it fits', async () => {
  await open({ appearance: 'home', draft: '很'.repeat(39) })
  // This heart is two code points, a sign and its variation selector: 39 + 2 passes 40, and half
  // of it would be another sign. The flame is one and fits exactly.
  await button('表情 ❤\uFE0F').trigger('click')
  expect(field().element.value).toBe('很'.repeat(39))
  await button('表情 🔥').trigger('click')
  expect(field().element.value).toBe(`${'很'.repeat(39)}🔥`)
})

it('adds an emoji to a word that is still being put together', async () => {
  await open({ appearance: 'home' })
  field().element.focus()
  field().element.value = 'haha'
  field().element.dispatchEvent(new InputEvent('input', { isComposing: true }))
  // A mouse press comes before the click, as in a browser. The unfinished "haha" must survive
  // both, and the emoji goes behind it.
  await button('表情 🔥').trigger('mousedown')
  await button('表情 🔥').trigger('click')
  expect(field().element.value).toBe('haha🔥')
})

it('sends a feeling with one tap and keeps what was written', async () => {
  await open({ appearance: 'premiere', draft: '写到一半' })
  await button('发送情感弹幕 感动').trigger('click')
  // The third value, `true`, sets a feeling apart from a written danmaku, whose submit event has
  // the text alone.
  expect(heard.value).toEqual([['submit', '😢 感动', true]])
  expect(field().element.value).toBe('写到一半')
  expect(page.text()).toContain('4/40')
})

it('switches danmaku on with a tap, not with a swipe, and only once', async () => {
  await open({ appearance: 'home', enabled: false })
  const toggle = button('开启弹幕')
  const touch = async (toX: number): Promise<boolean> => {
    const at = (clientX: number) => [{ clientX, clientY: 0 }]
    await toggle.trigger('touchstart', { touches: at(0) })
    // Built by hand so that `defaultPrevented` can be read after the dispatch.
    const end = Object.assign(new Event('touchend', { cancelable: true }), { touches: [], changedTouches: at(toX) })
    toggle.element.dispatchEvent(end)
    return end.defaultPrevented
  }
  // A finger that moved 11 px has swiped, one that moved 9 px has tapped.
  expect(await touch(11)).toBe(false)
  expect(heard.value).toEqual([])
  // The browser makes no click of a touch that has been answered.
  expect(await touch(9)).toBe(true)
  expect(heard.value).toEqual([['enable']])
})

it('closes beside the form and with the Escape key', async () => {
  await open()
  // A click within the form bubbles up to the surrounding element, and must not count as one
  // beside it.
  await page.get('form').trigger('click')
  expect(heard.value).toEqual([])
  await page.get('.danmaku-composer').trigger('click')
  await field().trigger('keydown', { key: 'Escape' })
  expect(heard.value).toEqual([['close'], ['close']])
})
