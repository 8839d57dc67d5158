import type { FeedTab } from './home-feed-page'

let intent: { readonly tab: FeedTab } | null = null

/** The tab that the home page opens when it is shown next. Gives the call that takes it back. */
export function setHomeTabIntent(tab: FeedTab): () => void {
  const own = { tab }
  intent = own
  return () => {
    if (intent === own) intent = null
  }
}

export function takeHomeTabIntent(): FeedTab | null {
  const taken = intent
  intent = null
  return taken?.tab ?? null
}
