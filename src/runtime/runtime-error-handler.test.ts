/*
 * Gives each error to a diagnostics handler and then to an ordinary one with the same sink, which
 * must alert and log the same message.
 */
import { expect, it } from 'vitest'
import { createRuntimeErrorHandler } from './runtime-error-handler'

// No place means no "@" part, and an Error without a message counts as unknown.
it.each([
  [new TypeError('no feed'), 'render function', 'TypeError: no feed @ render function'],
  ['plain text', '', 'plain text'],
  [{ code: 1 }, 'setup function', 'Unknown runtime error @ setup function'],
  [new Error(''), '', 'Unknown runtime error'],
])('describes %s caught in "%s"', (error, caughtIn, message) => {
  const told: string[] = []
  const sink = { alert: (text: string) => told.push(`alert ${text}`), log: (text: string) => told.push(`log ${text}`) }
  createRuntimeErrorHandler({ diagnostics: true, sink })(error, null, caughtIn)
  createRuntimeErrorHandler({ diagnostics: false, sink })(error, null, caughtIn)
  expect(told).toEqual([`alert ${message}`, `log ${message}`])
})
