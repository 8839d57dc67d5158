import { createApp, h } from 'vue'
import { restoreConsumerSession } from '@/api/consumer-auth'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import PremierePage from './PremierePage.vue'

// One page of the real page host, so that the engine finds everything that it has in the app.
await whenShellReady()
if (await restoreConsumerSession()) restoreLoginIdentity()
startPageHost({ pages: () => () => Promise.resolve({ default: PremierePage }), hooks: {} })
createApp({ render: () => h(AppFrame, () => h(PageStack)) }).mount('#app')
finishHostStart()
closeNativeSplash()?.()
