/*
 * Drives the premiere tab's model against a fake server under fake timers: a test moves time by
 * hand, then compares the ids on screen, the tabs asked for and the phase. The setup signs one
 * account in and replaces the API client's request with a mock that answers from the `server`
 * object, which tests change between steps. Calling `open` a second time plays a restart, because
 * the old scope is stopped while what the phone has kept stays. The expected moments count from
 * the setup, so the 500 ms that `open` itself takes must be added to each wait.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { emptyPremiereHubSections, TICKET_TABS, type HubTicket, type TicketTab } from './premiere-hub-records'
import { usePremiereHub, type PremiereHubModel } from './use-premiere-hub'

/**
 * Reads the faked clock at the moment of the call, so `at(90)` in the setup is a fixed moment that
 * later waits come closer to.
 */
const at = (seconds: number): string => new Date(Date.now() + seconds * 1000).toISOString()

function ticket(premiereId: string, premiereState: HubTicket['premiereState']): HubTicket {
  return {
    premiereId,
    ticketId: `ticket-${premiereId}`,
    displayTicketNo: 'A-1',
    title: premiereId,
    premiereState,
    startsAt: at(3600),
    ticketState: 'issued',
    entryAction: 'detail',
    entryLabel: '详情',
    checkInOpensAt: at(1800),
    checkInClosesAt: at(7200),
  }
}

let server: {
  tickets: Record<TicketTab, HubTicket[]>
  nextChangeAt: string
  isDown: boolean
  isHanging: boolean
  /** How long a request is on its way. */
  wayMs: number
  /** An older server has one list for all tabs. */
  hasTabs: boolean
}
/**
 * The tab of each request in order, with 'auto' where the path names none. Tests read from it both
 * how often and what the model has asked.
 */
let asked: string[]
let scope: ReturnType<typeof effectScope>
let app: AccountApp

/**
 * Stopping the earlier scope runs the model's `hide`, so its timer can't add requests to those of
 * the new one. The 500 ms let the snapshot and the first answer arrive, unless the server hangs or
 * is slower.
 */
async function open(): Promise<PremiereHubModel> {
  scope?.stop()
  scope = effectScope()
  const hub = scope.run(usePremiereHub)
  if (!hub) throw new Error('no hub')
  hub.show()
  await vi.advanceTimersByTimeAsync(500)
  return hub
}
const shown = ({ sections }: PremiereHubModel): string[] =>
  sections.value.tickets.items.map(({ premiereId }) => premiereId)

