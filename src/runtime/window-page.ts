import { createApp, h } from 'vue'
import { AppFrame, PageStack, startPageHost } from '@/platform/page-host'
import { pageLoader } from './page-components'

/** Shows one page in a window that the phone has laid over the app. Nothing else of the app starts there. */
export function openWindowPage(route: string): void {
  startPageHost({ pages: pageLoader, hooks: {}, entryPage: route })
  createApp(() => h(AppFrame, () => h(PageStack))).mount('#app')
}
