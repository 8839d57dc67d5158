/*
 * Checks which networks allow loading ahead, and that saving data forbids it even on a fast one.
 * The cases that expect true also need build settings that leave preloading on.
 */
import { expect, it } from 'vitest'
import { canPreloadOnNetwork } from './preload-policy'

it.each([
  ['wifi', false, true],
  ['4g', false, true],
  ['4g', true, false],
  ['3g', false, false],
  ['unknown', false, false],
  ['weak', false, false],
])('loads ahead on "%s" (saving data: %s): %s', (networkType, isSavingData, expected) => {
  expect(canPreloadOnNetwork(networkType, isSavingData)).toBe(expected)
})
