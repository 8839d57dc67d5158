import type { Page, Request } from 'playwright-core'

/** Tells whether answers are still awaited. Streams go on for ever. */
export function watchCalls(page: Page): () => boolean {
  const open = new Set<Request>()
  const end = (request: Request) => void open.delete(request)
  page.on('request', (request) => /\/api\/(?!.*(stream|events))/.test(request.url()) && open.add(request))
  page.on('requestfinished', end)
  page.on('requestfailed', end)
  return () => open.size > 0
}
