/*
 * Holds the state of the premiere tab: the chosen ticket tab, its tickets, and `changeAtMs`, the
 * server moment from which they may be wrong. `show` starts `refresh`, which may first put up the
 * phone's snapshot and then passes the server's answer to `takeHub`; that sets the timer for the
 * next refresh, until `hide` stops it. Pages of other tabs wait in `remembered` and expire
 * together with the one on screen. Raising `visit` or changing the session makes pending answers
 * stale, so code that awaits takes `capture()` before and checks it after.
 */
import { computed, onScopeDispose, shallowReactive, toRefs } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { useVisitor } from '@/features/account/use-visitor'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { isManualRefreshFailure, listLoadState, REFRESH_FAILED_TOAST, withMinimumDuration } from '@/lib/list-state'
import { serverNowMs } from '@/platform/clock'
import { showToast } from '@/platform/messages'
import { createPremiereHubSnapshot } from './hub-snapshot'
import { clampDelay, expireTicketPage, HUB_REFRESH_INTERVAL_MS, hubChangeAtMs, hubRefreshDelay } from './hub-times'
import { readPremiereHub } from './premiere-hub'
import {
  emptyPremiereHubSections,
  ticketTabOf,
  type HubTabSummary,
  type HubTicketPage,
  type PremiereHub,
  type TicketTab,
} from './premiere-hub-records'

type Origin = 'auto' | 'manual'

/**
 * What `selectTicketTab` puts back without asking. An expired entry is shown too, but the server
 * is asked again at once.
 */
interface ShownTickets {
  page: HubTicketPage
  pageError: boolean
  endRevealed: boolean
  /** Only tickets of premieres that are over are left; the others may have changed. */
  expired: boolean
}

/**
 * A function, so that each reset gets new sections and no former person's tickets come along.
 */
const firstState = () => ({
  authenticated: false,
  sections: emptyPremiereHubSections(),
  ticketTab: 'pending' as TicketTab,
  isLoaded: false,
  /** Something was shown already, so that a tab which can't be read leads back to it. */
  hasTabs: false,
  loading: false,
  refreshing: false,
  loadingMore: false,
  error: null as string | null,
  pageError: false,
  endRevealed: false,
  ticketExpired: false,
  eligiblePhase: 'loading' as 'loading' | 'ready' | 'error',
})

/** Empty when nobody is signed in, or not wholly yet. */
function readSessionKey(): string {
  // While signing in, the login identity and the account can disagree for a moment; the key stays
  // empty until both name the same user. The generation is part of it, so the same user with a new
  // generation counts as a new session.
  const account = getAccountState()
  const userId = getConsumerLoginIdentity()?.userId
  const isSignedIn = getConsumerSession().getAccessToken() && userId && userId === account.getAccountId()
  return isSignedIn ? JSON.stringify([userId, account.getSessionGeneration()]) : ''
}

/**
 * False when either summary is missing: a first answer, or one from a server without tabs, is not
 * a change.
 */
function differs(a: HubTabSummary | undefined, b: HubTabSummary | undefined): boolean {
  return (
    Boolean(a && b) && JSON.stringify([a?.nextChangeAt, a?.counts]) !== JSON.stringify([b?.nextChangeAt, b?.counts])
  )
}

