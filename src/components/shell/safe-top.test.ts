/*
 * Runs `useSafeTopPx` against a stubbed shell whose height the test changes by hand, with a window
 * `resize` as the signal to read it again. A height of 0 comes out as undefined.
 */
import { effectScope } from 'vue'
import { afterEach, expect, it } from 'vitest'
import { useSafeTopPx } from './safe-top'

/**
 * `onScopeDispose` needs an active scope, and stopping it runs the composable's resize cleanup.
 */
const scope = effectScope()

afterEach(() => {
  scope.stop()
  delete window.tavloShell
})

it('follows the status bar, which leaves when the phone is turned', () => {
  let statusBarHeight = 32
  window.tavloShell = { ready: Promise.resolve(), modules: { system: { read: () => ({ statusBarHeight }) } } }
  const safeTopPx = scope.run(() => useSafeTopPx().safeTopPx)
  expect(safeTopPx?.value).toBe(32)
  statusBarHeight = 0
  window.dispatchEvent(new Event('resize'))
  expect(safeTopPx?.value).toBeUndefined()
})
