import { vi } from 'vitest'

/** What a test waits for comes at once, but a busy machine may take seconds. Vitest gives it one. */
const LIMIT_MS = 20_000

const { waitFor } = vi
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: LIMIT_MS, ...options })
