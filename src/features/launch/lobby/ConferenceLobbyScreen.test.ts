/*
 * Mounts the lobby screen in one phase, then changes its props and moves faked time on, as the
 * page around it and the clock would. What counts is the text that is shown and the events that
 * are emitted: `tear` for an invitation that was read long enough, `walkComplete` for somebody who
 * may go on to the hall. The screen keeps its timing from one change of props to the next, so the
 * order of these steps is part of each case.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { PremiereTicket } from '../tickets/entry-records'
import ConferenceLobbyScreen from './ConferenceLobbyScreen.vue'
import type { LobbyPhase } from './phases'

/**
 * Already checked in, which the tearing needs; cases about an unchecked ticket override `state`.
 */
const ticket: PremiereTicket = {
  ticketId: 't',
  premiereId: 'p',
  displayTicketNo: 'A-1',
  ownerName: '小满',
  dramaTitle: '伞下',
  zone: '亲友席',
  source: 'assist',
  seatCode: '1排',
  state: 'checked_in',
  issuedAt: '',
  checkedInAt: '',
  seatedAt: null,
  revision: 1,
  slotLabel: '',
  startsAt: '',
  opensAt: '',
  closesAt: '',
  correlationId: 'c',
}
const at = (phase: LobbyPhase) => ({ state: { phase, starWallSigned: true, message: null } })
/**
 * `more` is spread last, so a case can replace the ticket, the state or `active` as well as add
 * props.
 */
const open = (phase: LobbyPhase, more: object = {}) =>
  mount(ConferenceLobbyScreen, { props: { ...at(phase), ticket, active: true, ...more } })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('tears a checked invitation once it was read, and waits while nobody looks', async () => {
  const screen = open('ticket')
  vi.advanceTimersByTime(2000)
  await screen.setProps({ active: false })
  vi.advanceTimersByTime(60_000)
  expect(screen.emitted('tear')).toBeUndefined()
  // After a look at another page the ticket is read anew.
  await screen.setProps({ active: true, ticket: { ...ticket } })
  // The 2000 ms before the page was hidden still count: with these 1500 the ticket has been in
  // sight for 3500 ms. The minute in between adds nothing, nor does the new ticket object start
  // the time again.
  vi.advanceTimersByTime(1500)
  expect(screen.emitted('tear')).toHaveLength(1)
})

it('lets a preview run faster, and stand still', async () => {
  const screen = open('ticket', { clockRate: 2 })
  vi.advanceTimersByTime(1700)
  await screen.setProps({ paused: true })
  vi.advanceTimersByTime(10_000)
  expect(screen.emitted('tear')).toBeUndefined()
  await screen.setProps({ paused: false })
  // At double speed 1700 ms count as 3400, which is not yet enough. These 50 add 100 and reach the
  // same 3500 as in the case before.
  vi.advanceTimersByTime(50)
  expect(screen.emitted('tear')).toHaveLength(1)
})

// Zero is a count like others, but a negative, broken or absent number leaves the sentence out.
it.each([
  [26, '已 26 人入场'],
  [0, '已 0 人入场'],
  [-1, undefined],
  [2.5, undefined],
  [undefined, undefined],
])('tells how many guests are in when there are %s', (enteredCount, words) => {
  // The pattern takes whatever stands in the place of the number, so a wrongly shown -1 or 2.5
  // would be found, too.
  expect(
    open('entered', { enteredCount })
      .text()
      .match(/已 \S+ 人入场/)?.[0],
  ).toBe(words)
})

it('shows where and when somebody is awaited who comes before the doors open', () => {
  const state = { ...at('blocked').state, message: '还没到检票时间，到点会自动为你检票' }
  // Noon in UTC has to appear as 20:00, eight hours ahead.
  const startsAt = '2026-12-28T12:00:00Z'
  const screen = open('blocked', { state, ticket: { ...ticket, state: 'issued', startsAt } })
  for (const words of ['到点会自动', '2026.12.28 20:00', '亲友席 · 1排']) expect(screen.text()).toContain(words)
  expect(screen.text()).not.toContain('正在核验')
})

it('leaves an invitation open that is read while its ticket changes', async () => {
  const screen = open('checking', { ticket: { ...ticket, state: 'issued' } })
  const letter = screen.get('.invitation').element
  await screen.setProps({ ...at('ticket'), ticket: { ...ticket, revision: 2 } })
  // Compares the DOM node itself: a letter that was rendered anew could look the same but would
  // have lost its open state.
  expect(screen.get('.invitation').element).toBe(letter)
})

