/*
 * Checks the layout at the drawn size, and then that cards and buttons stay inside the safe area
 * of other windows.
 */
import { expect, it } from 'vitest'
import { computeVideoSwitchLayout } from './video-switch-layout'

it('stands as drawn in a window of the drawing’s size', () => {
  const layout = computeVideoSwitchLayout(440, 912, 0, 0)
  // The unit comes from a search by halves and may end a hair below 1, hence the rounding.
  const rounded = Object.fromEntries(Object.entries(layout).map(([name, value]) => [name, Math.round(Number(value))]))
  expect(rounded).toEqual({
    unit: 1,
    compact: 0,
    cardX: 64,
    cardY: 176,
    cardHeight: 562,
    dotsY: 773,
    buttonY: 808,
    buttonHeight: 52,
    backgroundHeight: 586,
    fadeY: 392,
  })
})

// At 375 × 667 the unit is 0.713, not 667 / 912 = 0.731, because gaps and button keep a least
// size.
it.each([
  [390, 844, 0, 0, 0.886, false],
  [375, 667, 0, 0, 0.713, false],
  [360, 640, 24, 16, 0.628, false],
  [844, 390, 0, 0, 0.886, true],
  [2000, 1200, 0, 0, 1, true],
])('fits %i × %i with insets of %i and %i', (width, height, top, bottom, unit, compact) => {
  const layout = computeVideoSwitchLayout(width, height, top, bottom)
  expect(layout.unit).toBeCloseTo(unit, 3)
  expect(layout.compact).toBe(compact)
  expect(layout.cardY).toBeGreaterThan(top)
  expect(layout.buttonY + layout.buttonHeight).toBeLessThanOrEqual(height - bottom)
})
