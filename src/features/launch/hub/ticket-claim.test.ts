/*
 * Tests the search for a ticket and the claim of its entry against a mocked API client. The mock
 * serves `pages` one at a time, with the place of the next page written into the cursor, and
 * answers a POST with the entry for the ticket whose premiere is in the path. It notes each path
 * in `asked`, so a test can also tell which requests were made and which were left out.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { signInAs } from '../../../../tests/support/account-app'
import { emptyPremiereHubSections, type HubTicket } from './premiere-hub-records'
import { claimPremiereEntry, findPremiereTicket } from './ticket-claim'

const times = { startsAt: '2026-07-25T12:00:00Z', checkInOpensAt: '2026-07-25T11:30:00Z' }
const ticketOf = (premiereId: string, entryAction: HubTicket['entryAction']): HubTicket => ({
  premiereId,
  ticketId: `ticket-${premiereId}`,
  displayTicketNo: 'A-1',
  title: '伞下',
  ...times,
  premiereState: 'live',
  ticketState: 'issued',
  entryAction,
  entryLabel: '检票',
  checkInClosesAt: '2026-07-25T13:00:00Z',
})
/**
 * Takes over the ticket's entryAction, so a ticket that leads inside gets an entry that does too.
 */
const entryOf = (ticket: HubTicket) => ({ ...ticket, resumeTarget: 'lobby', correlationId: 'request-1' })

let pages: HubTicket[][]
let isCircular: boolean
let asked: string[]
/**
 * Runs during each request, after its path is noted and before the answer is made.
 */
let whileAnswering: () => unknown

// The mock reads these variables when it is called, so a test can set them after this reset and
// still be served its own pages.
beforeEach(() => {
  ;[pages, isCircular, asked] = [[], false, []]
  signInAs('ana')
  whileAnswering = () => undefined
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (path, options) => {
    asked.push(path)
    whileAnswering()
    const answer = (data: unknown) => ({ data, status: 200, requestId: 'request-1', headers: new Headers() })
    if (options?.method === 'POST')
      return answer(entryOf(pages.flat().find(({ premiereId }) => path.includes(premiereId))!))
    // The first request has no cursor, so nothing matches and the place is 0. With
    // afterPremiereId=page-1 it is 1.
    const place = Number(/page-(\d)/.exec(path)?.[1] ?? 0)
    // In a circle every page points to page-1, and so page 1 points to itself.
    const next = isCircular ? 1 : place + 1
    const hasMore = next < pages.length
    const nextCursor = hasMore ? { afterStartsAt: times.startsAt, afterPremiereId: `page-${next}` } : null
    const tickets = { items: pages[place] ?? [], hasMore, nextCursor, total: 9 }
    return answer({ serverNow: times.startsAt, sections: { ...emptyPremiereHubSections(), tickets } })
  })
})
afterEach(() => void vi.restoreAllMocks())

const always = () => true

it('finds a ticket on a later page, and claims its entry', async () => {
  // The ticket on the first page leads inside as well, but for another premiere, and must be
  // passed over.
  pages = [[ticketOf('snow', 'enter')], [ticketOf('rain', 'check_in')]]
  expect(await claimPremiereEntry('rain', always, 'screening')).toMatchObject({ data: { ticketId: 'ticket-rain' } })
  expect(asked).toEqual([
    '/api/v1/premiere-hub?limit=20&ticketTab=screening',
    '/api/v1/premiere-hub?limit=20&afterStartsAt=2026-07-25T12%3A00%3A00Z&afterPremiereId=page-1&ticketTab=screening',
    '/api/v1/premieres/rain/ticket/entry',
  ])
})

it('gives up on a server that leads in circles', async () => {
  pages = [[], [], []]
  isCircular = true
  expect(await findPremiereTicket('rain', always)).toMatchObject({ kind: 'access' })
  // The first answer's cursor is new and is followed. The second answer brings the same cursor
  // again, which ends the search.
  expect(asked).toHaveLength(2)
})

it.each<[string, string, () => void]>([
  ['the ticket leads nowhere', 'access', () => (pages = [[ticketOf('rain', 'detail')]])],
  ['nobody is signed in', 'aborted', () => getConsumerSession().clearSession()],
])('asks for no entry when %s', async (_, kind, arrange) => {
  pages = [[ticketOf('rain', 'enter')]]
  // Comes after the usable ticket is set, so that a case can replace it or sign the person out.
  arrange()
  expect(await claimPremiereEntry('rain', always)).toMatchObject({ kind })
  expect(asked.some((path) => path.endsWith('entry'))).toBe(false)
})

it('gives no entry to somebody else who has signed in meanwhile', async () => {
  pages = [[ticketOf('rain', 'enter')]]
  // The second request is the one for the entry, so the account changes after the ticket was found
  // but before its entry is handed over.
  whileAnswering = () => asked.length === 2 && signInAs('bo')
  expect(await claimPremiereEntry('rain', always)).toMatchObject({ kind: 'aborted' })
  expect(asked).toHaveLength(2)
})
