import { readFile } from 'node:fs/promises'
import { chromium, type Browser, type LaunchOptions } from 'playwright-core'
import { VIDEO_PLAYS } from './shown-video'

/** As on a phone, a graphics processor draws. Without one, Chromium never frees the pictures that are copied from videos. */
const FLAGS = [
  '--use-angle=swiftshader',
  '--enable-unsafe-swiftshader',
  '--ignore-gpu-blocklist',
  '--enable-gpu-rasterization',
]
/** So many fill what the browser itself keeps of files and pictures. It has a limit, but a high one. */
const FILLING = 200

/** How many times as much memory the browser holds after a hundred videos of the feed as after twenty. */
export async function measureMemory(options: LaunchOptions, player: string): Promise<number> {
  const browser = await chromium.launch({ ...options, args: FLAGS })
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
  const devTools = await page.context().newCDPSession(page)
  await page.goto(player)
  await page.waitForFunction(VIDEO_PLAYS)
  const watch = async (from: number, to: number, pauseMs: number): Promise<number> => {
    await page.evaluate(`(async () => {
      const watched = '.card-frame:not([inert]) [data-home-webview-video-root] video'
      for (let count = ${from}; count < ${to}; count += 1) {
        feedProbe.select(count % 30)
        while (!(document.querySelector(watched)?.currentTime > 0)) await new Promise(requestAnimationFrame)
        await new Promise((resolve) => setTimeout(resolve, ${pauseMs}))
      }
    })()`)
    await devTools.send('HeapProfiler.collectGarbage')
    return readMemory(browser)
  }
  await watch(1, FILLING, 0)
  const after20 = await watch(FILLING, FILLING + 20, 400)
  const after100 = await watch(FILLING + 20, FILLING + 100, 400)
  await browser.close()
  return after100 / after20
}

/** Videos don't count in the script heap, so this asks the system what all processes of the browser hold. */
export async function readMemory(browser: Browser): Promise<number> {
  const { processInfo } = await (await browser.newBrowserCDPSession()).send('SystemInfo.getProcessInfo')
  const reports = await Promise.all(processInfo.map(({ id }) => readFile(`/proc/${id}/smaps_rollup`, 'utf8')))
  return reports.reduce((sum, report) => sum + Number(/^Pss: +(\d+)/m.exec(report)?.[1]), 0)
}
