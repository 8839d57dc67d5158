/*
 * Counts how often `onceKnown` calls a read whose first call fails with a 404, with and without a
 * server code.
 */
import { expect, it } from 'vitest'
import { ApiClientError } from './api-client-error'
import { onceKnown } from './once-known'

it.each([
  ['what the server has just named', 'chat_not_found', 2],
  ['what an older server has no way to tell', undefined, 1],
])('asks for %s so often that it is known', async (_what, serverCode, times) => {
  let asked = 0
  const read = async (): Promise<string> => {
    asked += 1
    if (asked === 1) throw new ApiClientError('not_found', 'There is none', { status: 404, serverCode })
    return 'there'
  }
  // The outcome is dropped, since only the count matters here.
  await onceKnown(read).catch(() => undefined)
  expect(asked).toBe(times)
})
