/** A smaller difference is a bar of the browser. */
const SMALLEST_KEYBOARD_PX = 80
const LEAST_ZOOM = 1.01

/** An iPad calls itself a Mac, but no Mac has a touch screen. */
export const isIosBrowser = (): boolean =>
  /iPhone|iPad|iPod/.test(navigator.userAgent) ||
  (navigator.userAgent.includes('Macintosh') && navigator.maxTouchPoints > 1)

/**
 * On an iPhone the browser lays the keyboard over the page, which is never told: only the part of it that can be seen grows
 * smaller. Elsewhere the window itself does, and nothing is reported here.
 */
export function onBrowserKeyboard(listener: (height: number) => void): () => void {
  const view = window.visualViewport
  if (!view || !isIosBrowser()) return () => undefined

  const follow = (): void => {
    // Two fingers that enlarge the page hide a part of it, too.
    const hidden = Math.round(document.documentElement.clientHeight - view.height * view.scale)
    listener(hidden > SMALLEST_KEYBOARD_PX ? hidden : 0)
    // The browser moves the whole page up to show a text field, and some leave it there. The page makes room by itself.
    const isMoved = view.offsetTop > 0 || window.scrollY > 0
    if (isMoved && view.scale < LEAST_ZOOM) window.scrollTo(0, 0)
  }
  view.addEventListener('resize', follow)
  view.addEventListener('scroll', follow)
  return () => {
    view.removeEventListener('resize', follow)
    view.removeEventListener('scroll', follow)
  }
}
