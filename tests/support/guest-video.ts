import type { Page } from 'playwright-core'

/** Plays a video with a sound on the page, made of a file that is being heard. */
export async function playGuestVideo(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const [sound] = await (await caches.open('posed-phone-files')).keys()
    const video = Object.assign(document.createElement('video'), { id: 'guest', src: sound?.url })
    document.body.append(video)
    await video.play()
  })
}
