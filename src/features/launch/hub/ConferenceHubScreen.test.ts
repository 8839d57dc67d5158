/*
 * Mounts the hub with made-up tickets and public premieres, and checks it through what a viewer
 * gets: labels, focus, text and the reaction to keys. `open` builds the props from a list of
 * names, and its `show` hands the mounted screen a new list, as a reload would. The ticket in the
 * middle is told by its label, which is the name it was given.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { nextTick } from 'vue'
import ConferenceHubScreen from './ConferenceHubScreen.vue'
import { emptyPremiereHubSections, type HubTicket } from './premiere-hub-records'

const ticketOf = (name: string, facts: Partial<HubTicket> = {}): HubTicket => ({
  premiereId: name,
  ticketId: `ticket-${name}`,
  displayTicketNo: 'A-1',
  title: name,
  premiereState: 'scheduled',
  startsAt: '2026-12-24T12:00:00Z',
  ticketState: 'issued',
  entryAction: 'check_in',
  entryLabel: '检票入场',
  checkInOpensAt: '2026-12-24T11:30:00Z',
  checkInClosesAt: '2026-12-24T13:00:00Z',
  ...facts,
})

function open(names: string[], facts: Partial<HubTicket> = {}, more: object = {}, attachTo?: Element) {
  const sectionsOf = (shown: string[]) => {
    const items = shown.map((name) => ticketOf(name, facts))
    // Rain has a ticket in most tests and fog comes twice, so the list of premieres has both
    // something to hide and something to merge.
    const publicOnes = ['rain', 'fog', 'fog'].map((premiereId) => ({
      premiereId,
      title: premiereId,
      state: 'scheduled' as const,
      startsAt: '',
      deadlineAt: null,
    }))
    const tickets = { items, hasMore: false, nextCursor: null, total: items.length }
    return { ...emptyPremiereHubSections(), tickets, today: { items: publicOnes, hasMore: false } }
  }
  // `more` comes last, so a test can replace any of the props before it.
  const props = { phase: 'ready' as const, total: names.length, hasMore: false, sections: sectionsOf(names), ...more }
  const screen = mount(ConferenceHubScreen, { props, attachTo })
  return {
    screen,
    current: () => screen.find('.ticket--current').attributes('aria-label'),
    press: (key: string) => screen.find('.carousel__cards').trigger('keydown', { key }),
    show: (shown: string[]) => screen.setProps({ sections: sectionsOf(shown) }),
  }
}

it('goes round with three tickets, and stops at the ends with two', async () => {
  const three = open(['rain', 'snow', 'sea'])
  await three.press('ArrowLeft')
  expect(three.current()).toBe('sea')
  const two = open(['rain', 'snow'])
  await two.press('ArrowLeft')
  expect(two.current()).toBe('rain')
})

it('takes the focus along, so that Enter is for the ticket in the middle', async () => {
  // An element takes the focus only when it is in the document, hence the mount into the body and
  // the unmount at the end.
  const hub = open(['rain', 'snow', 'sea'], {}, {}, document.body)
  await hub.press('ArrowRight')
  await nextTick()
  expect(document.activeElement?.getAttribute('aria-label')).toBe('snow')
  hub.screen.unmount()
})

it('tells of each ticket when its premiere is', () => {
  const { screen } = open(['rain', 'snow'])
  for (const ticket of screen.findAll('.ticket')) {
    const description = ticket.get(`[id="${ticket.attributes('aria-describedby')}"]`)
    // 12:00 UTC is shown as 20:00, eight hours ahead.
    expect(description.text()).toMatch(/2026-12-24 20:00.*A-1/)
  }
})

it('keeps the ticket in view when a reload brings earlier ones', async () => {
  const hub = open(['rain', 'snow'])
  // This key press is what sets the test apart from the next one: the viewer has chosen snow, and
  // the same reload must not take it away.
  await hub.press('ArrowRight')
  await hub.show(['sea', 'rain', 'snow'])
  expect(hub.current()).toBe('snow')
})

it('puts a new ticket in front whose premiere begins before the others', async () => {
  const hub = open(['rain', 'snow'])
  // Nobody has pressed a key here, so the front isn't a choice to be kept. All the tickets start
  // at the same time; it is sea's first place in the list that puts it ahead.
  await hub.show(['sea', 'rain', 'snow'])
  expect(hub.current()).toBe('sea')
})

it('offers each premiere once, and none that one has a ticket for', () => {
  const rows = open(['rain']).screen.findAll('.premiere-row__title')
  expect(rows.map((row) => row.text())).toEqual(['fog'])
})

it('shows a ticket on the tab that the server lists it on, whatever state its premiere is in', async () => {
  const { screen } = open(['rain'], { premiereState: 'scheduled' }, { ticketTab: 'screening' })
  // Without a summary from the server, a scheduled premiere isn't on the screening tab. The
  // summary set below changes that, while the ticket itself stays as it was.
  expect(screen.find('.ticket').exists()).toBe(false)
  const { sections } = screen.props()
  const tabSummary = {
    selected: 'screening',
    counts: { screening: 1, pending: 0, ended: 0 },
    nextChangeAt: null,
  } as const
  await screen.setProps({ sections: { ...sections, tickets: { ...sections.tickets, tabSummary } } })
  expect(screen.find('.ticket').attributes('aria-label')).toBe('rain')
})

it('says what the button does on each tab', () => {
  const label = (facts: Partial<HubTicket>, more: object = {}) =>
    open(['rain'], facts, more).screen.find('.carousel__action').text()
  expect(label({})).toBe('检票入场')
  // The ticket still carries the label '检票入场', so the button's text can't simply be copied from
  // it.
  expect(label({ premiereState: 'live', entryAction: 'enter' }, { ticketTab: 'screening' })).toBe('进入现场')
})

it('shows no old ticket as valid, and a way to read them anew', () => {
  const { screen } = open([], {}, { ticketExpired: true })
  expect(screen.text()).toContain('票券状态需要刷新，请重新加载')
  expect(screen.text()).not.toContain('已预约')
})