beforeEach(() => {
  vi.useFakeTimers()
  app = openAccountApp()
  signInAs('chenmo')
  getAccountState().login('chenmo')
  asked = []
  server = {
    tickets: { screening: [], pending: [ticket('soon', 'scheduled')], ended: [ticket('old', 'ended')] },
    nextChangeAt: at(90),
    isDown: false,
    isHanging: false,
    wayMs: 0,
    hasTabs: true,
  }
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (path) => {
    const wanted = /ticketTab=(\w+)/.exec(path)?.[1] ?? 'auto'
    asked.push(wanted)
    // Never settles, so the model stays busy until it cancels the request itself.
    if (server.isHanging) return new Promise(() => undefined)
    if (server.isDown) throw new Error('down')
    if (server.wayMs) await new Promise((resolve) => setTimeout(resolve, server.wayMs))
    const { tickets, nextChangeAt } = server
    // 'auto' matches no tab, so the server picks: screening as soon as it has a ticket, otherwise
    // pending.
    const selected =
      TICKET_TABS.find((tab) => tab === wanted) ?? (tickets.screening.length > 0 ? 'screening' : 'pending')
    const { screening, pending, ended } = tickets
    const counts = { screening: screening.length, pending: pending.length, ended: ended.length }
    const after = /afterPremiereId=([^&]+)/.exec(path)?.[1]
    // Without a cursor, or with an id that is gone, findIndex gives -1 and the page starts at 0.
    // With the cursor on index 4 it starts at 5.
    const start = tickets[selected].findIndex(({ premiereId }) => premiereId === after) + 1
    const items = tickets[selected].slice(start, start + Number(/limit=(\d+)/.exec(path)?.[1]))
    const last = items.at(-1)
    // Compares the objects themselves: there is more unless the page ends with the very last
    // ticket of the tab. An empty page has no more.
    const hasMore = last !== undefined && last !== tickets[selected].at(-1)
    const nextCursor = hasMore ? { afterStartsAt: last.startsAt, afterPremiereId: last.premiereId } : null
    const page = { items, hasMore, nextCursor, total: screening.length + pending.length + ended.length }
    const sections = {
      ...emptyPremiereHubSections(),
      tickets: { ...page, ...(server.hasTabs && { tabSummary: { selected, counts, nextChangeAt } }) },
    }
    // `serverNow` is read after the wait of `wayMs`, so it is the moment at which the answer is
    // given, not the one at which it was asked for.
    return { data: { serverNow: at(0), sections }, status: 200, requestId: '1', headers: new Headers() }
  })
})
afterEach(() => {
  // Has to come before the real timers return, since stopping the scope clears a timer that was
  // set with the faked ones.
  scope.stop()
  app.close()
  messages.hideToast()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// The tickets change at 90 s. After `open` and 89 s the clock stands at 89.5 s with one request,
// and the next second crosses the mark. Hiding clears the timer, so ten more minutes bring
// nothing.
it('asks again exactly when a ticket changes, and only while the tab is shown', async () => {
  const hub = await open()
  await vi.advanceTimersByTimeAsync(89_000)
  expect(asked).toEqual(['auto'])
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toEqual(['auto', 'auto'])
  hub.hide()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(asked).toHaveLength(2)
})

// Both runs expect the same, whether the first list came in an answer or out of the snapshot that
// the first `open` left behind.
it.each(['from the server', 'from the phone'])(
  'goes along with a ticket %s when its premiere begins, and stays on a tab that somebody has chosen',
  async (origin) => {
    const later = ticket('later', 'scheduled')
    server.tickets.pending.push(later)
    let hub = await open()
    if (origin === 'from the phone') {
      // With the server down, the second model can only show what the phone kept.
      server.isDown = true
      hub = await open()
      server.isDown = false
    }
    expect(shown(hub)).toEqual(['soon', 'later'])
    Object.assign(server, { nextChangeAt: at(9000), tickets: { ...server.tickets, pending: [later] } })
    server.tickets.screening = [ticket('soon', 'live')]
    await vi.advanceTimersByTimeAsync(90_500)
    expect([hub.ticketTab.value, shown(hub)]).toEqual(['screening', ['soon']])
    // From here on a refresh must ask for 'pending' by name. Asking 'auto' would lead back to
    // screening, which still has a ticket.
    hub.selectTicketTab('pending')
    await vi.advanceTimersByTimeAsync(500)
    void hub.refresh('manual')
    await vi.advanceTimersByTimeAsync(500)
    expect([hub.ticketTab.value, shown(hub)]).toEqual(['pending', ['later']])
  },
)

// The snapshot holds the tickets of one tab, here pending. A failed read of 'ended' leaves the
// phase at 'error', but the pending page was remembered when it was left and comes back without a
// request.
it('asks the server for a tab that the phone has no tickets of, and leads back without a network', async () => {
  await open()
  server.isDown = true
  const hub = await open()
  hub.selectTicketTab('ended')
  await vi.advanceTimersByTimeAsync(500)
  expect([asked.at(-1), hub.phase.value, hub.hasTabs.value]).toEqual(['ended', 'error', true])
  hub.selectTicketTab('pending')
  expect(shown(hub)).toEqual(['soon'])
})

// Covers paging and the refresh at the change together: the rows read page by page must neither
// double nor shrink to a first page.
it('keeps all tickets of premieres that are over, each once, when another premiere begins', async () => {
  server.tickets.ended = Array.from({ length: 70 }, (_, index) => ticket(`old-${index}`, 'ended'))
  const hub = await open()
  hub.selectTicketTab('ended')
  await vi.advanceTimersByTimeAsync(500)
  await hub.loadMore()
  // One more has ended, so that the last page begins with a ticket that is there already.
  server.tickets.ended.unshift(ticket('just-over', 'ended'))
  for (const _page of [1, 2, 3]) await hub.loadMore()
  const all = server.tickets.ended.map(({ premiereId }) => premiereId)
  expect([shown(hub), hub.endRevealed.value]).toEqual([all, true])
  // The next change moves far off, so that the read at 90 s is an ordinary one. It has to bring
  // back all 71 rows, not only the first of them.
  server.nextChangeAt = at(9000)
  await vi.advanceTimersByTimeAsync(90_000)
  expect([hub.ticketTab.value, shown(hub)]).toEqual(['ended', all])
})

// An answer given before the change still lists the old state. The model has to drop the ticket,
// as its own clock is past the change, and ask again soon instead of waiting for the usual
// interval.
it('asks once more when the answer comes from a moment before the change', async () => {
  // No phone knows the server's time to the millisecond.
  noteServerTime(Date.now() + 300, monotonicNowMs())
  server.wayMs = 100
  const hub = await open()
  await vi.advanceTimersByTimeAsync(89_500)
  expect([asked.length, shown(hub)]).toEqual([2, []])
  server.nextChangeAt = at(9000)
  await vi.advanceTimersByTimeAsync(1000)
  expect([asked.length, shown(hub)]).toEqual([3, ['soon']])
})

// The request at the change never returns, so what disappears does so by the clock alone. The
// ended ticket stays, while the pending page remembered in the background must have expired as
// well.
it('shows no ticket as valid past its change, however late the answer is', async () => {
  const hub = await open()
  hub.selectTicketTab('ended')
  await vi.advanceTimersByTimeAsync(500)
  server.isHanging = true
  await vi.advanceTimersByTimeAsync(90_000)
  expect([shown(hub), hub.ticketExpired.value]).toEqual([['old'], true])
  hub.selectTicketTab('pending')
  expect(shown(hub)).toEqual([])
})

// The server hangs from the second start on, so the ticket can only come from the phone. After a
// jump of 91 s the kept ticket is past its change at 90 s, and the tab is loading instead of
// showing it.
it('shows the tickets of the phone at once after a restart', async () => {
  await open()
  server.isHanging = true
  expect(shown(await open())).toEqual(['soon'])
  scope.stop()
  vi.setSystemTime(Date.now() + 91_000)
  const later = await open()
  expect([shown(later), later.phase.value]).toEqual([[], 'loading'])
})

// Going back to pending adds no request: the list of tabs asked for stays at 'auto' and 'ended'.
it('shows a tab that was seen before without asking, and another one empty at first', async () => {
  const hub = await open()
  hub.selectTicketTab('ended')
  expect(shown(hub)).toEqual([])
  await vi.advanceTimersByTimeAsync(500)
  expect(shown(hub)).toEqual(['old'])
  hub.selectTicketTab('pending')
  expect([shown(hub), asked]).toEqual([['soon'], ['auto', 'ended']])
})

// Choosing the remembered pending tab cancels the hanging request and starts no new one. Only the
// timer that was set when that request began is left to notice the change at 90 s.
it('still asks at the next change after another tab was chosen while it was asking', async () => {
  const hub = await open()
  hub.selectTicketTab('ended')
  await vi.advanceTimersByTimeAsync(500)
  hub.hide()
  server.isHanging = true
  hub.show()
  await vi.advanceTimersByTimeAsync(100)
  hub.selectTicketTab('pending')
  expect(shown(hub)).toEqual(['soon'])
  await vi.advanceTimersByTimeAsync(90_000)
  expect([shown(hub), asked.at(-1)]).toEqual([[], 'pending'])
})

// The tab is chosen 100 ms into a read of 200 ms. Without a tab summary in the answer the model
// would otherwise fall back to pending, its first tab.
it('stays on a tab that was chosen during a read, also where one list holds all tickets', async () => {
  server.hasTabs = false
  const hub = await open()
  server.wayMs = 200
  void hub.refresh()
  await vi.advanceTimersByTimeAsync(100)
  hub.selectTicketTab('ended')
  await vi.advanceTimersByTimeAsync(200)
  expect(hub.ticketTab.value).toBe('ended')
})

// With nothing loaded the failure fills the tab as an error, and the timer tries again within 15
// s. Once a ticket stands, a failed manual refresh leaves it there and only shows a toast.
it('says that it could not read, with a toast where something stands', async () => {
  server.isDown = true
  const hub = await open()
  expect([hub.phase.value, hub.error.value]).toEqual(['error', '首映礼暂时无法读取，请重试'])
  server.isDown = false
  await vi.advanceTimersByTimeAsync(15_000)
  expect([shown(hub), asked.at(-1)]).toEqual([['soon'], 'auto'])
  server.isDown = true
  void hub.refresh('manual')
  await vi.advanceTimersByTimeAsync(500)
  expect([shown(hub), messages.state.toast?.text]).toEqual([['soon'], '刷新失败，请检查网络'])
})

// Compares right after the session is cleared, with no time passing in between, so the tickets
// have to go synchronously.
it('forgets everything when its owner signs out', async () => {
  const hub = await open()
  getConsumerSession().clearSession()
  expect([shown(hub), hub.authenticated.value]).toEqual([[], false])
})
