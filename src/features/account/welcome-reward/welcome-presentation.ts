import { shallowRef } from 'vue'
import type { PageRecord } from '@/platform/page-host'
import type { WelcomeRewardOffer } from '../account-connections'

export interface WelcomePresentation {
  /** The page that shows it. */
  page: PageRecord
  offer: WelcomeRewardOffer
  amount: number
  /** For how many days the first sign-in of a day earns points. */
  newcomerDays?: number
}

/** Apart from the presenter, so that pages can watch it before anybody has earned anything. */
export const welcomePresentation = shallowRef<WelcomePresentation>()
