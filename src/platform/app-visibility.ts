export type AppVisibility = 'visible' | 'hidden'

const listeners = new Set<(visibility: AppVisibility) => void>()
let visibility: AppVisibility = 'visible'

/** How things stand now, for whoever begins to listen late. */
export const isAppVisible = (): boolean => visibility === 'visible'

/** Whether the app is in front. Gives the function that ends the subscription. */
export function onAppVisibility(listener: (visibility: AppVisibility) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Sent only by the app's own lifecycle. Whoever subscribes during a round hears the next one. */
export function emitAppVisibility(next: AppVisibility): void {
  visibility = next
  for (const listener of [...listeners]) listener(next)
}

/** Whether the browser says that nobody sees the page. */
export const isDocumentHidden = (): boolean => typeof document !== 'undefined' && document.hidden