/** What the premiere tab shows, and when it may have changed. Tickets are never shown as valid past that moment. */
export function usePremiereHub() {
  // Only replaced fields are noticed, not changes inside them. Sections and ticket pages therefore
  // have to be swapped for new objects, never edited in place.
  const state = shallowReactive(firstState())
  const snapshot = createPremiereHubSnapshot()
  const runner = createLatestRequestRunner()
  const remembered = new Map<TicketTab, ShownTickets>()
  let session = ''
  let isSnapshotTried = false
  // In server time. Null means that no change is known, or that the last one has been applied
  // already.
  let changeAtMs: number | null = null
  /** Until somebody chooses a tab in this visit, the server picks it: they go along with a ticket whose premiere begins. */
  let hasChosenTab = false
  /** What is shown are the phone's own tickets, those of one tab. */
  let isFromPhone = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let isVisible = false
  let visit = 0

  const isBusy = () => state.loading || state.refreshing || state.loadingMore

  /** A request counts as long as the same person looks at the same tab of the same visit. */
  function capture(): () => boolean {
    const own = [visit, session]
    // Reads the session anew, so a sign-out counts even before `syncSession` has run.
    return () => own[0] === visit && own[1] === session && readSessionKey() === session
  }

  /** True when somebody else is signed in now, or nobody. */
  function syncSession(): boolean {
    const key = readSessionKey()
    if (key === session) return false
    cancel()
    clearTimeout(timer)
    remembered.clear()
    session = key
    changeAtMs = null
    isSnapshotTried = false
    hasChosenTab = false
    isFromPhone = false
    Object.assign(state, firstState(), { authenticated: session !== '' })
    return true
  }

  // Flags that are left out are reset. Showing a page without `expired` therefore lifts the expiry
  // of the one before.
  function showTickets(page: HubTicketPage, { pageError = false, endRevealed = false, expired = false } = {}): void {
    Object.assign(state, { sections: { ...state.sections, tickets: page }, pageError, endRevealed })
    state.ticketExpired = expired
  }

  function remember(): void {
    const { ticketExpired: expired, isLoaded, pageError, endRevealed, ticketTab } = state
    const page = state.sections.tickets
    // A page is kept only if it surely belongs to the shown tab: the server selected that tab, or
    // the rows are the phone's, which are those of one tab. A list for all tabs would come back
    // under the wrong one, and a page that isn't loaded would come back as an empty tab.
    if (expired || !isLoaded || !(isFromPhone || page.tabSummary?.selected === ticketTab)) return
    remembered.set(ticketTab, { page, pageError, endRevealed, expired })
  }

  // Without an entry the tab is read anew when chosen. With ended tickets left it shows those
  // meanwhile.
  function expireTab(tab: TicketTab, { page }: ShownTickets): void {
    const ended = expireTicketPage(page)
    if (ended.items.length === 0) remembered.delete(tab)
    else remembered.set(tab, { page: ended, pageError: false, endRevealed: false, expired: true })
  }

  /** Takes from the screen what can't be trusted any more. */
  function applyExpiry(): boolean {
    // True once for each change, because the moment is cleared. With a change at 90,000 the call
    // at 89,999 gives false, the one at 90,000 true, and the next one false.
    if (changeAtMs === null || serverNowMs() < changeAtMs) return false
    changeAtMs = null
    // Comes before the loop, so that the page on screen expires along with the others.
    remember()
    for (const [tab, entry] of remembered) expireTab(tab, entry)
    const page = expireTicketPage(state.sections.tickets)
    if (page.items.length > 0) {
      // The rows that are left belong under 'ended', whichever tab was on screen.
      remembered.set('ended', { page, pageError: false, endRevealed: false, expired: true })
    }
    showTickets(page, { expired: true })
    return true
  }

  // There is one timer, and the earlier moment wins: a delay of 15,000 with 4,000 left until the
  // change fires after 4,000. A null delay only clears the timer.
  function schedule(delayMs: number | null): void {
    clearTimeout(timer)
    if (!isVisible || !session || delayMs === null) return
    const leftMs = changeAtMs === null ? Infinity : Math.max(0, changeAtMs - serverNowMs())
    timer = setTimeout(
      () => {
        applyExpiry()
        // `refresh` returns early while a request runs and sets no timer then, so the chain would
        // end here without a new one.
        if (isBusy()) schedule(HUB_REFRESH_INTERVAL_MS)
        else void refresh()
      },
      Math.min(delayMs, leftMs),
    )
  }

  function cancel(): void {
    // Answers under way fail their `capture` check from now on and return before they clear their
    // flags, so the flags are cleared here. The timer keeps running, which `selectTicketTab` needs
    // when it shows a remembered page without asking.
    visit += 1
    runner.abort()
    Object.assign(state, { loading: false, refreshing: false, loadingMore: false })
  }

  async function showSnapshot(isCurrent: () => boolean): Promise<void> {
    if (isSnapshotTried || state.sections.tickets.items.length > 0) return
    // Set before the await, so the phone is read at most once for each session, even if the answer
    // is then dropped.
    isSnapshotTried = true
    const kept = await snapshot.read()
    const [first] = kept?.sections.tickets.items ?? []
    // Checked again after the await: the person, the visit or the tickets may have changed while
    // the phone was read.
    if (!kept || !first || !isCurrent() || state.sections.tickets.items.length > 0) return
    changeAtMs = kept.validUntil
    isFromPhone = true
    Object.assign(state, {
      isLoaded: true,
      hasTabs: true,
      sections: kept.sections,
      ticketTab: ticketTabOf(first.premiereState),
    })
    // The timer set at the start of `refresh` didn't know this moment yet, so it is set again, now
    // bounded by it.
    if (!applyExpiry() && changeAtMs !== null) schedule(clampDelay(changeAtMs - serverNowMs()))
  }

  async function refresh(origin: Origin = 'auto'): Promise<void> {
    syncSession()
    if (!session) return
    // Comes before the busy check, so that old tickets leave the screen even while a request
    // hangs.
    applyExpiry()
    if (isBusy()) return
    // The tickets may change before the answer comes, or it is dropped for another tab.
    schedule(HUB_REFRESH_INTERVAL_MS)
    const wantedTab = hasChosenTab ? state.ticketTab : 'auto'
    const isCurrent = capture()
    // Set before the snapshot is awaited, so that a second call finds the model busy.
    state.refreshing = true
    if (state.eligiblePhase !== 'ready') state.eligiblePhase = 'loading'
    await showSnapshot(isCurrent)
    if (!isCurrent()) return
    // Read after the snapshot: if the phone had tickets, this is a quiet refresh and not a first
    // load.
    state.loading = !state.isLoaded
    state.error = null
    const rowCount = state.sections.tickets.items.length
    const ask = (signal: AbortSignal) => readPremiereHub({ ticketTab: wantedTab, rowCount, signal })
    const { current, value: result } = await runner.run((signal) =>
      withMinimumDuration(() => ask(signal), { minMs: origin === 'manual' ? 400 : 0 }),
    )
    // The flags stay untouched, as `cancel` has cleared them and a newer request may have set them
    // again.
    if (!current || !isCurrent()) return
    Object.assign(state, { loading: false, refreshing: false })
    if (result.ok) takeHub(result.data, wantedTab)
    else if (result.kind !== 'aborted') fail(origin)
  }

  function takeHub(hub: PremiereHub, wantedTab: TicketTab | 'auto', isMore = false): void {
    const { tickets } = hub.sections
    // Needs the old summary, so it has to be read before the state is overwritten below.
    const isChanged = differs(state.sections.tickets.tabSummary, tickets.tabSummary)
    changeAtMs = hubChangeAtMs(hub)
    // Kept before `applyExpiry` clears the moment. It tells an answer given too early from one
    // that simply arrived late.
    const isFromBefore = changeAtMs !== null && Date.parse(hub.serverNow) < changeAtMs
    for (const [tab, entry] of remembered) {
      const [before, now] = [entry.page.tabSummary, tickets.tabSummary]
      // A remembered tab stays only if its count and the next change are as before. A pending tab
      // that had 2 tickets and now has 1 expires, and is asked for again when chosen.
      const isSame = before?.nextChangeAt === now?.nextChangeAt && before?.counts[tab] === now?.counts[tab]
      if (now && !isSame) expireTab(tab, entry)
    }
    const isScreening = tickets.items.some(({ premiereState }) => premiereState === 'live')
    const firstTab = isScreening ? 'screening' : 'pending'
    // One that was chosen while the server was asked stays chosen.
    const ticketTab = tickets.tabSummary?.selected ?? (hasChosenTab || isMore ? state.ticketTab : firstTab)
    isFromPhone = false
    Object.assign(state, { isLoaded: true, hasTabs: true, eligiblePhase: 'ready', ticketTab, sections: hub.sections })
    showTickets(tickets, { endRevealed: isMore && !tickets.hasMore })
    // Asked for its sake, the server may still have been a moment before the change.
    if (applyExpiry()) return schedule(isFromBefore ? clampDelay(0) : HUB_REFRESH_INTERVAL_MS)
    remember()
    // A tab that somebody chose isn't what the next start begins with.
    if (!tickets.tabSummary || wantedTab === 'auto') {
      void snapshot.writeFirstPage(hub.sections, changeAtMs)
    } else if (isChanged) void snapshot.drop()
    schedule(hubRefreshDelay(hub))
  }

  function fail(origin: Origin): void {
    if (state.eligiblePhase !== 'ready') state.eligiblePhase = 'error'
    // Has to run before the toast is decided on: when the tickets have just expired, no toast is
    // shown.
    applyExpiry()
    schedule(HUB_REFRESH_INTERVAL_MS)
    if (!state.isLoaded) state.error = '首映礼暂时无法读取，请重试'
    else if (!state.ticketExpired && isManualRefreshFailure({ origin, ok: false })) {
      showToast({ text: REFRESH_FAILED_TOAST })
    }
  }

  async function loadMore(): Promise<void> {
    syncSession()
    if (!session) return
    // The cursor belongs to a list that has changed, so the tab is read anew instead of being
    // continued.
    if (applyExpiry() || state.ticketExpired) return refresh()
    const { hasMore, nextCursor, items } = state.sections.tickets
    if (isBusy() || !hasMore || !nextCursor) return
    const isCurrent = capture()
    const { ticketTab } = state
    Object.assign(state, { loadingMore: true, pageError: false })
    // `takeHub` replaces the sections instead of adding to them, so the answer has to hold the
    // rows above as well as the new ones.
    const { current, value: result } = await runner.run((signal) =>
      readPremiereHub({ ticketTab, rowCount: items.length + 1, above: state.sections, signal }),
    )
    if (!current || !isCurrent()) return
    state.loadingMore = false
    if (applyExpiry() || state.ticketExpired) return refresh()
    if (result.ok) return takeHub(result.data, ticketTab, true)
    // The rows stay, and only the page is marked as failed. `remember` keeps that mark for when
    // somebody comes back to the tab.
    if (result.kind !== 'aborted') state.pageError = true
    remember()
  }

  function selectTicketTab(tab: TicketTab): void {
    // Read before the choice is noted: a request that is running may have been sent as 'auto'.
    const isPickedNow = !hasChosenTab && isBusy()
    hasChosenTab = true
    if (tab === state.ticketTab) {
      // The answer that is under way may be for another tab.
      if (!isPickedNow) return
      cancel()
      return void refresh('manual')
    }
    applyExpiry()
    const { tickets } = state.sections
    const { tabSummary } = tickets
    if (state.isLoaded && !tabSummary && !state.ticketExpired && !isFromPhone) {
      // One list holds the tickets of all tabs.
      state.ticketTab = tab
      return
    }
    remember()
    cancel()
    const entry = remembered.get(tab)
    const page = entry?.page ?? { ...tickets, items: [], hasMore: false, nextCursor: null }
    // Without an entry the tab counts as not loaded, so the phase is 'loading' until the answer
    // comes.
    Object.assign(state, { ticketTab: tab, error: null, isLoaded: Boolean(entry) })
    // The total and the counts of all tabs are carried over, so they don't drop to nothing while
    // the new tab is read.
    showTickets(
      { ...page, total: tickets.total, ...(tabSummary && { tabSummary: { ...tabSummary, selected: tab } }) },
      entry ?? { expired: state.ticketExpired },
    )
    // A page with a summary that has not expired needs no request; the timer still watches over
    // its change.
    if (!entry?.page.tabSummary || entry.expired) void refresh('manual')
  }

  const phase = computed(() => {
    // Expired tickets have left the screen on purpose, so neither loading nor an error covers what
    // remains.
    if (state.ticketExpired) return 'ready'
    const { today, upcoming, tickets } = state.sections
    const count = today.items.length + upcoming.items.length + Math.max(tickets.total, tickets.items.length)
    // Also true before the first request has begun, when nothing is loaded and nothing has failed.
    const loading = !state.isLoaded && (state.loading || !state.error)
    return listLoadState({ itemCount: state.isLoaded ? count : 0, loading, error: state.error })
  })

  useVisitor({
    read: () => void refresh(),
    forget: syncSession,
  })
  // The tickets, the remembered pages and their moment stay, so the next `show` can begin with
  // them once they have passed `applyExpiry`.
  function hide(): void {
    isVisible = false
    clearTimeout(timer)
    cancel()
  }
  onScopeDispose(hide)

  return {
    ...toRefs(state),
    phase,
    snapshot,
    hasMore: computed(() => state.sections.tickets.hasMore),
    total: computed(() => state.sections.tickets.total),
    refresh,
    loadMore,
    selectTicketTab,
    /** The server picks the tab anew. */
    show(): void {
      // Has to be set before `refresh`, because `schedule` sets no timer while the tab is hidden.
      isVisible = true
      hasChosenTab = false
      void refresh()
    },
    hide,
  }
}
export type PremiereHubModel = ReturnType<typeof usePremiereHub>
