/*
 * Holds one candidate offer and decides when and where to show it. Changes of page, readiness and
 * foreground end in refresh, which sets a single timer when all conditions hold. The timer runs
 * attempt, which checks for legal texts, reads the offer and then either fills
 * welcomePresentation, schedules another try or drops the candidate. Whatever was awaited is
 * checked again before it counts, as the user may have moved on meanwhile. The view has to call
 * presented or close to make the showing final.
 */
import { nextTick } from 'vue'
import { isAppVisible } from '@/platform/app-visibility'
import { monotonicNowMs } from '@/platform/clock'
import type { PageRecord } from '@/platform/page-host'
import type { WelcomeRewardOffer } from '../account-connections'
import { welcomePresentation, type WelcomePresentation } from './welcome-presentation'
import { decodeWelcomeReward } from './welcome-reward-decode'

/**
 * The wait after each unsuccessful try, indexed by the number of tries before it. Past the end
 * there is no further timed try.
 */
export const WELCOME_RETRY_DELAYS_MS = [500, 1000, 3000, 7000, 15_000, 30_000, 30_000, 60_000]

const CLOSED_PAGES = new Set([
  'pages/me/legal-consent',
  'pages/me/privacy-policy',
  'pages/me/user-agreement',
  'pages/me/account-closure',
  'pages/consume/splash',
])

/** Nobody is congratulated while signing in or reading the small print. */
const isFestive = ({ route }: PageRecord): boolean =>
  /^pages\/(?!auth\/|_preview\/|debug\/|common\/)/.test(route) && !CLOSED_PAGES.has(route)

interface Candidate {
  offer: WelcomeRewardOffer
  tries: number
  /**
   * On the monotonic clock, so a changed wall clock doesn't move it. Infinity means that no timer
   * is set until the app returns to the foreground.
   */
  retryAt: number
}

/** Shows a new user the points that are being credited, once, on the first page that fits. */
export function createWelcomeRewardPresenter(options: {
  /** True when the user has legal texts to confirm first. */
  mustConfirmLegalTexts(isWanted: () => boolean): Promise<boolean>
  /** Asked anew each time: most pages were ready before anybody had earned anything. */
  isPageReady(page: PageRecord): boolean
}) {
  let candidate: Candidate | undefined
  let page: PageRecord | undefined
  // The page on which legal texts had to go first. It gets no attempt until another page shows, it
  // is hidden, the app returns or a new offer is armed.
  let suppressedPage: PageRecord | undefined
  let isForeground = isAppVisible()
  let isReading = false
  // Grows when the page or the foreground state changes. An attempt compares it to notice that the
  // user left and came back, which comparing the page alone would miss.
  let epoch = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const hide = (): void => void (welcomePresentation.value = undefined)
  const canShowOn = (one: PageRecord | undefined): one is PageRecord =>
    one !== undefined && one !== suppressedPage && options.isPageReady(one) && isFestive(one)

  // Can be called at any time and repeatedly: it drops what belongs to an outdated offer and
  // replaces the timer instead of adding one.
  function refresh(): void {
    if (welcomePresentation.value?.offer.isCurrent() === false) hide()
    if (candidate?.offer.isCurrent() === false) candidate = undefined
    clearTimeout(timer)
    const isDue = candidate && isForeground && canShowOn(page) && !welcomePresentation.value && !isReading
    // setTimeout treats Infinity as no delay, so a candidate without tries left must not get that
    // far.
    if (isDue && candidate && Number.isFinite(candidate.retryAt)) {
      timer = setTimeout(attempt, Math.max(0, candidate.retryAt - monotonicNowMs()))
    }
  }

  async function attempt(): Promise<void> {
    const [own, ownPage, ownEpoch] = [candidate, page, epoch]
    if (!own?.offer.isCurrent() || !isForeground || !canShowOn(ownPage)) return
    const isValid = (): boolean =>
      candidate === own && own.offer.isCurrent() && isForeground && page === ownPage && epoch === ownEpoch
    isReading = true
    try {
      const mustConfirm = await options.mustConfirmLegalTexts(isValid)
      if (!isValid()) return
      if (mustConfirm) suppressedPage = ownPage
      else await readAndShow(own, ownPage, isValid)
    } catch {
      // A failed check or an unreadable reply uses up a try like a pending one, unless the attempt
      // is already outdated.
      if (isValid()) tryLater(own)
    } finally {
      // Must come before refresh, which sets no timer while a read is under way.
      isReading = false
      refresh()
    }
  }

  async function readAndShow(own: Candidate, ownPage: PageRecord, isValid: () => boolean): Promise<void> {
    const { state, amount, newcomerDays } = decodeWelcomeReward(await own.offer.read())
    // Pending Vue updates run first; a page change they cause is then caught by the check below.
    await nextTick()
    if (!isValid()) return
    if (state === 'pending') tryLater(own)
    else if (state === 'credited' && amount) {
      // The candidate is kept here, so a showing that is hidden before it was presented can be
      // repeated.
      welcomePresentation.value = { page: ownPage, offer: own.offer, amount, newcomerDays }
    } else candidate = undefined
  }

  function tryLater(own: Candidate): void {
    // The first try waits 500 ms for the next; the ninth finds no entry at index 8 and gets
    // Infinity.
    own.retryAt = monotonicNowMs() + (WELCOME_RETRY_DELAYS_MS[own.tries] ?? Infinity)
    own.tries += 1
  }

  // Compares by identity, which works because a shallowRef hands back the very object it was
  // given. A late call for an earlier showing is thus ignored.
  const isShown = (presentation: WelcomePresentation): boolean =>
    presentation === welcomePresentation.value &&
    presentation.offer.isCurrent() &&
    isForeground &&
    page === presentation.page

  function forget(offer: WelcomeRewardOffer): void {
    if (candidate?.offer === offer) candidate = undefined
  }

  return {
    refresh,

    arm(offer: WelcomeRewardOffer): void {
      if (!offer.isCurrent()) return
      candidate = { offer, tries: 0, retryAt: monotonicNowMs() }
      suppressedPage = undefined
      refresh()
    },

    setForeground(value: boolean): void {
      if (value === isForeground) return
      isForeground = value
      epoch += 1
      // The next try is due at once, but the count of tries stays: after all delays are used up,
      // each return buys one more read.
      if (value && candidate) {
        suppressedPage = undefined
        candidate.retryAt = monotonicNowMs()
      }
      // A showing that was already presented has no candidate any more and stays.
      if (!value && candidate && welcomePresentation.value?.offer === candidate.offer) hide()
      refresh()
    },

    pageShow(shown: PageRecord): void {
      if (shown !== page) epoch += 1
      page = shown
      if (welcomePresentation.value && welcomePresentation.value.page !== shown) hide()
      if (suppressedPage !== shown) suppressedPage = undefined
      refresh()
    },

    pageReady: refresh,

    pageHide(hidden: PageRecord): void {
      // When the next page was shown before this one is hidden, the current page is left alone.
      if (hidden === page) {
        epoch += 1
        page = undefined
      }
      if (welcomePresentation.value?.page === hidden) hide()
      if (suppressedPage === hidden) suppressedPage = undefined
      refresh()
    },

    /** Once seen, it doesn't come back. */
    presented(presentation: WelcomePresentation): void {
      if (isShown(presentation)) forget(presentation.offer)
    },

    close(presentation: WelcomePresentation): boolean {
      if (!isShown(presentation)) return false
      forget(presentation.offer)
      hide()
      return true
    },
  }
}
