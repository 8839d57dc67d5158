import type { Result } from '@/lib/result'
import type { ConsumerProfile } from './consumer-profile'

/**
 * What the account feature needs of its neighbours. `runtime/` fills it. Without a member no consent is
 * asked for, nobody is invited, no reward waits.
 */
export interface AccountConnections {
  aiConsent?: AiConsentConnection
  referrals?: ReferralConnection
  /** Prepares what is recommended on the next day. */
  nextDayRecommendation?(): Promise<void>
  /** Loads the me tab before it is opened. */
  prefetchMineResources?(): void
  welcomeReward?: { arm(reward: WelcomeRewardOffer): void }
  fetchConsumerProfile?(): Promise<Result<ConsumerProfile, 'missing_token' | 'network'>>
}

export interface AiConsentConnection {
  /** The page that asks for the consent. */
  readonly route: string
  isRequired(): boolean
  /** True while somebody is signed in for whom the consent can be asked. */
  hasScope(): boolean
  isReady(): boolean
  /**
   * Gives whether the consent is there; opens the consent page when it isn't, unless `prompt` is false. Nothing opens, and it
   * counts as missing, once `isWanted` says that its user has gone on. `isAwaited` is false where nobody has asked for anything.
   */
  ensure(options: { prompt?: boolean; returnUrl?: string; isWanted?(): boolean; isAwaited?: boolean }): Promise<boolean>
  setReturnUrl(url: string): void
  forgetReturnUrl(): void
}

export interface ReferralConnection {
  /** Fails with "referral_handoff_timeout" when a link is still being handled after 12 s. */
  waitForHandoffs(): Promise<void>
  /** Fails with "install_referrer_unavailable" when the user chose to go back. */
  acceptInstallReferrer(origin: string): Promise<void>
  /** The invitation has served its sign-in. Never fails. */
  finish(origin: string): Promise<void>
}

export interface WelcomeRewardOffer {
  userId: string
  isCurrent(): boolean
  read(): Promise<unknown>
}

export const accountConnections: AccountConnections = {}
