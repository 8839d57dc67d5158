/*
 * Mounts the photo check as the only page of the page host, once the shell is ready, and then
 * finishes the start and closes the splash.
 */
import { createApp, h } from 'vue'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import PhotoCheck from './PhotoCheck.vue'

await whenShellReady()
startPageHost({ pages: () => () => Promise.resolve({ default: PhotoCheck }), hooks: {} })
createApp({ render: () => h(AppFrame, () => h(PageStack)) }).mount('#app')
finishHostStart()
closeNativeSplash()?.()
