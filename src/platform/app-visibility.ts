export type AppVisibility = 'visible' | 'hidden'

const listeners = new Set<(visibility: AppVisibility) => void>()

/** Whether the app is in front. Gives the function that ends the subscription. */
export function onAppVisibility(listener: (visibility: AppVisibility) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Sent only by the app's own lifecycle. Whoever subscribes during a round hears the next one. */
export function emitAppVisibility(visibility: AppVisibility): void {
  for (const listener of [...listeners]) listener(visibility)
}

/** Whether the browser says that nobody sees the page. */
export const isDocumentHidden = (): boolean => typeof document !== 'undefined' && document.hidden
