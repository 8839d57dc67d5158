/*
 * Checks that a marker whose store refuses to write or remove answers from memory, although the
 * store still returns the old 'ana'.
 */
import { expect, it, vi } from 'vitest'
import { createMinorModeMarker } from './marker'

it('keeps the device locked, and unlocks it, when the storage refuses', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const refuse = () => {
    throw new Error('full')
  }
  const marker = createMinorModeMarker({ get: <T>() => 'ana' as T, set: refuse, remove: refuse })
  marker.write('123456789')
  expect(marker.read()).toBe('123456789')
  marker.write('')
  expect(marker.read()).toBe('')
})
