import { createListeners } from '@/lib/listeners'

export type AppVisibility = 'visible' | 'hidden'

const listeners = createListeners<[visibility: AppVisibility]>()
let visibility: AppVisibility = 'visible'

/** The last state that was told. */
export const isAppVisible = (): boolean => visibility === 'visible'

/** Whether the app is in front. Gives the function that ends the subscription. */
export const onAppVisibility = listeners.add

/** Sent only by the app's own lifecycle. A listener that is added during a round hears the next one. */
export function emitAppVisibility(next: AppVisibility): void {
  visibility = next
  listeners.tell(next)
}

/** Whether the browser says that nobody sees the page. */
export const isDocumentHidden = (): boolean => typeof document !== 'undefined' && document.hidden
