import { createApp, h } from 'vue'
import { restoreConsumerSession } from '@/api/consumer-auth'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import EpisodePage from './EpisodePage.vue'
import FeedPage from './FeedPage.vue'

// One page of the real page host, so that the engine finds everything that it has in the app.
await whenShellReady()
if (await restoreConsumerSession()) restoreLoginIdentity()
const page = new URLSearchParams(location.search).has('release') ? EpisodePage : FeedPage
startPageHost({ pages: () => () => Promise.resolve({ default: page }), hooks: {} })
createApp({ render: () => h(AppFrame, () => h(PageStack)) }).mount('#app')
finishHostStart()
closeNativeSplash()?.()
