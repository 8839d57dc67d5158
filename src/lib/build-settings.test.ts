/*
 * Pins down that diagnostics open the lab in a test build but never in production, even when the
 * mode has capitals and blanks.
 */
import { expect, it } from 'vitest'
import { isPremiereLabEnabled } from './build-settings'

it.each([
  ['development', '', true],
  ['test', '', false],
  ['test', '1', true],
  ['production', '1', false],
  [' Production ', '1', false],
])('opens the premiere lab in a build of mode "%s" with diagnostics "%s": %s', (mode, diagnostics, isOpen) => {
  expect(isPremiereLabEnabled({ LUMO_BUILD_MODE: mode, LUMO_DIAGNOSTICS: diagnostics })).toBe(isOpen)
})
