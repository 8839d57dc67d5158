import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { buildSettingsFrom } from './src/lib/build-settings-table.ts'

// Newer versions of Node have a `localStorage` of their own, which would take the place of the posed one.
const NO_OWN_STORAGE = '--no-experimental-webstorage'

// Files share one environment and one module registry, which makes the run ten times as fast:
// state belongs in objects made by factories, or is reset after each test, and vi.mock() misses what an earlier file loaded.
export default defineConfig({
  plugins: [vue()],
  define: {
    __PHONE__: 'true',
    __HOME_AD_PROBE__: 'false',
    __PRODUCTION__: 'false',
    __BUILD_SETTINGS__: JSON.stringify(buildSettingsFrom({})),
  },
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  test: {
    include: ['{src,service,dev,tools}/**/*.test.ts'],
    setupFiles: ['tests/support/fresh-start.ts'],
    environment: 'happy-dom',
    isolate: false,
    execArgv: process.allowedNodeEnvironmentFlags.has(NO_OWN_STORAGE) ? [NO_OWN_STORAGE] : [],
    restoreMocks: true,
    unstubGlobals: true,
    // For busy machines. `tests/support/patience.ts` gives `vi.waitFor` the same time as `expect.poll`.
    testTimeout: 120_000,
    expect: { poll: { timeout: 20_000 } },
  },
})
