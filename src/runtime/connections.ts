/*
 * Wires the app together at the start: it fills the connection objects of lower layers and the
 * shared neighbours object with functions of the features. connectFeatures does this in one
 * synchronous pass, first for sign-in, tabs and profile, then through the connect functions of the
 * single features. Larger parts are imported only when such a function is called. __PHONE__
 * decides which hooks the phone or the browser gets.
 */
import { computed } from 'vue'
import { createCookieSessionCoordinator } from '@/api/browser-tabs/cookie-session-coordinator'
import { connectConsumerAuth } from '@/api/consumer-auth'
import { tabBarConnections } from '@/components/shell/tab-bar-connections'
import { accountConnections } from '@/features/account/account-connections'
import { forgetAiConsentReturnAddress, guardAiConsentRequest } from '@/features/account/ai-consent/ai-consent'
import { KNOWN_ACCOUNT_KEY } from '@/features/account/awaited-account'
import { rememberConsumerLoginIdentity } from '@/features/account/login-identity'
import { minorModeEnabled, minorModeViewingBlock } from '@/features/minor-mode/minor-mode-state'
import { paymentForeground } from '@/features/wallet/payments/payment-foreground'
import { ROOT_TABS } from '@/lib/routes/root-tabs'
import { steadyStorage } from '@/platform/steady-storage'
import { detectAppPlatform, readSystemInfo } from '@/platform/system-info'
import { connectAiConsent } from './connect-ai-consent'
import { connectConsume } from './connect-consume'
import { connectInbox } from './connect-inbox'
import { connectLegal } from './connect-legal'
import { connectMineTab } from './connect-mine-tab'
import { connectNextDayRecommendation } from './connect-next-day-recommendation'
import { connectPromoUploads } from './connect-promo-uploads'
import { connectReferrals } from './connect-referrals'
import { connectVoiceOutbox } from './connect-voice-outbox'
import { connectWelcomeReward } from './connect-welcome-reward'
import { neighbours } from './neighbours'

/** Lower layers know nothing of the features; here they are told whom to ask and whom to tell. */
export function connectFeatures(): void {
  // The coordinator for cookie sessions goes to the browser build alone, while the AI consent
  // hooks go to the phone alone. The other build gets undefined in their place.
  connectConsumerAuth({
    createCookieSessionCoordinator: __PHONE__ ? undefined : createCookieSessionCoordinator,
    // The identity and the known account are forgotten together, or the stored account would
    // outlast the identity it belongs to.
    forgetLoginIdentity() {
      rememberConsumerLoginIdentity(undefined)
      steadyStorage.remove(KNOWN_ACCOUNT_KEY)
    },
    guardRequest: __PHONE__ ? guardAiConsentRequest : undefined,
    // Looked up at each call, because the presenter is put there only with the first reward; until
    // then this does nothing.
    refreshWelcomeReward: () => neighbours.welcomeReward?.refresh(),
    forgetAiConsentReturnAddress: __PHONE__ ? forgetAiConsentReturnAddress : undefined,
  })
  // Limits apply when minor mode is on, and also while it is still to be verified, so an unknown
  // state counts as limited.
  const isLimited = computed(() => minorModeEnabled.value || minorModeViewingBlock.value === 'verify')
  // Follows isLimited by itself: when that turns true only the home tab is left, and when it turns
  // false all of ROOT_TABS are back.
  tabBarConnections.visibleTabs = computed(() => ROOT_TABS.filter((tab) => !isLimited.value || tab.tabId === 'home'))
  accountConnections.fetchConsumerProfile = async () => {
    const { fetchConsumerProfile } = await import('@/features/account/fetch-consumer-profile')
    return fetchConsumerProfile()
  }
  // Only an iPhone's app asks for it.
  if (__PHONE__) connectAiConsent()
  connectConsume()
  connectInbox()
  connectLegal()
  connectMineTab()
  connectNextDayRecommendation()
  connectPromoUploads()
  connectReferrals()
  connectVoiceOutbox()
  connectWelcomeReward()
  // The handler is read at each call, so a payment may set or remove it later; without one the
  // change is ignored.
  neighbours.setPaymentWaitForeground = (isForeground) => paymentForeground.changed?.(isForeground)
  if (__PHONE__) {
    neighbours.settlePendingApplePurchases = settleStorePurchases
    neighbours.checkForUpdate = () =>
      void import('@/features/app-update/update').then(
        ({ runAppUpdate }) => runAppUpdate('silent'),
        // Without a network the next start asks again.
        () => undefined,
      )
  }
}

/** Only an iPhone has a store of its own that sells points. */
async function settleStorePurchases(): Promise<void> {
  // Leaves before the import, so another platform doesn't load the purchase code. A failure
  // further down rejects the promise and is left to the caller.
  if (detectAppPlatform(readSystemInfo()) !== 'ios') return
  const { settlePendingApplePurchases } = await import('@/features/wallet/app-store/settle-at-start')
  await settlePendingApplePurchases()
}
