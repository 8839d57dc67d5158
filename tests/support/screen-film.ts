import type { Page } from 'playwright-core'

/**
 * Films the screen as it is seen, which tells of pictures that are there but not drawn yet. The way to end it gives for each
 * frame the widest stretch, in pixels of the page, that is as light as paper at this height.
 */
export async function filmEmptyStretches(page: Page, y: number): Promise<() => Promise<number[]>> {
  const browser = await page.context().newCDPSession(page)
  const frames: string[] = []
  browser.on('Page.screencastFrame', ({ data, sessionId }) => {
    frames.push(data)
    void browser.send('Page.screencastFrameAck', { sessionId })
  })
  const { width = 0, height = 0 } = page.viewportSize() ?? {}
  await browser.send('Page.startScreencast', { format: 'jpeg', quality: 80, maxWidth: width, maxHeight: height })
  return async () => {
    await browser.send('Page.stopScreencast')
    return page.evaluate(measureEmptyStretches, { frames, y, width })
  }
}

/** Runs in the browser. */
async function measureEmptyStretches({ frames, y, width }: { frames: string[]; y: number; width: number }) {
  const stretches: number[] = []
  for (const frame of frames) {
    const picture = await createImageBitmap(await (await fetch(`data:image/jpeg;base64,${frame}`)).blob())
    const pen = new OffscreenCanvas(picture.width, 1).getContext('2d')
    const scale = picture.width / width
    pen?.drawImage(picture, 0, -Math.round(y * scale))
    const pixels = pen?.getImageData(0, 0, picture.width, 1).data ?? []
    let [stretch, widest] = [0, 0]
    for (let at = 0; at < pixels.length; at += 4) {
      const isEmpty = Math.min(...pixels.slice(at, at + 3)) > 235
      stretch = isEmpty ? stretch + 1 : 0
      widest = Math.max(widest, stretch)
    }
    stretches.push(Math.round(widest / scale))
  }
  return stretches
}
