/*
 * Plays friends who answer an invitation on a phone, from the page through the sheet to the page
 * that tells the result. useInvitation holds the invitation, useParticipation runs the steps of
 * number and code, and useParticipationResult reads a receipt whose key travels in the url. The
 * tests look at the server's evening directly to see who was counted. The clock is fake, so a call
 * that waits for the network is started first, then given time, and only then awaited.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { findSamplePerson } from '../../../../../service/people'
import { placeAt, supporterCountOf } from '../../../../../service/premieres/evening'
import { participantIdOf, signatureOf } from '../../../../../service/premieres/participants'
import { issueTicket } from '../../../../../service/premieres/tickets'
import { createChance, seedsOr } from '../../../../../tests/support/chance'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { openHall } from '../../../../../tests/support/premiere-hall'
import { parseParticipationReceiptKey, participationReceipts } from '../../tickets/participation-receipts'
import { useInvitation, type OpenedInvitation } from './use-invitation'
import { useParticipation } from './use-participation'
import { useParticipationResult } from './use-participation-result'

// Set before a hall is opened, because the deadlines below are reckoned from Date.now().
beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') }))
// Pages are closed while the spies and the fake clock are still in place, so that whatever closing
// them sets off does not meet the real ones.
afterEach(() => {
  closePageSetups()
  messages.hideToast()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const SUCCESS = '/pages/launch/support-help-success'
const FRIENDS = ['13900020001', '13900020002', '13900020003']

/** A premiere that needs so many friends, and the phone on which its invitation is open. */
async function openInvited(threshold: number, chance?: ReturnType<typeof createChance>) {
  const hall = await openHall({ inSeconds: 7200 }, chance)
  const { evening, world } = hall
  const { premiereId } = evening
  // Turns the evening into one that still gathers supporters. The deadline is one hour away and
  // the start two hours, and without tickets nobody has a seat yet.
  Object.assign(evening, { firstTicketState: 'none', gathering: { threshold, deadlineAtMs: Date.now() + 3_600_000 } })
  evening.tickets.clear()
  const opened: string[] = []
  // Navigation is reported as done without leaving the page. Only calls of the kind 'navigate' are
  // recorded, so an empty list means that no new page was opened.
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind === 'navigate') opened.push(call.url)
    return { ok: true }
  })
  const page = openPageSetup(() => useInvitation(SUCCESS), { premiereId, sig: signatureOf(evening), inv: '218604913' })

  /** The sheet, for as long as it is open. */
  function openSheet(invitation: OpenedInvitation) {
    // Each sheet has its own scope, so closing it ends its flow while the page lives on.
    const scope = effectScope()
    const steps: string[] = []
    // The sheet reports its steps into a list, and its success goes to the confirm of the page, as
    // the two are joined here.
    const sheet = {
      title: () => page.result.dramaTitle.value,
      step: (step: string) => void steps.push(step),
      confirmed: page.result.confirm,
    }
    const flow = scope.run(() => useParticipation(invitation, sheet))
    // run gives undefined when a scope is no longer active; the check also narrows the type.
    if (!flow) throw new Error('no sheet')
    return { ...flow, steps, close: () => scope.stop() }
  }
  // A Map keeps the order of insertion, so the last entry is the challenge added most recently.
  const newestCode = () => [...world.challenges.values()].at(-1)?.code ?? ''
  const { result, close: leave } = page
  // The query is the one the page was opened with, so a test can open the same invitation again.
  return { ...hall, opened, page: result, leave, openSheet, newestCode, query: page.record.options }
}