it('tears no invitation that is still being checked', () => {
  // The phase alone doesn't start the tearing. Ten seconds are far more than a checked ticket
  // needs.
  const screen = open('ticket', { ticket: { ...ticket, state: 'issued' } })
  vi.advanceTimersByTime(10_000)
  expect(screen.emitted('tear')).toBeUndefined()
})

it('leads on once it is known whether the premiere has opened, behind the curtain when it has', async () => {
  const screen = open('walking', { openingKnown: false })
  // While the opening is unknown, no amount of waiting completes the walk; the screen says that it
  // is still finding out.
  vi.advanceTimersByTime(5000)
  expect([screen.emitted('walkComplete'), screen.text()]).toEqual([undefined, expect.stringContaining('正在确认')])
  await screen.setProps({ openingKnown: true, started: true })
  expect(screen.text()).toContain('正在进入放映厅…')
  vi.advanceTimersByTime(900)
  expect(screen.emitted('walkComplete')).toHaveLength(1)
  // The curtain outlasts the walk: it stays drawn in the next phase for as long as the screen is
  // busy.
  await screen.setProps({ ...at('entered'), busy: true })
  expect(screen.text()).toContain('正在进入放映厅…')
  await screen.setProps({ busy: false })
  expect(screen.text()).not.toContain('正在进入放映厅…')
})

it('opens the curtain for somebody who has to wait for the network, and says so', async () => {
  const screen = open('walking', { openingKnown: true, started: true })
  vi.advanceTimersByTime(900)
  await screen.setProps({ ...at('entered'), busy: true })
  expect(screen.find('.lobby__curtain').exists()).toBe(true)
  // Still busy, but now there is a message to read, which the curtain would hide.
  await screen.setProps({ state: { ...at('entered').state, message: '网络异常，恢复后会自动继续' } })
  expect([screen.find('.lobby__curtain').exists(), screen.text()]).toEqual([false, expect.stringContaining('网络异常')])
})

it('opens the curtain again for somebody who goes back while it is drawn', async () => {
  const screen = open('walking', { openingKnown: true, started: true })
  // Stops short of the 900 ms after which the other cases expect the walk to be complete. Going
  // back must cancel what is left of it.
  vi.advanceTimersByTime(500)
  await screen.setProps(at('lobby'))
  vi.advanceTimersByTime(5000)
  expect([screen.text().includes('正在进入放映厅…'), screen.emitted('walkComplete')]).toEqual([false, undefined])
})

it('asks those on the red carpet once whether they want to finish their walk when the premiere opens', async () => {
  const screen = open('walking', { openingKnown: true })
  // The hall stays until the carpet's code is there.
  expect(screen.text()).toMatch(/^检票大厅.*正在铺开红毯…$/)
  // The carpet is loaded on demand, so its words can be looked for once the import has settled.
  await vi.dynamicImportSettled()
  expect(screen.text()).toMatch(/^(?!检票大厅).*记者正在等待你的回眸/)
  // Finds a button by its exact label. A label that is missing is passed over silently, so a
  // failure shows up in the expectations that follow.
  const tap = (label: string) =>
    screen
      .findAll('button')
      .find((button) => button.text() === label)
      ?.trigger('click')
  await screen.setProps({ started: true })
  await tap('完成红毯时刻')
  // Losing and regaining the knowledge of the opening must not bring back a question that was
  // answered.
  await screen.setProps({ openingKnown: false })
  await screen.setProps({ openingKnown: true })
  expect([screen.text().includes('首映礼已开场'), screen.emitted('walkComplete')]).toEqual([false, undefined])
  await tap('跳过')
  vi.advanceTimersByTime(900)
  expect(screen.emitted('walkComplete')).toHaveLength(1)
})

it('leads from the question whether to join at once behind the curtain', async () => {
  const screen = open('walking', { openingKnown: true })
  await vi.dynamicImportSettled()
  await screen.setProps({ started: true })
  await screen
    .findAll('button')
    .find((button) => button.text() === '进入直播')
    ?.trigger('click')
  // The async form also lets pending promises run between the timers.
  await vi.advanceTimersByTimeAsync(900)
  expect(screen.emitted('walkComplete')).toHaveLength(1)
})
