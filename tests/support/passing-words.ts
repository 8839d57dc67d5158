import type { Page } from 'playwright-core'

/**
 * Does this, and waits until the page has shown these words. They leave by themselves, such as a toast, and a slow machine that
 * looks for them afterwards may come too late. So the page itself looks for them, in every frame and from before on.
 */
export async function seeInPassing(page: Page, words: string | RegExp, act: () => Promise<unknown>): Promise<void> {
  await Promise.all([untilShown(page, words), act()])
}

/** For several words that follow each other: begin to wait for all of them before the first can come. */
export async function untilShown(page: Page, words: string | RegExp, timeout = 30_000): Promise<void> {
  const isShown = (wanted: string | RegExp): boolean => document.body.innerText.search(wanted) >= 0
  await page.waitForFunction(isShown, words, { timeout })
}
