/*
 * Checks when a released app may start, by what the shell on `window` offers. The shell and the
 * page's content are removed after each case, so none inherits them.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { whenShellReady, type SecureSessionModule, type ShellModules } from './shell'

afterEach(() => {
  delete window.tavloShell
  document.body.replaceChildren()
})

/**
 * Only its presence is checked, so it needs no methods.
 */
const secureSession = {} as SecureSessionModule
const splash = { close: vi.fn() }

it.each<[string, Partial<ShellModules> | undefined, boolean]>([
  ['outside its shell', undefined, false],
  ['in a shell without a secure store', { splash }, false],
  ['in its shell', { splash, 'lumo-secure-session': secureSession }, true],
])('starts a released app %s, or says what it needs', async (_name, modules, canStart) => {
  document.body.innerHTML = '<div id="app"></div>'
  splash.close.mockClear()
  // Without modules there is no shell at all, and so no splash to close.
  if (modules) window.tavloShell = { ready: Promise.resolve(), modules }
  expect(await whenShellReady()).toBe(canStart)
  expect(document.body.textContent).toBe(canStart ? '' : '请在 Tavlo App 中打开')
  // Otherwise the notice would stay behind the splash. The app itself uncovers its first page later.
  expect(splash.close).toHaveBeenCalledTimes(modules && !canStart ? 1 : 0)
})
