import type { Page } from 'playwright-core'
import { openApp, type OpenAppOptions, type OpenedApp } from './app'

/** What a phone's film does, noted from its first moment on. */
interface Watch {
  /** Pictures that could be seen: when, by the server's clock, and their second. */
  seen: [atMs: number, second: number][]
  soughtAtMs: number[]
}

/** Runs in the page. With `seekMs` a seek takes so long. */
function watchFilm({ seekMs, serverMs }: { seekMs: number; serverMs: number }): void {
  const aheadMinutes = Math.round((Date.now() - serverMs) / 60_000)
  const nowMs = (): number => Date.now() - aheadMinutes * 60_000
  const watch: Watch = { seen: [], soughtAtMs: [] }
  Object.assign(window, { watch })
  const time = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'currentTime')
  if (!time?.set) return
  const { set } = time
  Object.defineProperty(HTMLMediaElement.prototype, 'currentTime', {
    ...time,
    set(this: HTMLMediaElement, second: number) {
      // Before anything is there, it only says where to begin.
      const isSeek = this.readyState > 1
      // A start may need one, too.
      if (isSeek && watch.seen.length > 0) watch.soughtAtMs.push(nowMs())
      if (isSeek && seekMs) setTimeout(() => set.call(this, second), seekMs)
      else set.call(this, second)
    },
  })
  setInterval(() => {
    const video = document.querySelector('video')
    const isHidden = document.querySelector('.home-video-poster') !== null
    if (video && !video.paused && !isHidden) watch.seen.push([nowMs(), video.currentTime])
  }, 100)
}

export interface PremierePhone extends OpenedApp {
  readFilm(): Promise<Watch>
  /** The second that is on now, with a picture. */
  readSecond(): Promise<number>
}

/** A phone in the room of a premiere, whose film is watched. */
export async function openPremierePhone(options: OpenAppOptions & { seekMs?: number }): Promise<PremierePhone> {
  const { seekMs = 0, ...rest } = options
  const app = await openApp(rest)
  // The room asks the server first: no film is that quick.
  await app.page.evaluate(watchFilm, { seekMs, serverMs: Date.now() })
  return {
    ...app,
    readFilm: () => readFilm(app.page),
    readSecond: async () => (await readFilm(app.page)).seen.at(-1)?.[1] ?? Number.NaN,
  }
}

const readFilm = (page: Page): Promise<Watch> => page.evaluate(() => (window as unknown as { watch: Watch }).watch)
