import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { chromium, type Browser, type BrowserContext, type LaunchOptions } from 'playwright-core'
import { build } from 'vite'
import { findChromium } from '../tools/chromium'
import { previewProduction } from '../tools/production-preview'
import { WELCOMED_TODAY } from './first-page'

// Frames as fast as they come: at 60 a second, most of what is measured here would take exactly one frame.
const FREE_FRAMES = ['--disable-gpu-vsync', '--disable-frame-rate-limit']
// Compiled code counts in the heap and grows for minutes. Without it, only what the app keeps is left.
const INTERPRETED = '--js-flags=--jitless'

export type Stage = Awaited<ReturnType<typeof openStage>>

/** What the measurements need: the app's production build, and beside it, once somebody asks, bare pages and parts alone. */
export async function openStage() {
  const preview = await previewProduction('phone')
  const options = await findChromium()
  const browsers = new Set<Browser>()
  let bare: Promise<string> | undefined
  let parts: Promise<string> | undefined

  async function launch(args: string[] = []): Promise<Browser> {
    const browser = await chromium.launch({ ...options, args })
    browsers.add(browser)
    return browser
  }

  const openContext = async (browser: Browser): Promise<BrowserContext> =>
    browser.newContext({ viewport: { width: 390, height: 844 } })

  return {
    app: preview.origin,
    options: options satisfies LaunchOptions,
    launch,
    /** The least that Vue needs to show a page. */
    bare: () => (bare ??= buildBare(preview.folder).then(() => `${preview.origin}/bare/index.html`)),
    part: async (name: 'kit' | 'player' | 'reader' | 'chat') => {
      parts ??= buildParts(preview.folder, preview.origin).then(() => `${preview.origin}/kit/bench`)
      return `${await parts}/${name}/index.html`
    },
    /** For script and layout. */
    quickBrowser: async () => openContext(await launch(FREE_FRAMES)),
    calmBrowser: async () => openContext(await launch([...FREE_FRAMES, INTERPRETED])),
    /** For videos, at the usual pace: the feed is the first page. */
    async feedBrowser() {
      const context = await openContext(await launch())
      await context.addInitScript(WELCOMED_TODAY)
      return context
    },
    async closeBrowsers() {
      await Promise.all([...browsers].map((browser) => browser.close()))
      browsers.clear()
    },
    close: () => preview.close(),
  }
}

async function buildBare(folder: string): Promise<void> {
  await build({
    root: 'bench/bare',
    base: '/bare/',
    configFile: false,
    logLevel: 'warn',
    plugins: [vue()],
    build: { outDir: join(folder, 'bare'), emptyOutDir: true, target: 'es2022' },
  })
}

async function buildParts(folder: string, origin: string): Promise<void> {
  process.env.LUMO_API_BASE_URL = origin
  await build({
    mode: 'phone',
    base: '/kit/',
    logLevel: 'warn',
    build: {
      outDir: join(folder, 'kit'),
      emptyOutDir: true,
      rolldownOptions: {
        input: ['kit', 'player', 'reader', 'chat'].map((name) => `bench/${name}/index.html`),
        // The server has it.
        external: ['/dev/posed-phone.js'],
      },
    },
  })
}
