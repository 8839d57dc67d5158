import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { chromium } from 'playwright-core'
import { build } from 'vite'
import { findChromium } from '../tools/chromium'
import { previewProduction } from '../tools/production-preview'
import { measureFirstScripts } from './first-scripts'
import { measureHeap } from './heap'
import { LIMITS } from './limits'
import { measureOpening } from './opening'
import { measureLongestTask } from './sheets'
import { measureStart } from './start'

// Frames as fast as they come: at 60 a second, most of what is measured here would take exactly one frame.
const FLAGS = ['--disable-gpu-vsync', '--disable-frame-rate-limit']

// A page that never opens would keep everybody waiting.
setTimeout(() => {
  console.log('✗ The measurements did not end')
  process.exit(1)
}, 180_000).unref()

const app = await previewProduction('phone')
await build({
  root: 'bench/bare',
  base: '/bare/',
  configFile: false,
  logLevel: 'warn',
  plugins: [vue()],
  build: { outDir: join(app.folder, 'bare'), emptyOutDir: true, target: 'es2022' },
})
await build({
  mode: 'phone',
  base: '/kit/',
  logLevel: 'warn',
  build: { outDir: join(app.folder, 'kit'), emptyOutDir: true, rolldownOptions: { input: 'bench/kit/index.html' } },
})
const kit = `${app.origin}/kit/bench/kit/index.html`
const bare = `${app.origin}/bare/index.html`
const options = await findChromium()
const browser = await chromium.launch({ ...options, args: FLAGS })
// Compiled code counts in the heap and grows for minutes. Without it, only what the app keeps is left.
const interpreter = await chromium.launch({ ...options, args: [...FLAGS, '--js-flags=--jitless'] })
let hasPassed = true

function report(name: string, value: number, limit: number, unit = ''): void {
  const isWithin = value <= limit
  hasPassed &&= isWithin
  console.log(`${isWithin ? '✓' : '✗'} ${name}: ${value.toFixed(2)}${unit} (limit ${limit}${unit})`)
}

const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
const calmContext = await interpreter.newContext()
report(
  'script up to the first page',
  await measureFirstScripts(context, app.origin),
  LIMITS.firstScriptKilobytes,
  ' KB',
)
report('start to first page / bare Vue page', await measureStart(context, app.origin, bare), LIMITS.startRatio)
report('opening a page / swapping a component', await measureOpening(context, app.origin, bare), LIMITS.openPageRatio)
report('opening the share sheet', await measureLongestTask(context, kit, '分享面板'), LIMITS.longestTaskMs, ' ms')
report('opening a confirm dialog', await measureLongestTask(context, kit, '确认弹窗'), LIMITS.longestTaskMs, ' ms')
report('heap after 200 pages / after 20', await measureHeap(calmContext, app.origin), LIMITS.heapRatio)

await Promise.all([browser.close(), interpreter.close()])
await app.close()
process.exit(hasPassed ? 0 : 1)
