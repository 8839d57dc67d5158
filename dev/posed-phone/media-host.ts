/** The app starts without sample pictures rather than not at all. */
const LIMIT_MS = 3000

/** Settles when sample pictures, videos and kept files can be loaded. */
export async function startMediaWorker(): Promise<void> {
  const workers = navigator.serviceWorker
  // Missing over plain http, as on a phone that opens this computer's address.
  if (!workers) return
  const isInCharge = new Promise((resolve) => workers.addEventListener('controllerchange', resolve, { once: true }))
  const registration = await workers.register('/dev/media-worker.js', { scope: '/', type: 'module' })
  if (workers.controller) return
  // A page that was reloaded past the cache has no worker, although one is running.
  registration.active?.postMessage('claim')
  await Promise.race([isInCharge, new Promise((resolve) => setTimeout(resolve, LIMIT_MS))])
}
