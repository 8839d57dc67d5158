import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import { LongestFirst } from './support/longest-first.ts'

/** Browser tests: `npx vitest run --config tests/vitest.config.ts tests/NAME.test.ts` runs one file. */
export default defineConfig({
  root: fileURLToPath(new URL('..', import.meta.url)),
  resolve: { alias: { '@': fileURLToPath(new URL('../src', import.meta.url)) } },
  test: {
    include: ['tests/*.test.ts'],
    environment: 'node',
    globalSetup: ['tests/support/servers.ts'],
    // Most of them wait for a server more than they work. One core is left for what all share: browser and servers.
    maxWorkers: Math.max(4, availableParallelism() - 1),
    // Tests share nothing but modules: each has a phone and a back end of its own.
    isolate: false,
    sequence: { sequencer: LongestFirst },
    // On a busy machine a video may miss its moment once, but not twice.
    retry: 1,
    expect: { poll: { timeout: 10_000 } },
    // Each wait has a limit of its own. The longest roads, with an app that is closed again and again, take a minute at best.
    testTimeout: 180_000,
    hookTimeout: 30_000,
  },
})
