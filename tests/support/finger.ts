import type { Page } from 'playwright-core'

interface Spot {
  x: number
  y: number
}

/** Real fingers: the browser may take them for scrolling, and makes taps of short ones. */
export async function createFinger(page: Page) {
  const browser = await page.context().newCDPSession(page)
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: Spot[], atMs?: number) =>
    browser.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: atMs && atMs / 1000 })
  const move = async (from: Spot, to: Spot): Promise<void> => {
    for (let step = 1; step <= 10; step += 1) {
      await send('touchMove', [
        { x: from.x + ((to.x - from.x) * step) / 10, y: from.y + ((to.y - from.y) * step) / 10 },
      ])
      await page.waitForTimeout(16)
    }
  }
  return {
    put: (x: number, y: number) => send('touchStart', [{ x, y }]),
    slide: (x: number, from: number, to: number) => move({ x, y: from }, { x, y: to }),
    slideSideways: (y: number, from: number, to: number) => move({ x: from, y }, { x: to, y }),
    lift: () => send('touchEnd', []),
    /** At this time by the phone's own clock, however busy the machine is. */
    async tap({ x, y }: Spot, atMs: number) {
      await send('touchStart', [{ x, y }], atMs)
      await send('touchEnd', [], atMs + 50)
    },
    /** Stays until the browser asks for a menu, goes so far sideways, and is lifted. Tells whether the menu was wanted. */
    async rest({ x, y }: Spot, aside = 0): Promise<boolean> {
      // Only fingers that are made of a mouse rest. Each event is answered when all is over.
      await browser.send('Emulation.setEmitTouchEventsForMouse', { enabled: true, configuration: 'mobile' })
      const press = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', by = 0) =>
        void browser
          .send('Input.dispatchMouseEvent', { type, x: x + by, y, button: 'left', clickCount: 1 })
          .catch(() => undefined)
      const menu = page.evaluate(
        () =>
          new Promise<boolean>((resolve) => {
            const answer = (event: Event): void => {
              resolve(!event.defaultPrevented)
              // This browser has none to show.
              event.preventDefault()
            }
            window.addEventListener('contextmenu', answer, { once: true })
          }),
      )
      press('mousePressed')
      const isWanted = await menu
      // Fingers are slow to leave: a keyboard opens or closes meanwhile.
      await page.waitForTimeout(400)
      for (let step = 1; step <= 5; step += 1) press('mouseMoved', (aside * step) / 5)
      press('mouseReleased', aside)
      return isWanted
    },
    /** Goes sideways in so many milliseconds by the phone's own clock, however busy the machine is. */
    async swipe({ from, to, y = 400, ms = 120 }: { from: number; to: number; y?: number; ms?: number }) {
      const start = Date.now()
      await send('touchStart', [{ x: from, y }], start)
      for (let step = 1; step <= 5; step += 1) {
        await send('touchMove', [{ x: from + ((to - from) * step) / 5, y }], start + (ms * step) / 5)
      }
      await send('touchEnd', [], start + ms)
    },
  }
}