// The choices are drawn from the seed, so a run that fails can be repeated.
it.each(seedsOr([2, 7, 18, 28, 31]))(
  'counts each friend once and gives each a seat, on one phone and with a bad network (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const { evening, world, network, opened, page, openSheet } = await openInvited(FRIENDS.length, chance)
    const seats = new Map<string, string>()
    for (let turn = 0; turn < 400 && seats.size < FRIENDS.length; turn += 1) {
      // The network is marked as well from turn 201 on, which leaves the rest of the 400 turns for
      // friends who did not get through before.
      network.isWell = turn > 200
      // Only those without a seat are picked, but a friend who gave up earlier may come back.
      const friend = chance.pick(FRIENDS.filter((phone) => !seats.has(phone))) ?? ''
      const { invitation } = page
      if (!invitation.value) throw new Error('the invitation is gone')
      const sheet = openSheet(invitation.value)
      // A recorded url means that the sheet has succeeded, and no further press is needed.
      for (let press = 0; press < 8 && opened.length === 0; press += 1) {
        // Codes for different friends lie in the same map, so the newest one for this number has
        // to be found.
        const sent = [...world.challenges.values()].filter(({ phone }) => phone === friend).at(-1)
        // Read anew at each press, because a failure may have moved the sheet to another step, and
        // a new sheet may open with a code already awaited.
        const isCodeStep = ['awaitingCode', 'ready'].includes(sheet.otp.value.phase)
        const answer = isCodeStep ? sheet.verify(sent?.code ?? '') : sheet.request(friend)
        // Some lose patience, and hand the phone to the next one.
        if (chance.isIn(0.1)) break
        // The clock has to move while the answer is pending; awaiting it first could wait for a
        // timer that never fires.
        await vi.advanceTimersByTimeAsync(12_000)
        await answer
      }
      sheet.close()
      // Gives a request that was sent before the sheet closed time to finish before the next
      // friend takes the phone.
      await vi.advanceTimersByTimeAsync(5000)
      // pop empties the list for the next turn. With no url the path has no parameters and yields
      // no key. The base is needed because URL does not parse a bare path.
      const key = parseParticipationReceiptKey(
        Object.fromEntries(new URL(opened.pop() ?? '/', 'http://a').searchParams),
      )
      if (key) seats.set(friend, participationReceipts.consume(key)?.ticketId ?? '')
    }
    // What each friend was told is compared with the ticket that the server holds for their
    // number.
    const tickets = FRIENDS.map((phone) => evening.tickets.get(participantIdOf(world, phone))?.ticketId)
    expect(FRIENDS.map((phone) => seats.get(phone))).toEqual(tickets)
    // Rules out two friends who share a ticket, and also several without one, whose undefined
    // values would count once.
    expect(new Set(tickets).size).toBe(FRIENDS.length)
    expect(supporterCountOf(evening)).toBe(FRIENDS.length)
    // The threshold equals the number of friends, so the last of them turns the gathering into a
    // scheduled premiere.
    expect(placeAt(evening, Date.now()).state).toBe('scheduled')
  },
)

/** A friend with their code in hand, in a sheet that is open. */
async function openAtCode() {
  const invited = await openInvited(2)
  // With a threshold of 2, a single friend does not complete the gathering.
  const { page, openSheet } = invited
  if (!page.invitation.value) throw new Error('no invitation')
  const sheet = openSheet(page.invitation.value)
  // Typed with spaces, as people write numbers.
  const asked = sheet.request('139 0002 0001')
  await vi.advanceTimersByTimeAsync(100)
  await asked
  return { ...invited, sheet }
}

it('asks a friend for the code they have whose browser has loaded the page anew, and nobody who has closed the sheet', async () => {
  const { opened, query, openSheet, newestCode, evening } = await openAtCode()
  // Opens the page again with the same query. The new setup has none of the old one's refs, so
  // what it knows must have been kept outside them.
  const reload = () => openPageSetup(() => useInvitation(SUCCESS), query).result
  const { isAnswering, invitation } = reload()
  if (!invitation.value) throw new Error('no invitation')
  const sheet = openSheet(invitation.value)
  // The sheet goes on at the code instead of asking for the number again.
  expect([isAnswering.value, sheet.phase.value]).toEqual([true, 'awaitingCode'])
  const answer = sheet.verify(newestCode())
  await vi.advanceTimersByTimeAsync(500)
  await answer
  // Once the code is accepted, a further reload has nothing left to answer.
  expect([opened.length, supporterCountOf(evening), reload().isAnswering.value]).toEqual([1, 1, false])
  const other = await openAtCode()
  other.sheet.close()
  expect(openPageSetup(() => useInvitation(SUCCESS), other.query).result.isAnswering.value).toBe(false)
})

