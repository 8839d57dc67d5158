/*
 * Mounts two pages in the page stack and checks which background the bar is left with as pages and
 * overlays come and go. The shell's status bar is a fake: it keeps the last look in `bar`, which
 * it hands back when asked, and every background it is given in `shown`. Both pages draw the same
 * overlays from shared refs, so a case flips a ref or moves between pages, lets that settle and
 * reads the bar.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { defineComponent, h, nextTick, ref } from 'vue'
import { addPageStyles } from '@/lib/routes/page-style'
import { PAGE_TABLE } from '@/lib/routes/page-table'
import { useNavigationBarAppearance, useNavigationBarOverride } from './navigation-bar-appearance'
import { goBack, openPage, PageStack, relaunchPage, startPageHost } from '@/platform/page-host'

const isBright = ref(false)
const picker = ref(false)
const welcome = ref(false)
/** What the phone's status bar shows. */
let bar = { style: '', background: '' }
const shown: string[] = []
let stack: VueWrapper

const overlay = (background: string) =>
  defineComponent(() => {
    useNavigationBarOverride({ foreground: 'light', backgroundColor: background })
    return () => h('div')
  })
const Picker = overlay('#picker')
const Welcome = overlay('#welcome')
/**
 * A closed overlay leaves null in its place, so closing one unmounts it alone, and that releases
 * its override.
 */
const overlays = () => [picker.value ? h(Picker) : null, welcome.value ? h(Welcome) : null]

const Room = defineComponent(() => {
  useNavigationBarAppearance(() => ({ foreground: 'dark', backgroundColor: isBright.value ? '#bright' : '#room' }))
  return () => h('div', overlays())
})
const Plain = defineComponent(() => () => h('div', overlays()))

beforeEach(async () => {
  isBright.value = picker.value = welcome.value = false
  const statusBar = {
    setColors: ({ foreground, background }: { foreground: string; background: string }) => {
      // The colours come in hex but `read` answers with a style, so white has to become 'light'
      // again for a remembered look to survive the way back.
      bar = { style: foreground === '#ffffff' ? 'light' : 'dark', background }
      shown.push(background)
    },
    read: () => bar,
  }
  window.tavloShell = { ready: Promise.resolve(), modules: { statusBar } }
  addPageStyles(PAGE_TABLE)
  const pages = { 'pages/me/settings': Plain, 'pages/launch/conference-room': Room }
  startPageHost({
    pages: (route) => async () => ({ default: pages[route as keyof typeof pages] ?? Plain }),
    hooks: {},
  })
  stack = mount(PageStack)
})

afterEach(() => {
  stack.unmount()
  delete window.tavloShell
})

async function change(action: () => void): Promise<string> {
  action()
  await nextTick()
  return bar.background
}

it("follows the page's look, also when it changes under an overlay", async () => {
  await relaunchPage('/pages/launch/conference-room')
  expect(bar).toEqual({ style: 'dark', background: '#room' })
  expect(await change(() => (isBright.value = true))).toBe('#bright')
  expect(await change(() => (picker.value = true))).toBe('#picker')
  // The page's watcher fires here too, but what it applies is the override in front; the page's
  // new look shows once the picker closes.
  expect(await change(() => (isBright.value = false))).toBe('#picker')
  expect(await change(() => (picker.value = false))).toBe('#room')
})

it('leaves the bar to a page that covers an overlay, and takes it back afterwards', async () => {
  await relaunchPage('/pages/launch/conference-room')
  await change(() => (picker.value = true))
  await openPage('/pages/me/settings')
  const settings = bar.background
  expect(['#picker', '#room']).not.toContain(settings)
  await goBack()
  expect(bar.background).toBe('#picker')
  expect(await change(() => (picker.value = false))).toBe('#room')
})

// The picker opens first in both rows. The first row closes it from beneath the welcome overlay,
// the second closes the one in front.
it.each([
  { first: picker, last: welcome, left: '#welcome' },
  { first: welcome, last: picker, left: '#picker' },
])('shows the look of the overlay that is left: $left', async ({ first, last, left }) => {
  await relaunchPage('/pages/launch/conference-room')
  await change(() => (picker.value = true))
  await change(() => (welcome.value = true))
  expect(await change(() => (first.value = false))).toBe(left)
  expect(await change(() => (last.value = false))).toBe('#room')
})

it('gives a page without a look of its own the one it had, but never another page', async () => {
  await relaunchPage('/pages/me/settings')
  bar = { style: 'light', background: '#own' }
  expect(await change(() => (picker.value = true))).toBe('#picker')
  await change(() => (picker.value = false))
  expect(bar).toEqual({ style: 'light', background: '#own' })

  await change(() => (picker.value = true))
  shown.splice(0)
  await openPage('/pages/launch/conference-room')
  // Leaving the settings page releases its picker, which remembers '#own'. The history is checked
  // instead of `bar`, as a later write by the room would cover up that flash.
  expect(shown).not.toContain('#own')
})
