import { createApp, h } from 'vue'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import ChatPage from './ChatPage.vue'

// One page of the real page host, so that the chat finds everything that it has in the app.
await whenShellReady()
startPageHost({ pages: () => () => Promise.resolve({ default: ChatPage }), hooks: {} })
createApp({ render: () => h(AppFrame, () => h(PageStack)) }).mount('#app')
finishHostStart()
closeNativeSplash()?.()
