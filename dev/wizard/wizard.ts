/*
 * Starts the app with WizardPage as its only page, once the shell is ready.
 */
import { createApp, h } from 'vue'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import WizardPage from './WizardPage.vue'

await whenShellReady()
startPageHost({ pages: () => () => Promise.resolve({ default: WizardPage }), hooks: {} })
createApp({ render: () => h(AppFrame, () => h(PageStack)) }).mount('#app')
finishHostStart()
// Comes last, so that the splash stays until the page is mounted. There may be nothing to call,
// hence the second question mark.
closeNativeSplash()?.()
