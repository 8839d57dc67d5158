/** This long without a scroll event, the text has come to rest. */
const SCROLL_REST_MS = 100

/** Gives what tells whether the text is scrolling. Its own way to where it has to rest doesn't count. */
export function onScrollRest(
  textWindow: HTMLElement,
  signal: AbortSignal,
  hasLeft: () => boolean,
  listener: () => void,
): () => boolean {
  let timer: ReturnType<typeof setTimeout> | undefined
  const rest = (): void => {
    timer = undefined
    listener()
  }
  const wait = (): void => {
    if (!hasLeft()) return
    clearTimeout(timer)
    timer = setTimeout(rest, SCROLL_REST_MS)
  }
  textWindow.addEventListener('scroll', wait, { signal, passive: true })
  return () => timer !== undefined
}

/**
 * Everything from outside that may break lines or pages anew. "Certain": the letters themselves have changed, not only the
 * window's size, which also comes and goes as the page is covered and shown.
 */
export function onLayoutCause(
  textWindow: HTMLElement,
  signal: AbortSignal,
  listener: (isCertain: boolean) => void,
): void {
  const observer = new ResizeObserver(() => listener(false))
  observer.observe(textWindow)
  signal.addEventListener('abort', () => observer.disconnect())
  window.addEventListener('lumo-app-font-change', () => listener(true), { signal })
  if (document.fonts.status === 'loading') void document.fonts.ready.then(() => listener(true))
}

/** Tells when other words stand in a text than were set there. Gives what names the text. */
export function onOtherWords(signal: AbortSignal, listener: () => void): (text: HTMLElement) => void {
  const observer = new MutationObserver(listener)
  signal.addEventListener('abort', () => observer.disconnect())
  return (text) => {
    observer.disconnect()
    observer.observe(text, { subtree: true, childList: true, characterData: true })
  }
}
