/*
 * Checks the identifiers built from random bytes alone, by replacing crypto with an object that
 * has no randomUUID.
 */
import { expect, it, vi } from 'vitest'
import { createUuid, randomHex } from './random'

it('makes identifiers where the browser offers none, as over plain http', () => {
  // Bound, because getRandomValues needs the real crypto object as its receiver.
  vi.stubGlobal('crypto', { getRandomValues: crypto.getRandomValues.bind(crypto) })
  const form = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[0-9a-f]{4}-[0-9a-f]{12}$/
  expect(createUuid()).toMatch(form)
  expect(createUuid()).not.toBe(createUuid())
  expect(randomHex(3)).toMatch(/^[0-9a-f]{3}$/)
})
