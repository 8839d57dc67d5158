/*
 * Runs the status bar logic inside a mounted page stack, with a fake phone shell that notes
 * whether the clock's signs are light or dark. The refs for drawer, scroll position and surface
 * outlive the mounted screen, so they are reset before each test, and the stack is unmounted
 * afterwards. Tests change a ref or move between pages, wait for Vue's watchers, then read the
 * noted signs, the ground or the drawer.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { defineComponent, h, nextTick, ref, type Ref } from 'vue'
import { minorMode } from '@/features/minor-mode/minor-mode-state'
import { goBack, openPage, PageStack, relaunchPage, startPageHost } from '@/platform/page-host'
import { useMineStatusBarStyle } from './use-mine-status-bar-style'

const isDrawerOpen = ref(false)
const scrollTop = ref(0)
const surfaceTop = ref<number>()
const hasScreen = ref(true)
let markMenu: () => void
let ground: Readonly<Ref<string>>
let signs = ''
let stack: VueWrapper

const Screen = defineComponent(() => {
  const { markMenuForReturn, clockGround } = useMineStatusBarStyle(isDrawerOpen, scrollTop, surfaceTop)
  markMenu = markMenuForReturn
  ground = clockGround
  return () => h('div')
})
const Me = defineComponent(() => () => (hasScreen.value ? h(Screen) : h('p')))
const Other = defineComponent(() => () => h('div'))

beforeEach(async () => {
  isDrawerOpen.value = false
  scrollTop.value = 0
  surfaceTop.value = undefined
  hasScreen.value = true
  const statusBar = {
    // White signs are noted as light, and a foreground of any other colour as dark.
    setColors: ({ foreground }: { foreground: string }) => void (signs = foreground === '#ffffff' ? 'light' : 'dark'),
    read: () => ({ style: signs, background: '' }),
  }
  // With the surface at 300, a bar of 47 puts the change from picture to page at a scroll position
  // of 253.
  const system = { read: () => ({ family: 'app', platform: 'ios', statusBarHeight: 47 }) }
  window.tavloShell = { ready: Promise.resolve(), modules: { statusBar, system } }
  startPageHost({
    pages: (route) => async () => ({ default: route === 'pages/me/mine-home' ? Me : Other }),
    hooks: {},
  })
  stack = mount(PageStack)
  await relaunchPage('/pages/me/mine-home')
})

afterEach(() => {
  stack.unmount()
  delete window.tavloShell
})

/**
 * The colours are set by a watcher, so a tick has to pass before the signs are read.
 */
async function after(change: () => unknown): Promise<string> {
  await change()
  await nextTick()
  return signs
}

it('keeps the signs readable over the picture, the works below it, and the drawer', async () => {
  surfaceTop.value = 300
  expect(await after(() => (scrollTop.value = 252))).toBe('light')
  expect(await after(() => (scrollTop.value = 253))).toBe('dark')
  expect(await after(() => (scrollTop.value = 0))).toBe('light')
  expect(await after(() => (isDrawerOpen.value = true))).toBe('dark')
})

it('lays something below the clock as soon as words could pass there', () => {
  surfaceTop.value = 300
  // Needs no tick: a computed value is worked out again when it is read.
  const groundAt = (offset: number): string => {
    scrollTop.value = offset
    return ground.value
  }
  expect([0, 1, 252, 253].map(groundAt)).toEqual(['none', 'picture', 'picture', 'page'])
})

it('colours the signs for a screen that comes after its page', async () => {
  hasScreen.value = false
  await openPage('/pages/me/settings')
  await goBack()
  // The surface isn't measured here, so the estimate counts. That is 334 at most, and 900 lies
  // beyond it on a screen of any width.
  scrollTop.value = 900
  expect(await after(() => (hasScreen.value = true))).toBe('dark')
})

it('comes back to the drawer only when an entry has led from there', async () => {
  isDrawerOpen.value = true
  markMenu()
  await openPage('/pages/me/settings')
  // Coming back clears the mark but leaves the drawer open. The second departure therefore finds
  // no mark and closes it.
  await goBack()
  expect(isDrawerOpen.value).toBe(true)
  await openPage('/pages/me/settings')
  await goBack()
  expect(isDrawerOpen.value).toBe(false)
  expect(signs).toBe('light')
})

it('closes the drawer when minor mode was switched on from there', async () => {
  isDrawerOpen.value = true
  markMenu()
  await openPage('/pages/me/settings')
  Object.assign(minorMode.state, { marker: 'on' })
  // Lets the watcher see the switch. If the marker were cleared in the same tick, the value would
  // be back where it was and the drawer would stay open.
  await nextTick()
  Object.assign(minorMode.state, { marker: '' })
  await goBack()
  expect(isDrawerOpen.value).toBe(false)
})
