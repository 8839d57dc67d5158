import { accountConnections, type WelcomeRewardOffer } from '@/features/account/account-connections'
import { isRouteAllowedInMinorMode } from '@/features/minor-mode/minor-mode-gate'
import { topPage } from '@/platform/page-host'
import { neighbours } from './neighbours'

/** Only a new user has a reward coming, so the rest is loaded with the first one. */
export function connectWelcomeReward(): void {
  accountConnections.welcomeReward = { arm: (offer) => void arm(offer) }
}

async function arm(offer: WelcomeRewardOffer): Promise<void> {
  try {
    const { welcomeRewardPresenter } = await import('@/features/account/welcome-reward/welcome-reward')
    if (!neighbours.welcomeReward) follow(welcomeRewardPresenter)
    welcomeRewardPresenter.arm(offer)
  } catch {
    // Offline. The points are credited all the same.
  }
}

/** Tells it of the page that is shown already; of all later ones it hears by itself. */
function follow(presenter: NonNullable<typeof neighbours.welcomeReward>): void {
  neighbours.welcomeReward = presenter
  const page = topPage()
  if (page && isRouteAllowedInMinorMode(`/${page.route}`)) presenter.pageShow(page)
}
