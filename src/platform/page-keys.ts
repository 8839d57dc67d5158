import { onScopeDispose } from 'vue'
import { isLayerOpen } from './layers'

/**
 * Hears the keys that nothing else has use for, wherever the focus is, while the element can be seen and touched. Ends with
 * the component's scope.
 */
export function onSpareKey(element: () => Element | null, listener: (event: KeyboardEvent) => void): void {
  const onKeydown = (event: KeyboardEvent): void => {
    const owner = element()
    const isField = event.target instanceof Element && event.target.matches('input, textarea, select')
    if (event.defaultPrevented || isField || isLayerOpen() || !owner || owner.closest('[inert]')) return
    listener(event)
  }
  document.addEventListener('keydown', onKeydown)
  onScopeDispose(() => document.removeEventListener('keydown', onKeydown))
}
