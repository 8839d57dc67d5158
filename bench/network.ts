/*
 * Slows, cuts or frees the network of a Playwright page and its context's service workers through
 * DevTools sessions. Workers are looked up once, before the switching function is handed back, so
 * one that starts later isn't reached.
 */
import type { Page } from 'playwright-core'

/**
 * DevTools counts bytes: 10,000,000 bits / 8 = 1,250,000 a second.
 */
const BYTES_PER_SECOND = 10_000_000 / 8
const LIMITED = {
  offline: false,
  latency: 60,
  downloadThroughput: BYTES_PER_SECOND,
  uploadThroughput: BYTES_PER_SECOND,
}
const NETWORKS = {
  /** 60 ms and 10 Mbit/s. */
  limited: LIMITED,
  offline: { ...LIMITED, offline: true },
  free: { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: -1 },
}

type SetNetwork = (name: keyof typeof NETWORKS) => Promise<void>

/** Also for the worker that answers for videos: what is set on a page alone doesn't reach it. */
export async function controlNetwork(page: Page): Promise<SetNetwork> {
  const browser = page.context().browser()
  if (!browser) throw new Error('The page has no browser')
  const [ofPage, ofBrowser] = [await page.context().newCDPSession(page), await browser.newBrowserCDPSession()]
  const { browserContextId } = (await ofPage.send('Target.getTargetInfo')).targetInfo
  const { targetInfos } = await ofBrowser.send('Target.getTargets')
  const workers = targetInfos.filter(
    (one) => one.type === 'service_worker' && one.browserContextId === browserContextId,
  )
  const sessions = await Promise.all(
    workers.map(({ targetId }) => ofBrowser.send('Target.attachToTarget', { targetId })),
  )
  return async (name) => {
    const method = 'Network.emulateNetworkConditions'
    const message = JSON.stringify({ id: 1, method, params: NETWORKS[name] })
    // These sessions are spoken to in JSON strings. Nobody reads the replies, so the id can stay
    // 1. Workers come first, then the page.
    for (const { sessionId } of sessions) await ofBrowser.send('Target.sendMessageToTarget', { sessionId, message })
    await ofPage.send(method, NETWORKS[name])
  }
}
