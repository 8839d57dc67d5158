/** This long without a scroll event, the text has come to rest. */
const SCROLL_REST_MS = 100

export function onScrollRest(textWindow: HTMLElement, signal: AbortSignal, listener: () => void): void {
  let timer: ReturnType<typeof setTimeout>
  const wait = (): void => {
    clearTimeout(timer)
    timer = setTimeout(listener, SCROLL_REST_MS)
  }
  textWindow.addEventListener('scroll', wait, { signal, passive: true })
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
