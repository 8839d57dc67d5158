// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openEvening } from '../../../../tests/support/premiere-evening'
import { createPremiereLiveHttpAdapter, type PremiereLiveAdapter } from '../live/live-adapter'
import type { PremiereTicket } from '../tickets/entry-records'
import { dropPreloadedTheaterEntry, preloadPremiereTheater, takePreloadedTheaterEntry } from './entry-handoffs'

/**
 * An object rather than a plain variable: the mock looks into it at each call, so a test can
 * exchange the adapter or take it away after the imports.
 */
const installed: { adapter: PremiereLiveAdapter | null } = { adapter: null }
vi.mock('../live/installed-adapter', () => ({ getPremiereLiveAdapter: () => installed.adapter }))

const ticket: PremiereTicket = {
  ticketId: 'ticket-1',
  premiereId: '',
  displayTicketNo: 'A-1',
  ownerName: '陈默',
  dramaTitle: '伞下',
  zone: '观众席',
  source: 'assist',
  seatCode: '1排1座',
  state: 'seated',
  issuedAt: '',
  checkedInAt: null,
  seatedAt: null,
  revision: 3,
  slotLabel: '',
  startsAt: '',
  opensAt: '',
  closesAt: '',
  correlationId: 'request-1',
}
let isSignedIn: boolean

async function openVisit(changes: Partial<PremiereTicket> = {}) {
  const evening = await openEvening({ kind: 'stage', inSeconds: -12, pace: 1 })
  const { premiereId } = evening
  // The adapter is the real one and only its client is made up, so the evening's answers go
  // through the same reading as those of a server.
  installed.adapter = createPremiereLiveHttpAdapter({
    session: { getAccessToken: () => 'token' },
    client: {
      request: async (path) => ({
        status: 200,
        requestId: '1',
        headers: new Headers(),
        data: await evening.fetchData(path),
      }),
    },
  })
  return {
    premiereId,
    ticketId: 'ticket-1',
    ticket: { ...ticket, premiereId, ...changes },
    isCurrent: () => isSignedIn,
  }
}

beforeEach(() => void (isSignedIn = true))
// The handoff lives in the module and would outlast the test that filled it.
afterEach(() => {
  dropPreloadedTheaterEntry()
  vi.useRealTimers()
})

it('hands over how the premiere stands, once, to the room of this ticket', async () => {
  const visit = await openVisit()
  expect(await preloadPremiereTheater(visit)).toMatchObject({ ok: true, scene: 'live-viewer' })
  // Asking for another ticket gives nothing, but leaves the record in place for the right one.
  expect(takePreloadedTheaterEntry(visit.premiereId, 'ticket-2')).toBeNull()
  expect(takePreloadedTheaterEntry(visit.premiereId, 'ticket-1')?.liveState).toMatchObject({ connected: true })
  expect(takePreloadedTheaterEntry(visit.premiereId, 'ticket-1')).toBeNull()
})

it('hands nothing to whoever signs in after the preload', async () => {
  const visit = await openVisit()
  await preloadPremiereTheater(visit)
  isSignedIn = false
  expect(takePreloadedTheaterEntry(visit.premiereId, 'ticket-1')).toBeNull()
  isSignedIn = true
  // The take while signed out has emptied the handoff, so signing in again doesn't bring the
  // record back.
  expect(takePreloadedTheaterEntry(visit.premiereId, 'ticket-1')).toBeNull()
})

it('lets the newest of two preloads win', async () => {
  const visit = await openVisit()
  // Each preload raises the generation before it waits. The first then finds a newer number than
  // its own when its answer comes, and is refused although nobody has signed out.
  const [first, second] = await Promise.all([preloadPremiereTheater(visit), preloadPremiereTheater(visit)])
  expect([first, second]).toMatchObject([{ ok: false, message: '登录状态已变化，请重新进入' }, { ok: true }])
})

it('says why there is no way in', async () => {
  const checkedIn = await openVisit({ state: 'checked_in' })
  expect(await preloadPremiereTheater(checkedIn)).toMatchObject({ message: '票券尚未完成落座，请稍后重试' })
  const visit = await openVisit()
  const { adapter } = installed
  installed.adapter = null
  expect(await preloadPremiereTheater(visit)).toMatchObject({ message: '首映礼数据暂未准备好，请稍后重试' })
  if (!adapter) throw new Error('no adapter')
  vi.useFakeTimers()
  // A read that never settles, so only the time limit can end the preload.
  const asked = vi.fn(() => new Promise<never>(() => undefined))
  installed.adapter = { ...adapter, fetchSnapshot: asked }
  // Not awaited yet, since the fake clock has to move first. After 15,000 ms the limit strikes,
  // and the preload gives the same message as with no adapter at all.
  const hanging = preloadPremiereTheater(visit)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await hanging).toMatchObject({ message: '首映礼数据暂未准备好，请稍后重试' })
  const count = asked.mock.calls.length
  await vi.advanceTimersByTimeAsync(60_000)
  // Giving up also disposes of the runtime: a whole minute later it hasn't asked again.
  expect(asked).toHaveBeenCalledTimes(count)
})