it.each([
  { where: 'the sheet', isInTime: true },
  { where: 'the sheet', isInTime: false },
  { where: 'the page', isInTime: true },
  { where: 'the page', isInTime: false },
])('gives a seat to a friend who sends their code and closes $where, or says why not: $isInTime', async (sent) => {
  const { evening, opened, leave, sheet, newestCode } = await openAtCode()
  // The deadline is set to the present moment, so it has passed when the code arrives.
  if (!sent.isInTime) evening.gathering = { threshold: 2, deadlineAtMs: Date.now() }
  // Not awaited yet: the request must be on its way when the sheet or the page closes.
  const answer = sheet.verify(newestCode())
  if (sent.where === 'the page') leave()
  sheet.close()
  await vi.advanceTimersByTimeAsync(1000)
  await answer
  // With the sheet gone the reason is shown as a toast, and the title in front says which premiere
  // it is about. A seat given in time brings no toast.
  const why = sent.isInTime ? undefined : '《雨停之前别回头》：助力已截止，这场首映礼没有成行'
  // A closed sheet reports no step after 'submitting' and opens no page, whatever the server
  // answers.
  expect([opened, sheet.steps, messages.state.toast?.text]).toEqual([[], ['submitting'], why])
  expect(supporterCountOf(evening)).toBe(sent.isInTime ? 1 : 0)
})

it('takes no seat for a friend who closes the sheet before they send their code', async () => {
  const { evening, opened, sheet } = await openAtCode()
  // No code was sent, so unlike in the test above nothing is on its way that could still count.
  sheet.close()
  await vi.advanceTimersByTimeAsync(5000)
  expect([opened, sheet.otp.value.phase, supporterCountOf(evening)]).toEqual([[], 'idle', 0])
})

it('says in the words of the server why a friend comes too late', async () => {
  const { evening, sheet, newestCode } = await openAtCode()
  evening.gathering = { threshold: 2, deadlineAtMs: Date.now() }
  const answer = sheet.verify(newestCode())
  await vi.advanceTimersByTimeAsync(5000)
  await answer
  // In an open sheet the reason stands without the title of the drama.
  expect([sheet.steps, sheet.otp.value.message]).toEqual([['submitting', 'failed'], '助力已截止，这场首映礼没有成行'])
})

it('ends an invitation once another one is opened', async () => {
  const { evening, page, openSheet } = await openInvited(2)
  const { invitation } = page
  if (!invitation.value) throw new Error('no invitation')
  const sheet = openSheet(invitation.value)
  // Another signature for the same premiere is enough to end the first invitation, although the
  // first sheet still holds it.
  openPageSetup(() => useInvitation(SUCCESS), { premiereId: evening.premiereId, sig: 'another' })
  // Awaited without moving the clock, so it has to be turned down before anything waits for a
  // timer.
  await sheet.request('13900020001')
  expect(sheet.steps).toEqual(['invalid'])
  page.invalidate()
  expect(invitation.value).toBeNull()
})

// A parameter too many is refused just like a missing one.
it.each([
  ['without a signature', { premiereId: 'rain' }],
  ['with something more', { premiereId: 'rain', sig: 'a', from: 'chat' }],
])('takes no invitation %s', (_, query: Record<string, string>) => {
  const { invitation, isLoading } = openPageSetup(() => useInvitation(SUCCESS), query).result
  expect([invitation.value, isLoading.value]).toEqual([null, false])
})

it.each([
  [{ startsAtMs: Date.parse('2026-12-24T12:59:00Z') }, '首映礼已经开始，不能再预约了', null],
  [{ startsAtMs: Date.parse('2026-12-20T12:00:00Z') }, '首映礼已经结束', null],
  [{ gathering: { threshold: 2, deadlineAtMs: 0 } }, '首映礼已经取消', null],
])('asks nobody for a number when it is too late: %o', async (change, closed, way) => {
  const { evening, page } = await openInvited(2)
  await vi.advanceTimersByTimeAsync(100)
  page.goOn()
  // While there is still time, goOn opens the sheet. This is the state that the change below has
  // to overturn.
  expect([page.isAnswering.value, page.closed.value]).toEqual([true, null])
  // The page has been open since before.
  page.isAnswering.value = false
  // Brings the clock to about 12:59:50, ten seconds before the gathering's deadline. The start at
  // 12:59 in the first case is then less than a minute past.
  await vi.advanceTimersByTimeAsync(3_590_000)
  // Without a gathering the time of the start decides. The last case keeps one whose deadline is
  // long past, which makes the premiere cancelled.
  Object.assign(evening, 'gathering' in change ? {} : { gathering: undefined }, change)
  // The page loaded its facts before the change, so goOn has to find out anew.
  page.goOn()
  await vi.advanceTimersByTimeAsync(100)
  expect([page.isAnswering.value, page.closed.value, page.way.value]).toEqual([false, closed, way])
})

