/*
 * Answers requests of the pages for sample media and kept files. What is meant for the media or
 * stitching host is fetched from a path of the page's own origin, and files under the two kept
 * folders come from the browser's cache. Both ways end in `cutRange`, which serves partial
 * requests.
 */
import { KEPT_FILES, KEPT_FOLDER, MEDIA_ORIGIN, STITCHING_ORIGIN, TEMPORARY_FOLDER } from './media-places'
import { cutRange } from './media-range'

// The types of the page and those of a worker can't be used in one project; this is all that is needed of the latter.
interface MediaWorker {
  readonly clients: { claim(): Promise<void> }
  skipWaiting(): Promise<void>
  addEventListener(type: 'install' | 'activate' | 'message', listener: (event: WorkerEvent) => void): void
  addEventListener(type: 'fetch', listener: (event: FetchEvent) => void): void
}

interface WorkerEvent {
  waitUntil(work: Promise<unknown>): void
}

interface FetchEvent extends WorkerEvent {
  readonly request: Request
  respondWith(response: Promise<Response>): void
}

const worker = globalThis as unknown as MediaWorker

// A new worker takes over without waiting for the pages of the old one to close.
worker.addEventListener('install', (event) => event.waitUntil(worker.skipWaiting()))
worker.addEventListener('activate', (event) => event.waitUntil(worker.clients.claim()))
// A page that loaded without the worker can send any message to be claimed by it.
worker.addEventListener('message', (event) => event.waitUntil(worker.clients.claim()))
// Requests that match neither case get no `respondWith`, so the browser handles them as usual.
worker.addEventListener('fetch', (event) => {
  const url = new URL(event.request.url)
  if (url.origin === MEDIA_ORIGIN || url.origin === STITCHING_ORIGIN) event.respondWith(forward(event.request, url))
  else if (isKeptFile(url)) event.respondWith(readFile(event.request, url))
})

/** The media host's pictures and videos come from the local back end. */
async function forward({ method, headers, signal }: Request, { pathname, search }: URL): Promise<Response> {
  // A request for `/a.mp4?x=1` becomes `/media/a.mp4?x=1`. The worker's own fetches don't come
  // back to its fetch listener, so this can't loop.
  const response = await fetch(`/media${pathname}${search}`, { method, headers, signal })
  return cutRange(response, headers.get('Range'))
}

function isKeptFile({ origin, pathname }: URL): boolean {
  return origin === location.origin && [KEPT_FOLDER, TEMPORARY_FOLDER].some((folder) => pathname.startsWith(folder))
}

async function readFile(request: Request, { pathname }: URL): Promise<Response> {
  // The lookup uses the path alone, so a query on the address makes no difference.
  const file = await (await caches.open(KEPT_FILES)).match(pathname)
  return file ? cutRange(file, request.headers.get('Range')) : new Response(null, { status: 404 })
}
