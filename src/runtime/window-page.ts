import { createApp, h } from 'vue'
import { addPageStyles } from '@/lib/routes/page-style'
import { PAGE_TABLE } from '@/lib/routes/page-table'
import HomeAdCarrier from '@/pages/consume/home-ad-carrier.vue'
import { AppFrame, PageStack, startPageHost } from '@/platform/page-host'

/** Shows the home feed's ad in a window that the phone has laid over the app. Nothing else of the app starts there. */
export function openWindowPage(route: string): void {
  addPageStyles(PAGE_TABLE)
  startPageHost({ pages: () => async () => ({ default: HomeAdCarrier }), hooks: {}, entryPage: route })
  createApp(() => h(AppFrame, () => h(PageStack))).mount('#app')
}
