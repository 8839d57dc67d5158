/*
 * Runs the startup page in a real page host with a made-up shell that has nothing but a status
 * bar. `beforeEach` puts up the shell, the host and the page stack in turn, and every test then
 * relaunches the page.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import AppStartup from './app-startup.vue'
import { getStartupSeenStore } from '@/features/account/startup-seen'
import { PageStack, relaunchPage, startPageHost } from '@/platform/page-host'

const HOUR_MS = 3_600_000
let bar = {}
let stack: VueWrapper

beforeEach(() => {
  const statusBar = {
    // Keeps only the latest colours, so a test sees what the bar has ended up with.
    setColors: (colors: object) => void (bar = colors),
    read: () => ({ style: 'dark', background: '#ffffff' }),
  }
  window.tavloShell = { ready: Promise.resolve(), modules: { statusBar } }
  startPageHost({ pages: () => async () => ({ default: AppStartup }), hooks: {} })
  stack = mount(PageStack)
})
afterEach(() => {
  stack.unmount()
  delete window.tavloShell
})

// The two rows lie on either side of 24 hours. A welcome 23 hours ago mostly bears yesterday's
// date and still counts, so it is the elapsed time that matters.
it.each([
  [23, 'keeps the time of a welcome earlier that day', false],
  [25, 'notes a new welcome on the next day', true],
])('after %i hours %s', async (hours, _, isNew) => {
  const seen = getStartupSeenStore()
  const before = Date.now() - hours * HOUR_MS
  seen.markSeen(before)
  await relaunchPage('/pages/auth/app-startup')
  // A new welcome overwrites the time set above, so a changed value means that one was noted.
  expect(seen.lastShownAt() !== before).toBe(isNew)
})

it('turns the status bar from the red of the reels to the white of the greeting', async () => {
  await relaunchPage('/pages/auth/app-startup')
  expect(bar).toEqual({ foreground: '#ffffff', background: '#560006' })
  await stack.find('button').trigger('click')
  expect(bar).toEqual({ foreground: '#000000', background: '#ffffff' })
})
