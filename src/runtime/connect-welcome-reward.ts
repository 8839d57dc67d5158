import { accountConnections } from '@/features/account/account-connections'
import { topPage } from '@/platform/page-host'
import { neighbours } from './neighbours'

/** Only a new user has a reward coming, so the rest is loaded with the first one. */
export function connectWelcomeReward(): void {
  accountConnections.welcomeReward = {
    async arm(offer) {
      const { welcomeRewardPresenter } = await import('@/features/account/welcome-reward/welcome-reward')
      if (!neighbours.welcomeReward) {
        neighbours.welcomeReward = welcomeRewardPresenter
        const page = topPage()
        if (page) {
          welcomeRewardPresenter.pageReady(page)
          welcomeRewardPresenter.pageShow(page)
        }
      }
      welcomeRewardPresenter.arm(offer)
    },
  }
}
