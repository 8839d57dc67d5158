import { mount } from '@vue/test-utils'
import { beforeEach, expect, it, vi } from 'vitest'
import { h, nextTick } from 'vue'
import HomeEpisodeIntro from './HomeEpisodeIntro.vue'

/**
 * A text of 420 in a box of 300 does not fit, so each test begins with a button to show.
 */
const widths = { box: 300, text: 420 }
let report: () => void

beforeEach(() => {
  Object.assign(widths, { box: 300, text: 420 })
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(listener: () => void) {
        // Keeps the component's listener; calling report() is what a change of size would do.
        report = listener
      }
      observe(): void {}
      disconnect(): void {}
    },
  )
})

async function show() {
  const onCardTap = vi.fn<() => void>()
  const text = '第3集  旧码头的信箱里，有一封回信。'
  const intro = mount(() => h('div', { onClick: onCardTap }, h(HomeEpisodeIntro, { text })))
  // The getter reads the width at each access, so a test can change it after mounting.
  const define = (selector: string, width: () => number) =>
    Object.defineProperty(intro.find(selector).element, 'offsetWidth', { get: width })
  define('.intro', () => widths.box)
  define('.intro__measure', () => widths.text)
  const measure = async () => {
    report()
    await nextTick()
  }
  // The widths are defined only after mounting, so they have to be measured once more before a
  // test looks.
  await measure()
  const toggle = () => intro.find('button')
  return { toggle, measure, onCardTap }
}

it('opens and closes a text that is longer than its line, and nothing else', async () => {
  const { toggle, onCardTap } = await show()
  expect(toggle().text()).toBe('展开')
  await toggle().trigger('click')
  expect(toggle().text()).toBe('收起')
  // The card around the intro listens for clicks as well. A tap on the button must not reach it.
  expect(onCardTap).not.toHaveBeenCalled()
})

it('closes and offers nothing once smaller letters fit', async () => {
  const { toggle, measure } = await show()
  await toggle().trigger('click')
  widths.text = 290
  await measure()
  expect(toggle().exists()).toBe(false)
  // The text was open before it fitted. "展开" below shows that it was closed meanwhile and does not
  // open again by itself.
  widths.text = 420
  await measure()
  expect(toggle().text()).toBe('展开')
})

it('keeps what it knows while its page is hidden', async () => {
  const { toggle, measure } = await show()
  // A hidden element measures 0. Comparing 0 with 0 would say that the text fits and take the
  // button away.
  Object.assign(widths, { box: 0, text: 0 })
  await measure()
  expect(toggle().exists()).toBe(true)
})
