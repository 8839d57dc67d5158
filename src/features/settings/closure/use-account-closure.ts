/*
 * Reads how an account's closure stands, turns its state into one of six views and offers the step
 * that fits. Each showing of the page calls load, which stores the closure and then has the
 * recordings deleted. A cancellation made here sets isCanceledHere, which from then on outranks
 * whatever is read. cancel and done share one busy flag, so they never overlap.
 */
import { computed, reactive } from 'vue'
import { hasPendingAccountClosure } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession, requireConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { chineseTextOr } from '@/lib/chinese-text'
import { showToast } from '@/platform/messages'
import { goUp, type NavigationOutcome, onShow, openPage, relaunchPage } from '@/platform/page-host'
import { clearLocalAccountData } from '../clear-local-account-data'
import type { AccountClosure, AccountClosureState } from './account-closure'
import { cleanupClosureRecordings } from './closure-recordings'
import { cancelAccountClosure, CLOSURE_FALLBACKS, fetchAccountClosure } from './closure-service'

/**
 * 'confirm' is the one view without a closure state behind it: it stands while no closure is held.
 */
export type AccountClosureView = 'confirm' | 'cooling' | 'processing' | 'blocked' | 'closed' | 'canceled'

/**
 * Typed as a full Record, so a new closure state doesn't compile until it has a view. 'requested'
 * and 'executing' look the same to the reader.
 */
const VIEWS: Record<AccountClosureState, AccountClosureView> = {
  requested: 'processing',
  cooling_off: 'cooling',
  executing: 'processing',
  blocked: 'blocked',
  completed: 'closed',
  cancelled: 'canceled',
}
const ME_TAB = '/pages/me/mine-home'

/** How far somebody's leaving has come, and the one thing to do about it. */
export function useAccountClosure() {
  const state = reactive({
    isAllowed: false,
    closure: null as AccountClosure | null,
    /** Nothing is known yet. */
    isLoading: true,
    isCanceledHere: false,
    error: '',
    /** How the closure stands couldn't be asked. */
    isUnread: false,
    isBusy: false,
    isCleanupPending: false,
  })
  // While state.closure is null this gives 'confirm', also before the first answer; isLoading and
  // isUnread tell those cases apart.
  const view = computed<AccountClosureView>(() => {
    if (state.isCanceledHere) return 'canceled'
    return state.closure ? VIEWS[state.closure.state] : 'confirm'
  })
  onShow(() => {
    // After a cancelled closure its owner is signed out, and reads here what to do next.
    if (view.value === 'canceled') return
    state.isAllowed = requireConsumerSession('/pages/me/account-closure')
    if (state.isAllowed) void load()
  })

  async function load(): Promise<void> {
    state.error = ''
    const result = await fetchAccountClosure()
    // A cancellation can finish while this read is under way, and the older answer must not bring
    // the closure back.
    if (state.isCanceledHere) return
    state.isUnread = !result.ok
    if (!result.ok) {
      state.error = chineseTextOr(result.message, CLOSURE_FALLBACKS.read)
    } else if (!result.data && !hasConsumerSession()) {
      // There is nothing to look after any more, and nobody is signed in.
      return void (await openSignIn())
    } else {
      // Has to be set before cleanUp, which works on state.closure. For a signed-in person without
      // a closure it is null, and cleanUp then ends at once.
      state.closure = result.data
      await cleanUp()
    }
    state.isLoading = false
  }

  /** Deletes the recordings, unless the closure was cancelled. */
  async function cleanUp(): Promise<void> {
    if (!state.closure || state.closure.state === 'cancelled') return
    const result = await cleanupClosureRecordings(state.closure)
    // A failed cleanup keeps the closure on view and leaves isUnread alone; retryCleanup repeats
    // only this step, without another read.
    state.isCleanupPending = !result.ok
    state.error = result.ok ? '' : result.message
  }

  function openSignIn(): Promise<NavigationOutcome> {
    // The way back is given twice, stashed in the account state and in the query of the route.
    getAccountState().stashRedirect(ME_TAB)
    return relaunchPage('/pages/auth/login', { redirect: ME_TAB })
  }

  async function whileBusy(work: () => Promise<void>): Promise<void> {
    // A call made while another is at work resolves without doing anything. The flag is released
    // in `finally`, so a throwing step can't lock the page.
    if (state.isBusy) return
    state.isBusy = true
    try {
      await work()
    } finally {
      state.isBusy = false
    }
  }

  return {
    state,
    view,
    retry: load,
    retryCleanup: cleanUp,

    async submit(): Promise<void> {
      if (view.value === 'confirm' && !state.isBusy) await openPage('/pages/me/settings-account-delete-confirm')
    },

    cancel: () =>
      whileBusy(async () => {
        state.error = ''
        if (!state.closure) return
        // The fallback text is put in before tellFailure receives the answer, so it works with the
        // same wording that a failure leaves in state.error.
        const cancelling = cancelAccountClosure(state.closure.closureId).then((answer) =>
          answer.ok ? answer : { ...answer, message: chineseTextOr(answer.message, CLOSURE_FALLBACKS.cancel) },
        )
        const result = await tellFailure('取消注销', cancelling, () => true)
        if (!result.ok) return void (state.error = result.message)
        state.closure = result.data
        // Pins the canceled view, keeps load and onShow from going on, and makes back() lead to
        // the sign-in.
        state.isCanceledHere = true
        state.isCleanupPending = false
      }),

    back(): Promise<NavigationOutcome> {
      if (state.isCanceledHere) return openSignIn()
      // Its other pages lead here again.
      if (state.closure || hasPendingAccountClosure()) return relaunchPage('/pages/consume/home')
      return goUp('/pages/me/account-security')
    },

    done: () =>
      whileBusy(async () => {
        // The account's local data stays until the recordings are deleted; retryCleanup has to
        // succeed first.
        if (state.isCleanupPending) return
        try {
          await clearLocalAccountData()
          // Opened only once the data is cleared. If either step throws, the toast asks for
          // another try and the busy flag is free again.
          await relaunchPage('/pages/me/mine-guest')
        } catch {
          showToast({ text: '退出未完成，请重试' })
        }
      }),
  }
}
