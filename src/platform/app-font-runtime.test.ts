/*
 * Checks that a chosen font size reaches the page by one of two routes: a multiplier in the
 * document's style on touch devices, or a scale that pages apply themselves elsewhere. Each test
 * stores a choice, triggers the runtime or a notification, then reads the resulting CSS values.
 * The style element and the runtime's installed state outlive a test, so both need clearing.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { applyFontStyleInDocument, installAppFontRuntime } from './app-font-runtime'
import { FONT_SCALE_KEY, FONT_SCALE_OPTIONS, fontScaleStyle, notifyFontScaleChange } from './font-scale'
import { AppFrame } from './page-host'
import { storage } from './storage'

const changes = vi.fn()
const multiplier = (): string =>
  getComputedStyle(document.documentElement).getPropertyValue('--lumo-app-font-multiplier').trim()

function touchWith(isCoarse: boolean): void {
  vi.stubGlobal('matchMedia', () => ({ matches: isCoarse }))
}

beforeEach(() => {
  localStorage.clear()
  // A leftover style with the same text would count as unchanged and suppress the event.
  document.getElementById('lumo-app-font-size')?.remove()
  // The runtime announces after two nested frames; running callbacks at once lets the tests expect
  // synchronously.
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => callback())
  changes.mockClear()
  window.addEventListener('lumo-app-font-change', changes)
})

afterEach(() => window.removeEventListener('lumo-app-font-change', changes))

it('follows the chosen size on a touch device, and says so once', () => {
  touchWith(true)
  const uninstall = installAppFontRuntime()
  // Stored before notifying, because the runtime's listener ignores the notified value and reads
  // the preference again.
  storage.set(FONT_SCALE_KEY, 'large')
  notifyFontScaleChange(FONT_SCALE_OPTIONS.large)
  notifyFontScaleChange(FONT_SCALE_OPTIONS.large)
  uninstall()
  expect(multiplier()).toBe('1.2')
  // Installing writes 100%, the first notice 120%; the repeated one changes nothing.
  expect(changes).toHaveBeenCalledTimes(2)
  expect(fontScaleStyle()).toEqual({ '--settings-font-scale': '1' })
})

it('leaves text alone on a desktop, where pages multiply their own sizes', () => {
  touchWith(false)
  storage.set(FONT_SCALE_KEY, 'large')
  // Installing applies the size immediately; ending it lets a later install work.
  installAppFontRuntime()()
  expect(multiplier()).toBe('1')
  expect(fontScaleStyle()).toEqual({ '--settings-font-scale': '1.2' })
})

it('multiplies the sizes of every open page as soon as another one is chosen', async () => {
  touchWith(false)
  const frame = mount(AppFrame)
  const scale = (): string => (frame.element as HTMLElement).style.getPropertyValue('--settings-font-scale')
  expect(scale()).toBe('1')
  storage.set(FONT_SCALE_KEY, 'large')
  notifyFontScaleChange(FONT_SCALE_OPTIONS.large)
  await nextTick()
  expect(scale()).toBe('1.2')
  frame.unmount()
})

// 250 is capped at 200, giving 2; 30 is raised to 50, giving 0.5.
it.each([
  [250, '2'],
  [30, '0.5'],
])('holds a size of %s percent within what can be read', (percent, expected) => {
  applyFontStyleInDocument(percent)
  expect(multiplier()).toBe(expected)
})
