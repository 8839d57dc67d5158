/*
 * Drives usePremiereHub with fake timers through 320 counted seconds while the network goes from
 * bad to well and back, and compares what it shows with what the hall answers. Seeded chance hides
 * the hub, restarts it, picks tabs, refreshes and loads more, but only in the bad stretches. The
 * state of the shown tickets is checked each second, the tab and the number of tickets only after
 * the network has been well for a while.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { openHall } from '../../../../tests/support/premiere-hall'
import { TICKET_TABS, type PremiereHub, type TicketTab } from './premiere-hub-records'
import { usePremiereHub } from './use-premiere-hub'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => {
  messages.hideToast()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/** After a lost read the tab asks again within so long, and the answer may take a moment. */
const LATEST_SECONDS = 20

it.each(seedsOr([3, 14, 41]))(
  'shows the tickets of the right tab as they are, whatever happens to the network (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const hall = await openHall({ inSeconds: 100, pace: 0.2 }, chance)
    const { network, send, userId } = hall
    for (const inSeconds of [2000, 160, -10]) {
      const order = { inSeconds, pace: 0.2, tickets: 'issued', dramaId: 'drama-night-train' }
      await send('/dev/premieres', { method: 'POST', body: JSON.stringify(order) })
    }
    getAccountState().login(userId)
    const readTruth = async (tab: TicketTab | 'auto') =>
      ((await (await send(`/api/v1/premiere-hub?limit=20&ticketTab=${tab}`)).json()) as PremiereHub).sections.tickets

    // There is no component here whose end would dispose of the hub, so it runs in a scope that
    // the test can stop itself.
    let scope = effectScope()
    const open = () => scope.run(usePremiereHub) as ReturnType<typeof usePremiereHub>
    let hub = open()
    hub.show()
    let chosenTab: TicketTab | null = null
    let wellForSeconds = 0
    let wrongForSeconds = 0

    for (let second = 0; second < 320; second += 1) {
      // Of each 80 seconds, 0 to 45 are bad and 46 to 79 are well. That makes 34 well seconds in a
      // row, of which the last 15 reach the strict check below.
      const isWell = second % 80 > 45
      wellForSeconds = isWell ? wellForSeconds + 1 : 0
      network.isWell = isWell
      if (!isWell && chance.isIn(0.03)) {
        hub.hide()
        // This time away isn't counted in `second`, and the network stays bad throughout.
        await vi.advanceTimersByTimeAsync(chance.isIn(0.5) ? 300 : 12_000)
        if (chance.isIn(0.3)) {
          // The app was killed meanwhile.
          scope.stop()
          scope = effectScope()
          hub = open()
        }
        hub.show()
        // Showing the hub anew ends the choice, so the truth is read for "auto" until a tab is
        // picked again.
        chosenTab = null
      }
      if (!isWell && chance.isIn(0.04)) hub.selectTicketTab((chosenTab = chance.pick(TICKET_TABS) ?? 'ended'))
      if (!isWell && chance.isIn(0.03)) void hub.refresh('manual')
      if (!isWell && chance.isIn(0.02)) void hub.loadMore()
      await vi.advanceTimersByTimeAsync(1000)

      const { items } = hub.sections.value.tickets
      const where = `second ${second}`
      // A ticket is never shown as it was before its last change.
      const all = (await Promise.all(TICKET_TABS.map(readTruth))).flatMap((page) => page.items)
      for (const { ticketId, premiereState, entryAction } of items) {
        const now = all.find((one) => one.ticketId === ticketId)
        // A shown ticket that is on none of the tabs fails too, because `now` is undefined then.
        expect([ticketId, premiereState, entryAction], where).toEqual([ticketId, now?.premiereState, now?.entryAction])
      }
      // Without a chosen tab the null in the list lets this pass. With one, the hub has to be on
      // that tab.
      expect([null, hub.ticketTab.value], where).toContain(chosenTab)
      if (wellForSeconds < LATEST_SECONDS) continue
      const truth = await readTruth(chosenTab ?? 'auto')
      const isRight =
        hub.ticketTab.value === truth.tabSummary?.selected && items.length === truth.items.length && !hub.error.value
      // When a ticket changes, all are read anew.
      wrongForSeconds = isRight ? 0 : wrongForSeconds + 1
      // One wrong second is let through, a second one in a row is not.
      expect(wrongForSeconds, where).toBeLessThan(2)
    }
    hub.hide()
    scope.stop()
    // Gives whatever is still under way time to settle. A timer left after that would have
    // outlived its scope.
    await vi.advanceTimersByTimeAsync(10_000)
    expect(vi.getTimerCount()).toBe(0)
  },
)
