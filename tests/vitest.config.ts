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
    // They share one browser, and most of it is busy with videos.
    maxWorkers: 4,
    // On a busy machine a video may miss its moment once, but not twice.
    retry: 1,
    expect: { poll: { timeout: 10_000 } },
    // Each wait has a limit of its own. The longest roads, with an app that is closed again and again, take a minute at best.
    testTimeout: 180_000,
    hookTimeout: 30_000,
  },
})
