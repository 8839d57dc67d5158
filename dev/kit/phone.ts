import { createApp, h } from 'vue'
import { restoreConsumerSession } from '@/api/consumer-auth'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import KitPage from './KitPage.vue'

// One page of the real page host, so that the components find everything that they have in the app.
await whenShellReady()
// `?as=linwan` signs in here too.
if (await restoreConsumerSession()) restoreLoginIdentity()
const scale = new URLSearchParams(location.search).get('scale') ?? '1'
startPageHost({ pages: () => () => Promise.resolve({ default: KitPage }), hooks: {} })
createApp({ render: () => h(AppFrame, { style: { '--settings-font-scale': scale } }, () => h(PageStack)) }).mount(
  '#app',
)
finishHostStart()
closeNativeSplash()?.()
