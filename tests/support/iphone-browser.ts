/*
 * Poses an iPhone's browser inside another one: a script that runs before each page's own scripts
 * replaces the user agent and the visual viewport, and lays a grey box over the bottom while a
 * field has the focus. The script is sent to the page as text, so it can use nothing but its
 * argument and the page's globals.
 */
import type { BrowserContext } from 'playwright-core'

const USER_AGENT =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 17_5 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.5 Mobile/15E148 Safari/604.1'

/** From now on the context's pages get the keyboard of an iPhone's browser: it lies over the page, and the window keeps its size. */
export async function poseIphoneBrowser(context: BrowserContext, keyboardHeight: number): Promise<void> {
  await context.addInitScript(coverPageWithKeyboard, { userAgent: USER_AGENT, keyboardHeight })
}

/** Runs in the page. */
function coverPageWithKeyboard({ userAgent, keyboardHeight }: { userAgent: string; keyboardHeight: number }): void {
  // The browser's own property has only a getter, so a plain assignment wouldn't change it.
  Object.defineProperty(navigator, 'userAgent', { value: userAgent })
  const view = Object.assign(new EventTarget(), { scale: 1, offsetTop: 0, height: window.innerHeight })
  Object.defineProperty(window, 'visualViewport', { value: view })
  const keyboard = document.createElement('div')
  const place = { position: 'fixed', inset: 'auto 0 0', height: `${keyboardHeight}px`, zIndex: '2147483647' }
  Object.assign(keyboard.style, { ...place, background: '#cfd3d9' })

  const follow = (): void => {
    const isOpen = document.activeElement?.matches('textarea, input') === true
    if (isOpen) document.documentElement.append(keyboard)
    else keyboard.remove()
    // Only the visual viewport shrinks: in a window of 844 with a keyboard of 300 it becomes 544,
    // while innerHeight stays 844.
    view.height = window.innerHeight - (isOpen ? keyboardHeight : 0)
    view.dispatchEvent(new Event('resize'))
  }
  // Between two fields focusout comes before focusin. After the pause the focus has settled, so
  // the keyboard doesn't vanish and return.
  for (const event of ['focusin', 'focusout']) document.addEventListener(event, () => setTimeout(follow, 80))
}
