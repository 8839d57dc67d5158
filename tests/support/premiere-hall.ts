/*
 * Puts the local back end in place of the API client for a test with one signed-in guest. It makes
 * a world and a session, begins an evening with a ticket, and then has the client's `request` call
 * the routes in process. There a call may be lost, come late or lose its answer, by chance or by
 * order through `network`. `send` goes to the server past all this, for what a test wants to do
 * undisturbed.
 */
import { vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-types'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { findSamplePerson } from '../../service/people'
import { findEvening } from '../../service/premieres/evening'
import { eveningRoutes } from '../../service/premieres/evening-routes'
import { premiereTools } from '../../service/premieres/evening-tools'
import { premiereHubRoutes } from '../../service/premieres/hub-routes'
import { invitationRoutes } from '../../service/premieres/invitation-routes'
import { participantRoutes } from '../../service/premieres/participants'
import { ticketRoutes } from '../../service/premieres/ticket-routes'
import { ticketOf } from '../../service/premieres/tickets'
import { createRouter } from '../../service/router'
import { openSession } from '../../service/sessions'
import { createWorld } from '../../service/world'
import type { Chance } from './chance'

const route = createRouter({
  ...eveningRoutes,
  ...ticketRoutes,
  ...participantRoutes,
  ...invitationRoutes,
  ...premiereHubRoutes,
  ...premiereTools,
})
const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/**
 * The local back end of an evening, for a guest with a ticket. With `chance`, calls get lost on the way there or back or
 * come late, until the network is well. The guest's phone may be so much ahead of the server's time.
 */
export async function openHall(begin: object = {}, chance?: Chance, phoneIsAheadMs = 0) {
  const world = createWorld()
  const userId = findSamplePerson('chenmo')?.userId ?? ''
  const session = getConsumerSession()
  // What an earlier evening has made for its guest ends with their session.
  session.clearSession()
  session.setSession(openSession(world, userId))
  const network = { isWell: !chance, dropsCallOf: '', dropsAnswerOf: '' }
  const asked: string[] = []
  let callsAtServer = 0
  // Sets the system clock back to the server's time while work is under way. Only the first call
  // in and the last one out move it: with a lead of 5000 ms and two calls at once, a shift for
  // each would put the server 10000 ms back. The `finally` restores the phone's time after a
  // failure too.
  async function atServer<T>(work: () => T | Promise<T>): Promise<T> {
    const change = (ms: number) => phoneIsAheadMs && vi.setSystemTime(Date.now() + ms)
    if ((callsAtServer += 1) === 1) change(-phoneIsAheadMs)
    try {
      return await work()
    } finally {
      if ((callsAtServer -= 1) === 0) change(phoneIsAheadMs)
    }
  }
  const send = (path: string, { method, body, headers: given }: ApiRequestOptions = {}) => {
    const type = body && { 'content-type': 'application/json' }
    const headers = { ...given, authorization: `Bearer ${session.getAccessToken()}`, ...type }
    return atServer(() => route(new Request(`http://localhost${path}`, { method, headers, body }), world))
  }
  const request = async (path: string, options: ApiRequestOptions = {}) => {
    const isLost = (share: number): boolean => !network.isWell && Boolean(chance?.isIn(share))
    // An order holds for one call: the name is cleared at the first match, so a second try gets
    // through. The query is cut off first, so `tickets` also matches a path that ends in
    // `/tickets?page=2`.
    const isOrdered = (fault: 'dropsCallOf' | 'dropsAnswerOf'): boolean => {
      const isMeant = network[fault] !== '' && path.replace(/\?.*/, '').endsWith(network[fault])
      if (isMeant) network[fault] = ''
      return isMeant
    }
    asked.push(path)
    // Lost on the way there: the server has heard nothing, so a second try is the first one it
    // sees.
    if (isOrdered('dropsCallOf') || isLost(0.2)) throw new ApiClientError('network_error', 'lost')
    await pause(isLost(0.2) ? 4000 : 60)
    // Looked at after the wait, so a call given up in the meantime doesn't reach the server.
    if (options.signal?.aborted) throw new ApiClientError('aborted', 'left')
    const sentAtMs = monotonicNowMs()
    const response = await send(path, options)
    noteServerTime(Date.now() - phoneIsAheadMs, sentAtMs)
    // Lost on the way back: the server has already done its work, so a second try meets what the
    // first one has changed.
    if (isOrdered('dropsAnswerOf') || isLost(0.15)) throw new ApiClientError('timeout', 'lost')
    const reply = (await response.json()) as { data: unknown; error?: { code: string; message: string } }
    const { status, headers } = response
    if (reply.error) {
      const { code: serverCode, message } = reply.error
      // An error reply gets the kind `conflict` whatever its status; a caller can tell them apart
      // by `status` and `serverCode`.
      throw new ApiClientError('conflict', message, { status, serverCode, responseHeaders: headers })
    }
    return { data: options.responseMode === 'raw' ? reply : reply.data, status, headers, requestId: 'request-1' }
  }
  // `begin` is spread last, so a test can replace the issued tickets, but without a ticket for
  // this guest the hall refuses to open below.
  const order = { method: 'POST', body: JSON.stringify({ tickets: 'issued', ...begin }) }
  // Goes through `send`, so that neither chance nor a late answer can spoil the opening itself.
  const { data } = (await (await send('/dev/premieres', order)).json()) as { data: { premiereId: string } }
  const evening = findEvening(world, data.premiereId)
  const ticket = evening && ticketOf(evening, { userId })
  if (!evening || !ticket) throw new Error('no ticket')
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(request)
  return { world, evening, ticket, userId, network, asked, send }
}
