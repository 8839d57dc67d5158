import { onScopeDispose, shallowRef, type Ref } from 'vue'
import { readSafeAreaBottom, readStatusBarHeight } from '@/platform/safe-areas'
import { onWindowResize } from '@/platform/system-info'
import { pageEvents } from './host'
import type { PageRecord } from './page-types'

const readInsets = () => ({
  '--lumo-safe-top-runtime': `${readStatusBarHeight()}px`,
  '--lumo-safe-bottom-runtime': `${readSafeAreaBottom()}px`,
})

/** What the phone keeps for itself at both ends of a page, for everything in the page (`styles/page.css`). */
export function usePageInsets(page: PageRecord): Readonly<Ref<Record<string, string>>> {
  const insets = shallowRef(readInsets())
  const refresh = (): void => void (insets.value = readInsets())
  onScopeDispose(onWindowResize(refresh))
  onScopeDispose(pageEvents.on(page, 'show', refresh))
  return insets
}
