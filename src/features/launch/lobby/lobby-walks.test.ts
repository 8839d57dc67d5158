/*
 * Plays whole visits to the lobby against a simulated hall, on fake time, from loading a ticket to
 * entering the room. The first test presses at random under seeded faults and gathers whatever
 * looks wrong; the others each pin down one situation, such as a cancelled premiere or a wrong
 * clock. Each lobby is loaded, set active and moved on by advancing the timers, as nothing timed
 * happens otherwise. It is disposed at the end, so that its timers don't outlive the test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import { changeTicket } from '../../../../service/premieres/tickets'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { openHall } from '../../../../tests/support/premiere-hall'
import { useConferenceLobby } from '../useConferenceLobby'

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') })
  // Lost calls are part of these tests, so warnings are kept out of their output.
  vi.spyOn(console, 'warn').mockReturnValue()
})
// A spy on the posed timers would bring them back.
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it.each(seedsOr([5, 12, 31, 77]))(
  'brings a guest to their seat, whatever happens on the way (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const { evening, ticket, userId, network } = await openHall({ inSeconds: 20 }, chance)
    const rooms: string[] = []
    vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
      // While the network is bad, one page change in ten fails, so the first try at the room may
      // not be the last.
      if (!network.isWell && chance.isIn(0.1)) return { ok: false, reason: 'failed' }
      if (call.kind === 'navigate') rooms.push(call.url)
      return { ok: true }
    })
    const { premiereId } = evening
    const lobby = useConferenceLobby()
    lobby.load(premiereId, ticket.ticketId)
    lobby.setActive(true)

    const faults: string[] = []
    let shownSince = ''
    let shownForMs = 0
    // Steps of half a second, ended by the first room. Absences below move the fake clock further
    // without being counted in second.
    for (let second = 0; second < 150 && rooms.length === 0; second += 0.5) {
      network.isWell = second > 60
      // The page is hidden for 0.3 or 9 seconds, then refreshed, and set active once that refresh
      // has settled.
      if (!network.isWell && chance.isIn(0.04)) {
        lobby.setActive(false)
        const before = lobby.state.value.phase
        await vi.advanceTimersByTimeAsync(chance.isIn(0.5) ? 300 : 9000)
        // Who holds the ticket up or walks the carpet must still stand there after coming back.
        // Other phases may change meanwhile.
        const isOnCarpet = before === 'walking' || before === 'ticket'
        void lobby.refresh(premiereId, ticket.ticketId).then(() => lobby.setActive(true))
        await vi.advanceTimersByTimeAsync(1100)
        if (isOnCarpet && lobby.state.value.phase !== before) faults.push(`thrown out of ${before}`)
      }
      // The room may have opened during the absence, and then nothing is left to press.
      if (rooms.length > 0) break
      // Another phone takes the seat. An issued ticket is left out, as it hasn't been checked in
      // yet.
      if (!network.isWell && chance.isIn(0.01) && ticket.state !== 'issued') changeTicket(evening, userId, 'seated')
      const { phase, message } = lobby.state.value
      if (phase === 'blocked' && !message) faults.push('blocked without a word')
      const countdown = lobby.countdownText.value
      // An empty text matches none of these either, so a held ticket without a countdown counts as
      // a fault.
      if (lobby.ticket.value && !/开场$|^距开场|^首映礼已/.test(countdown)) faults.push(`reads "${countdown}"`)
      // What was lost has been asked again by then.
      if (second > 75 && message) faults.push(`${phase}: still reads "${message}"`)
      // The network is well from second 60 on, which leaves 15 seconds to recover. The premiere
      // opened after 20, so by then the text has to say so.
      if (second > 75 && countdown !== '首映礼已开场') faults.push(`waits for the opening: "${countdown}"`)
      if (phase === 'lobby' && chance.isIn(0.4)) lobby.beginTicket()
      else if (phase === 'ticket' && chance.isIn(0.4)) lobby.tear()
      else if (phase === 'walking' && chance.isIn(0.2)) (chance.isIn(0.2) ? lobby.backFromWalk : lobby.completeWalk)()
      else if (phase === 'entered' && chance.isIn(0.5)) lobby.enter()
      // Nobody looks at one thing for ever while the network is well.
      const shown = JSON.stringify([phase, lobby.busy.value])
      // Counts how long phase and busy stay the same, and starts again at 0 on each change or
      // while the network is bad. 60 unchanged steps of 500 ms make 30 000, which fails the check
      // below.
      shownForMs = shown === shownSince && network.isWell ? shownForMs + 500 : 0
      shownSince = shown
      expect(shownForMs, shown).toBeLessThan(30_000)
      await vi.advanceTimersByTimeAsync(500)
    }
    // Faults are gathered rather than thrown at once, so a failing seed lists all of them.
    expect(faults).toEqual([])
    expect(rooms).toHaveLength(1)
    expect(ticket.state).toBe('seated')
    lobby.dispose()
    // Requests still under way get time to end; a timer left after that was not cleaned up by
    // dispose.
    await vi.advanceTimersByTimeAsync(20_000)
    expect(vi.getTimerCount()).toBe(0)
  },
)

it('rests while the doors stay closed for weeks', async () => {
  // 40 days are 3 456 000 000 ms, more than the 2 147 483 647 a timer can hold. A longer delay
  // fires almost at once, so a wait set in one piece would turn into a busy loop.
  const { evening, ticket } = await openHall({ inSeconds: 40 * 86_400 })
  const lobby = useConferenceLobby()
  lobby.load(evening.premiereId, ticket.ticketId)
  lobby.setActive(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(lobby.message.value).toContain('还没到检票时间')
  // Counts only the timers set during the next second; a busy loop would set far more than ten.
  const setTimer = vi.spyOn(globalThis, 'setTimeout')
  await vi.advanceTimersByTimeAsync(1000)
  expect(setTimer.mock.calls.length).toBeLessThan(10)
  lobby.dispose()
})

// Called off at once, or after the lobby has had five seconds to say that check-in comes later.
// The cancellation has to replace that promise.
it.each([0, 5000])('promises no check-in for a premiere that was called off (after %s ms)', async (afterMs) => {
  const { evening, ticket } = await openHall({ inSeconds: 86_400 })
  const lobby = useConferenceLobby()
  lobby.load(evening.premiereId, ticket.ticketId)
  lobby.setActive(true)
  await vi.advanceTimersByTimeAsync(afterMs)
  evening.gathering = { threshold: 99, deadlineAtMs: Date.now() - 1, isCalledOff: true }
  await vi.advanceTimersByTimeAsync(10_000)
  expect(lobby.message.value).toBe('这场首映礼已取消')
  lobby.dispose()
})

it('lets nobody in too early, nor turns them away, on a phone whose clock is an hour fast', async () => {
  // Opening is 45 minutes away, but by the phone's own clock it was 15 minutes ago.
  const { evening, ticket } = await openHall({ inSeconds: 45 * 60 }, undefined, 3_600_000)
  const lobby = useConferenceLobby()
  lobby.load(evening.premiereId, ticket.ticketId)
  lobby.setActive(true)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([lobby.state.value.phase, lobby.message.value]).toEqual(['blocked', expect.stringContaining('到点会自动')])
  // Now 29 minutes and 50 seconds are left, and the ticket has been checked in without a press.
  await vi.advanceTimersByTimeAsync(15 * 60_000)
  expect([ticket.state, lobby.state.value.phase, lobby.message.value]).toEqual(['checked_in', 'ticket', null])
  lobby.dispose()
})

it('knows how a premiere stands that still waits for supporters, and says why there is no room yet', async () => {
  const { evening, ticket } = await openHall({ inSeconds: 600 })
  evening.gathering = { threshold: 99, deadlineAtMs: Date.now() + 600_000 }
  const lobby = useConferenceLobby()
  lobby.load(evening.premiereId, ticket.ticketId)
  // Nothing has been heard of the premiere before the lobby is active, so there is no text yet.
  expect(lobby.countdownText.value).toBe('')
  lobby.setActive(true)
  await vi.advanceTimersByTimeAsync(1000)
  lobby.tear()
  await vi.advanceTimersByTimeAsync(1500)
  // Read before the walk is completed, since the refusal that follows is checked on its own.
  const { phase } = lobby.state.value
  expect([phase, lobby.openingKnown.value, lobby.countdownText.value]).toEqual(['walking', true, '助力达标后如期开场'])
  lobby.completeWalk()
  await vi.advanceTimersByTimeAsync(1000)
  expect([lobby.busy.value, lobby.message.value]).toEqual([false, '这场首映礼还在预约中'])
  lobby.dispose()
})

it('forgets a refusal once another phone has done what was refused', async () => {
  const { evening, ticket, userId } = await openHall({ inSeconds: 20 })
  const lobby = useConferenceLobby()
  lobby.load(evening.premiereId, ticket.ticketId)
  lobby.setActive(true)
  await vi.advanceTimersByTimeAsync(1000)
  lobby.tear()
  await vi.advanceTimersByTimeAsync(1500)
  // The ticket is set back without the lobby knowing, so that its wish for a seat is refused.
  changeTicket(evening, userId, 'issued')
  lobby.completeWalk()
  await vi.advanceTimersByTimeAsync(65)
  // takeTicket drops a refusal when the new ticket ranks higher: seated is 2, above both
  // checked_in (1) and issued (0).
  changeTicket(evening, userId, 'seated')
  await vi.advanceTimersByTimeAsync(1000)
  expect([lobby.ticket.value?.state, lobby.message.value]).toEqual(['seated', null])
  lobby.dispose()
})

it('asks for nothing more once only another visit helps', async () => {
  const { evening, asked } = await openHall({ inSeconds: 20 })
  const lobby = useConferenceLobby()
  lobby.load(evening.premiereId, 'ticket-of-somebody-else')
  lobby.setActive(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(lobby.message.value).toContain('暂无本场有效观礼票')
  // Whatever was asked up to the refusal is fine; a minute later the count must be the same, so
  // nothing polls on.
  const before = asked.length
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked.length).toBe(before)
  lobby.dispose()
})
