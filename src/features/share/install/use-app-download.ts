/*
 * Leads a visitor from an invitation into the app or to its download. The page calls show and
 * hide; show reads the invitation, and both actions read it again before they do anything, because
 * it may have changed in between. Two counters decide whether late work may still write to the
 * shared state: one for the visit of the page, one for the latest reading.
 */
import { computed, reactive } from 'vue'
import { captureConsumerScope } from '@/api/service-runtime'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { waitReferralHandoffs } from '@/features/referral/referral-handoffs'
import { referralReceipts } from '@/features/referral/referral-receipts'
import { captureReferralScope, referralScopeOf } from '@/features/referral/referral-scope'
import { reportReferralClick } from '@/features/referral/report-referral-click'
import { openExternalUrl } from '@/platform/external-url'
import { openPage, switchTab } from '@/platform/page-host'
import { readSystemInfo, readUserAgent } from '@/platform/system-info'
import { readInstallOs, resolveInstallTarget } from './install-target'

export type ReferralStatus = 'pending' | 'ready' | 'none' | 'unavailable'

interface ReferralInviteState {
  status: ReferralStatus
  inviter?: string
  /** The tap that failed and may be tried again. */
  clickId?: number
}

/** The way from an invitation to the installed app. */
export function useAppDownload() {
  const state = reactive({ invite: { status: 'pending' } as ReferralInviteState, isBusy: false, feedback: '' })
  /** Moves when the page is hidden: what finishes later changes nothing any more. */
  let visit = 0
  // Counts readings, so that only the one started last may set the invitation.
  let reading = 0

  async function findInvite(): Promise<ReferralInviteState> {
    // Startup and open handoffs may still bring a click. Reading earlier could report none for an
    // invitation that is on its way.
    await getStartupGate().whenFinished()
    await waitReferralHandoffs()
    const { environment, active } = captureReferralScope()
    if (!environment || !active()) return { status: 'none' }
    const latest = await referralReceipts.waitLatest(environment)
    // The scope can end during the wait, and its receipt then no longer counts.
    return active() ? latest : { status: 'none' }
  }

  /** False when another reading, or the page's end, came first. */
  async function readInvite(): Promise<boolean> {
    // Both numbers are taken before the first wait. If show starts reading 1 and a tap starts
    // reading 2, reading 1 finds 2 and drops its result.
    const [currentVisit, current] = [visit, ++reading]
    const invite = await findInvite().catch((): ReferralInviteState => ({ status: 'unavailable' }))
    if (currentVisit !== visit || current !== reading) return false
    state.invite = invite
    return true
  }

  async function retryInvite(): Promise<void> {
    const { clickId } = state.invite
    // Without a clickId there is no failed tap to repeat.
    if (state.isBusy || clickId === undefined) return
    const current = visit
    state.invite = { status: 'pending' }
    // The inviter stays empty because the id names the tap. A failure is swallowed here, as the
    // reading that follows shows how things stand.
    await reportReferralClick('', undefined, { retryId: clickId }).catch(() => undefined)
    if (current === visit) await readInvite()
  }

  /** The invitation may have come or gone since it was shown; then the user decides anew. */
  async function act(action: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    if (state.isBusy) return
    const current = visit
    const isCurrent = (): boolean => current === visit
    // Kept before the new reading overwrites it; the two are compared below.
    const before = state.invite.status
    Object.assign(state, { isBusy: true, feedback: '' })
    try {
      if (!(await readInvite())) return
      const { status } = state.invite
      // From ready to none the action is dropped with a message. From pending or ready to
      // unavailable it is dropped silently, and the page can offer a retry. From unavailable to
      // unavailable it runs, so a second tap gets through.
      if (before === 'ready' && status === 'none') state.feedback = '邀请状态已变化，请重新打开好友的链接'
      else if (status !== 'unavailable' || before === 'unavailable') await action(isCurrent)
    } catch {
      if (isCurrent()) state.feedback = '暂时无法打开，请重试'
    } finally {
      // After hide the flag may belong to an action of the next visit, which this one must not
      // free.
      if (isCurrent()) state.isBusy = false
    }
  }

  const openApp = (): Promise<void> =>
    act(async () => {
      // Read after the fresh reading, so it is the present status that picks the login page or the
      // home tab.
      const isInvited = state.invite.status === 'ready'
      const opened = await (isInvited ? openPage('/pages/auth/login') : switchTab('/pages/consume/home'))
      // Thrown so that act shows its general message; other reasons for not opening stay silent.
      if (!opened.ok && opened.reason === 'failed') throw new Error('The page did not open')
    })

  const download = (): Promise<void> =>
    act(async (isCurrent) => {
      const { origin } = captureConsumerScope()
      const target = await resolveInstallTarget(
        referralScopeOf(origin),
        readInstallOs(readSystemInfo(), readUserAgent()),
      )
      if (!isCurrent()) return
      if ('message' in target) return void (state.feedback = target.message)
      // A link that starts with a slash comes from the service and needs its origin; the download
      // page is a full address already.
      const outcome = await openExternalUrl(target.link.startsWith('/') ? origin + target.link : target.link)
      if (!isCurrent()) return
      if (outcome === 'failed') state.feedback = '请在浏览器中打开下载页面'
      if (outcome === 'absent') state.feedback = '请从手机浏览器打开下载页面'
    })

  return {
    state,
    canRetry: computed(() => state.invite.status === 'unavailable' && state.invite.clickId !== undefined),
    show(): void {
      state.feedback = ''
      void readInvite()
    },
    // Raising the number cuts off what still runs, so the flag must be cleared here: the running
    // action won't do it any more.
    hide(): void {
      visit += 1
      state.isBusy = false
    },
    retryInvite,
    openApp,
    download,
  }
}
