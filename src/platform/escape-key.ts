import { isWordKey } from '@/lib/input-event'
import { isTextField } from './keyboard'
import { isLayerOpen } from './layers'
import { pressBack } from './page-host'

/** Escape leads back like a phone's button, unless something on the page has a use for it. */
export function obeyEscapeKey(): void {
  // The page's own listeners come first.
  window.addEventListener('keydown', (event) => {
    const { target, key, defaultPrevented } = event
    if (key !== 'Escape' || isWordKey(event) || defaultPrevented || isLayerOpen()) return
    // Nobody leaves in the middle of a word.
    if (target instanceof Element && isTextField(target)) return
    void pressBack()
  })
}
