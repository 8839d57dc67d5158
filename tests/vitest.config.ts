import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

/** Browser tests: `npx vitest run --config tests/vitest.config.ts tests/NAME.test.ts` runs one file. */
export default defineConfig({
  root: fileURLToPath(new URL('..', import.meta.url)),
  resolve: { alias: { '@': fileURLToPath(new URL('../src', import.meta.url)) } },
  test: {
    include: ['tests/*.test.ts'],
    environment: 'node',
    globalSetup: ['tests/support/servers.ts'],
    expect: { poll: { timeout: 5_000 } },
    testTimeout: 30_000,
    hookTimeout: 30_000,
  },
})
