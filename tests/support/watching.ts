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

/**
 * Listens from now on for a failure of the watched video. Listen before anything goes wrong: the app may have put another
 * video there before the next frame is drawn, and a busy machine draws few.
 */
export async function listenForFailure(page: Page) {
  const heard = await page.evaluateHandle((watched) => {
    const seconds: { failed?: number; wentOn?: number } = {}
    // These events don't bubble.
    for (const type of ['error', 'playing', 'seeked', 'timeupdate']) document.addEventListener(type, listen, true)
    function listen({ target: video }: Event): void {
      if (!(video instanceof HTMLVideoElement) || !video.matches(watched)) return
      if (video.error) seconds.failed ??= video.currentTime
      else if (seconds.failed === undefined || video.paused || video.seeking || !video.currentTime) return
      else seconds.wentOn ??= video.currentTime
    }
    return seconds
  }, WATCHED)
  const waitFor = async (name: 'failed' | 'wentOn'): Promise<number> => {
    await page.waitForFunction(([seconds, wanted]) => seconds[wanted] !== undefined, [heard, name] as const)
    return (await heard.jsonValue())[name] ?? Number.NaN
  }
  return {
    /** Gives the second where the video stood. */
    waitForFailure: () => waitFor('failed'),
    /** Gives the second from which it, or the one in its place, plays on. */
    waitForReturn: () => waitFor('wentOn'),
  }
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
