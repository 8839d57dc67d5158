import type { Page } from 'playwright-core'
import { openApp, type OpenAppOptions, type OpenedApp } from './app'

/** The video that is watched, on any page. */
export const WATCHED = '.page:not([inert]) .card-frame:not([inert]) [data-home-webview-video-root] video'

/** Opens the feed from another page, because a start on the home page shows the welcome page first. */
export async function openFeed(options: OpenAppOptions = {}): Promise<OpenedApp> {
  const app = await openApp({ ...options, path: '/pages/launch/conference' })
  await app.page.getByRole('button', { name: '首页' }).tap()
  return app
}

/** Waits until the watched video plays and has passed this second, and gives the one where it is. */
export async function waitForSecond(page: Page, from: number): Promise<number> {
  const second = await page.waitForFunction(
    ([watched, least]) => {
      const video = document.querySelector<HTMLVideoElement>(watched)
      return video && !video.paused && !video.seeking && video.currentTime > least && video.currentTime
    },
    [WATCHED, from] as const,
  )
  return Number(await second.jsonValue())
}

/** Waits until the watched video has failed, and gives the second where it stood. */
export async function waitForFailure(page: Page): Promise<number> {
  const second = await page.waitForFunction((watched) => {
    const video = document.querySelector<HTMLVideoElement>(watched)
    return video?.error && video.currentTime
  }, WATCHED)
  return Number(await second.jsonValue())
}

/** Whether there is more than one colour where only the video is to be seen. Films make large files, a plain area none. */
export async function showsPicture(page: Page): Promise<boolean> {
  const file = await page.screenshot({ clip: { x: 20, y: 440, width: 280, height: 180 } })
  return file.length > 5000
}

/** Looks every 50 ms at most, until the call that it gives. That call tells when there was nothing to be seen. */
export function watchPicture(page: Page): () => Promise<number[]> {
  const startedAtMs = Date.now()
  const plainAtMs: number[] = []
  let isOver = false
  async function look(): Promise<void> {
    const pause = new Promise((resolve) => setTimeout(resolve, 50))
    if (!(await showsPicture(page))) plainAtMs.push(Date.now() - startedAtMs)
    await pause
    if (!isOver) await look()
  }
  const looking = look()
  // A test that fails closes the page under it.
  looking.catch(() => undefined)
  return async () => {
    isOver = true
    await looking
    return plainAtMs
  }
}
