import type { PageRecord } from '@/platform/page-host'

/** Features that the app's shell starts, stops and asks. Some come after the first page; until then the shell passes over them. */
export interface Neighbours {
  referrals?: ReferralServices
  welcomeReward?: WelcomeRewardPresenter
  startupFeed?: { prefetch(): void }
  nextDayRecommendation?: { onSession(): Promise<void>; rememberOwner(): Promise<void> }
  promoUploads?: PromoUploadLifecycle
  inboxBadge?: InboxBadge
  voiceOutbox?: { start(): void; stop(): void; runArchiveWorker(): void }
  checkLegalConsent?(): void
  settlePendingApplePurchases?(): void
  checkForUpdate?(): void
  setPaymentWaitForeground?(isForeground: boolean): void
}

export interface ReferralServices {
  receiptLinkPrefix: string
  parseInviteReceipt(link: string): { environment: string; receipt: object } | undefined
  /** True when the receipt now counts for the next sign-in. */
  acceptReceipt(link: string): Promise<boolean>
  /** Gives the receipt, or nothing when the click could not be counted. */
  reportClick(
    code: string,
    linkOrigin: string | undefined,
    options: { clickedAt: number; authorize?: Promise<boolean> },
  ): Promise<object | undefined>
  /** The receipt has served its sign-in. */
  finish(): Promise<void>
  /** For a link that carries an invitation: a sign-in waits until the result is called. */
  beginHandoff(link: string): (() => void) | undefined
}

export interface WelcomeRewardPresenter {
  refresh(): void
  setForeground(isForeground: boolean): void
  pageShow(page: PageRecord): void
  pageReady(page: PageRecord): void
  pageHide(page: PageRecord): void
}

export interface PromoUploadLifecycle {
  pauseActive(): Promise<void>
  restoreForCurrentOwner(): Promise<void>
}

export interface InboxBadge {
  startSync(): void
  setVisible(isVisible: boolean): void
  refresh(isForced: boolean): void
}

export const neighbours: Neighbours = {}
