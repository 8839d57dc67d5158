/*
 * Mounts the library page alone in the page host, with the message layer beside the page stack.
 * The shell and the session are awaited in turn before the host starts, so the page doesn't load
 * while the session is still being restored.
 */
import { createApp, h } from 'vue'
import { restoreConsumerSession } from '@/api/consumer-auth'
import { addPageStyles } from '@/lib/routes/page-style'
import { PAGE_TABLE } from '@/lib/routes/page-table'
import { MessageLayer } from '@/platform/messages'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import LibraryPage from './LibraryPage.vue'

await whenShellReady()
await restoreConsumerSession()
addPageStyles(PAGE_TABLE)
startPageHost({
  // The lookup ignores its argument, so any path leads to the same component.
  pages: () => () => Promise.resolve({ default: LibraryPage }),
  hooks: {},
  entryPage: 'pages/me/my-assets',
})
createApp({ render: () => h(AppFrame, () => [h(PageStack), h(MessageLayer)]) }).mount('#app')
finishHostStart()
closeNativeSplash()?.()
