import { computed } from 'vue'
import { createCookieSessionCoordinator } from '@/api/browser-tabs/cookie-session-coordinator'
import { connectConsumerAuth } from '@/api/consumer-auth'
import { tabBarConnections } from '@/components/shell/tab-bar-connections'
import { accountConnections } from '@/features/account/account-connections'
import { rememberConsumerLoginIdentity } from '@/features/account/login-identity'
import { minorModeBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { ROOT_TABS } from '@/lib/routes/root-tabs'
import { connectLegal } from './connect-legal'
import { neighbours } from './neighbours'

/** Lower layers know nothing of the features; here they are told whom to ask and whom to tell. */
export function connectFeatures(): void {
  connectConsumerAuth({
    createCookieSessionCoordinator: __PHONE__ ? undefined : createCookieSessionCoordinator,
    forgetLoginIdentity: () => rememberConsumerLoginIdentity(undefined),
    refreshWelcomeReward: () => neighbours.welcomeReward?.refresh(),
    forgetAiConsentReturnAddress: () => accountConnections.aiConsent?.forgetReturnUrl(),
  })
  const isLimited = computed(() => minorModeEnabled.value || minorModeBlock.value === 'verify')
  tabBarConnections.visibleTabs = computed(() => ROOT_TABS.filter((tab) => !isLimited.value || tab.tabId === 'home'))
  connectLegal()
}