it.each([
  ['somebody who has a ticket', true, 'seat', '凭票券可以入场'],
  ['a guest, whose number may have one', false, 'seat', '凭票券可以入场'],
  ['nobody who is known to have none', true, null, '不能再预约了'],
])('leads %s into a premiere that has begun', async (_name, isSignedIn, way, words) => {
  const { evening, page } = await openInvited(2)
  // The way is null only in the last case, so that person stays signed in but gets no ticket.
  if (isSignedIn && way) issueTicket(evening, findSamplePerson('chenmo')?.userId ?? '', 'issued')
  // A guest's number is not known to the page, so the way to the seat is offered in case there is
  // a ticket.
  if (!isSignedIn) getConsumerSession().clearSession()
  Object.assign(evening, { gathering: undefined, startsAtMs: Date.now() - 1000 })
  page.goOn()
  await vi.advanceTimersByTimeAsync(200)
  expect([page.closed.value, page.way.value]).toEqual([`首映礼已经开始，${words}`, way])
})

it('leads to the ticket again when the page that tells about it did not open', async () => {
  const { opened, sheet, newestCode, page } = await openAtCode()
  vi.mocked(pageNavigator.run).mockResolvedValueOnce({ ok: false, reason: 'failed' })
  const answer = sheet.verify(newestCode())
  await vi.advanceTimersByTimeAsync(500)
  await answer
  // The participation has gone through, so the page keeps a way to the ticket until goOn manages
  // to open it.
  expect([opened, page.way.value]).toEqual([[], 'ticket'])
  page.goOn()
  await vi.advanceTimersByTimeAsync(100)
  expect([opened, page.way.value]).toEqual([[expect.stringContaining('support-help-success?')], null])
})

it('tells of a participation once, and only on its own page', async () => {
  const { opened, sheet, newestCode, page } = await openAtCode()
  const answer = sheet.verify(newestCode())
  await vi.advanceTimersByTimeAsync(500)
  await answer
  sheet.close()
  const query = Object.fromEntries(new URL(opened[0] ?? '', 'http://a').searchParams)
  const open = () => openPageSetup(() => useParticipationResult('服务端已确认参与。'), query).result
  // Both setups get the same key. The first takes the receipt, and the second finds none, as after
  // a reload.
  const [first, reloaded] = [open(), open()]
  await vi.advanceTimersByTimeAsync(100)
  expect(page.isConfirmed.value).toBe(true)
  expect([first.success, first.ticketId, first.dramaTitle.value]).toEqual([true, query.ticketId, '雨停之前别回头'])
  expect([reloaded.success, reloaded.message]).toEqual([false, '缺少本次确认回执，请返回邀请链接重新验证。'])
  opened.length = 0
  // The page without a receipt is asked first. A single recorded url shows that it led nowhere.
  void reloaded.openLobby()
  void first.openLobby()
  expect(opened).toEqual([expect.stringContaining('/pages/launch/conference-lobby?premiereId=')])
})

// The result page has only masked numbers to compare, so ownership is told by those.
it.each([
  ['138****0002', false],
  ['139****0001', true],
])('tells whoever is signed in with %s whether the ticket of 139****0001 is theirs', async (phoneMasked, isOwn) => {
  const { opened, sheet, newestCode } = await openAtCode()
  const answer = sheet.verify(newestCode())
  await vi.advanceTimersByTimeAsync(500)
  await answer
  const me = { data: { userId: 'me', phoneMasked }, status: 200, requestId: 'r', headers: new Headers() }
  // Set after the code was verified, so the answers needed to get the ticket were the hall's own.
  vi.spyOn(getConsumerApiClient(), 'request').mockResolvedValue(me)
  const query = Object.fromEntries(new URL(opened[0] ?? '', 'http://a').searchParams)
  const { result } = openPageSetup(() => useParticipationResult('服务端已确认参与。'), query)
  // Until the account has been loaded, isOwn is null: neither theirs nor somebody else's.
  expect([result.holderPhone, result.isOwn.value]).toEqual(['139****0001', null])
  await vi.advanceTimersByTimeAsync(100)
  expect(result.isOwn.value).toBe(isOwn)
})
