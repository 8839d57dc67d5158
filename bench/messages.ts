import type { BrowserContext } from 'playwright-core'

/** How much of a thread's page is drawn anew while it asks twice for messages that nobody has written. */
export async function measureQuietPolls(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(`${app}/?as=linwan#/pages/social/messages`)
  await page.getByRole('button', { name: '南瓜粥' }).last().click()
  const poll = (): Promise<unknown> =>
    page.waitForResponse(/\/conversations\/[^/]+\/messages/).then((one) => one.finished())
  // By then everything that was new has been read and told.
  await poll()
  await poll()
  await page.evaluate(() => {
    const thread = document.querySelector('[data-route="pages/social/chat-thread"]')
    if (!thread) throw new Error('The thread is not there')
    const changes = { count: 0 }
    const watcher = new MutationObserver((records) => void (changes.count += records.length))
    watcher.observe(thread, { subtree: true, childList: true, attributes: true, characterData: true })
    Object.assign(window, { changes })
  })
  await poll()
  await poll()
  await page.waitForTimeout(100)
  const changes = await page.evaluate(() => (window as unknown as { changes: { count: number } }).changes.count)
  await page.close()
  return changes
}
