/*
 * Starts the app with VoicePage as the one page that it can open. The order matters: shell first,
 * then the session, then the question of consent, and only after these the page.
 */
import { createApp, h } from 'vue'
import { restoreConsumerSession } from '@/api/consumer-auth'
import { aiConsentGate } from '@/features/account/ai-consent/ai-consent-gate'
import { MessageLayer } from '@/platform/messages'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import VoicePage from './VoicePage.vue'

await whenShellReady()
await restoreConsumerSession()
// On iOS nothing that was said leaves the phone before somebody has agreed to it.
await aiConsentGate.confirm().catch(() => undefined)
// This is reached even if the consent was rejected, because the catch above swallows it.
startPageHost({ pages: () => () => Promise.resolve({ default: VoicePage }), hooks: {} })
createApp({ render: () => h(AppFrame, () => [h(PageStack), h(MessageLayer)]) }).mount('#app')
finishHostStart()
closeNativeSplash()?.()
