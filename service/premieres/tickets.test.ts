// @vitest-environment node
import { expect, it } from 'vitest'
import { premiereSamples, sampleFitsPage } from '@/features/dev-tools/inspector/inspector-samples'
import { INSPECTOR_ROUTES } from '@/features/dev-tools/inspector/inspector-routes'
import { INSPECTOR_REQUIRED_PARAMETERS } from '@/features/dev-tools/inspector/inspector-url'
import { decodePremiereHub } from '@/features/launch/hub/premiere-hub-records'
import { createPremiereEntryClient } from '@/features/launch/premiere-entry-api'
import { findSamplePerson } from '../people'
import { createRouter } from '../router'
import { openSession } from '../sessions'
import { createWorld } from '../world'
import { premiereTools } from './evening-tools'
import { premiereHubRoutes } from './hub-routes'
import { ticketRoutes } from './ticket-routes'

/**
 * Three route tables become one here. If two of them had the same key, the later one would win.
 */
const route = createRouter({ ...ticketRoutes, ...premiereHubRoutes, ...premiereTools })

/**
 * Each call makes a world of its own, and client, begin and readHub share it with one signed-in
 * session. What begin creates is therefore what readHub and client see, and nothing passes from
 * one test to the next.
 */
function openHall(as = 'chenmo') {
  const world = createWorld()
  const { accessToken } = openSession(world, findSamplePerson(as)?.userId ?? '')
  const send = async (path: string, { method = 'GET', body }: { method?: string; body?: string | object } = {}) => {
    const headers = { authorization: `Bearer ${accessToken}`, ...(body && { 'content-type': 'application/json' }) }
    // A string is sent as it is, since encoding it again would wrap the JSON in quotes. Objects,
    // such as the order from begin, are encoded here.
    const text = typeof body === 'string' || !body ? body : JSON.stringify(body)
    return route(new Request(`http://localhost${path}`, { method, headers, body: text }), world)
  }
  const client = createPremiereEntryClient({
    async request(path, options = {}) {
      const response = await send(path, options as { method?: string; body?: string })
      const reply = (await response.json()) as { data: unknown }
      // The status travels on the error, which is how a refusal can come out of the client as ok:
      // false with 409.
      if (!response.ok) throw Object.assign(new Error('refused'), { status: response.status })
      // In raw mode the client gets the whole reply, otherwise what is inside its data.
      const data = options.responseMode === 'raw' ? reply : reply.data
      return { data, status: 200, requestId: 'request-1', headers: response.headers }
    },
  })
  const begin = async (order: object) => {
    const response = await send('/dev/premieres', { method: 'POST', body: order })
    return ((await response.json()) as { data: { premiereId: string } }).data.premiereId
  }
  const readHub = async (query = '') => {
    // The app's own decoder reads the reply, so a hub that the app couldn't read fails here and
    // not in a later expectation.
    const hub = decodePremiereHub(await (await send(`/api/v1/premiere-hub?${query}`)).json())
    if (!hub) throw new Error('no hub')
    return hub.sections
  }
  return { client, begin, readHub }
}

it('leads from the ticket to the seat, and does nothing twice', async () => {
  const { client, begin, readHub } = openHall()
  const premiereId = await begin({ tickets: 'issued' })
  const [ticket] = (await readHub()).tickets.items
  expect(ticket).toMatchObject({ premiereId, entryAction: 'check_in', premiereState: 'scheduled' })
  const command = { premiereId, ticketId: ticket?.ticketId ?? '', idempotencyKey: 'key' }
  // A seat before the check-in is refused and leaves the ticket alone: its revision is still 1, or
  // the check-in below wouldn't arrive at 2.
  expect(await client.requestPremiereSeat(command)).toMatchObject({ ok: false, status: 409 })
  // The same command goes out twice. checkIn returns early for a ticket that is no longer issued,
  // so the revision is 2 both times, not 3.
  for (const _ of ['answered', 'asked again']) {
    expect(await client.requestPremiereCheckIn(command)).toMatchObject({ data: { ticket: { revision: 2 } } })
  }
  expect(await client.preparePremiereEntry(command)).toMatchObject({ data: { entryAction: 'enter' } })
  await client.requestPremiereSeat(command)
  // Issued is revision 1, checked in 2 and seated 3.
  expect(await client.fetchPremiereTicket(command)).toMatchObject({ data: { state: 'seated', revision: 3 } })
  expect(await client.fetchPremierePublicDetail(command)).toMatchObject({ data: { viewerEntryAction: 'enter' } })
})

it('lists tickets page by page, each in its tab', async () => {
  const { begin, readHub } = openHall()
  // Doors open 1800 seconds before the start, so three of these evenings are still closed and the
  // last began 20 seconds ago. That one counts as screening and as pending, too, which makes 1 and
  // 4 of four tickets.
  for (const inSeconds of [7200, 5400, 9000, -20]) await begin({ inSeconds, tickets: 'issued' })
  const first = (await readHub('limit=2&ticketTab=pending')).tickets
  expect(first.tabSummary).toMatchObject({ selected: 'pending', counts: { screening: 1, pending: 4, ended: 0 } })
  // The cursor is a pair, start and premiere id, and both go into the next query.
  const { afterStartsAt = '', afterPremiereId = '' } = first.nextCursor ?? {}
  const query = new URLSearchParams({ limit: '2', ticketTab: 'pending', afterStartsAt, afterPremiereId })
  const second = (await readHub(query.toString())).tickets
  // The second page is full as well, yet hasMore is false: a full page alone doesn't mean that
  // another follows.
  expect([first.items.length, second.items.length, second.hasMore]).toEqual([2, 2, false])
  // An issued ticket is unavailable until the doors open, so the evening that has begun can't be
  // the first in this list.
  expect(first.items[0]?.entryAction).toBe('unavailable')
})

it('has ids for a tester of every page that opens with ids alone', async () => {
  const samples = premiereSamples(await openHall('linwan').readHub())
  const pages = INSPECTOR_ROUTES.filter(({ route }) => route in INSPECTOR_REQUIRED_PARAMETERS)
  const filled = pages.filter((page) => samples.some((sample) => sampleFitsPage(sample, page)))
  // Comparing the routes and not their number makes a failure name the page without a sample.
  expect(filled.map(({ route }) => route)).toEqual(pages.map(({ route }) => route))
  // Without this, an empty list of pages would pass the comparison above.
  expect(pages).toHaveLength(4)
})
