import { getConsumerApiClient } from '@/api/consumer-auth'
import { withQuery } from '@/lib/query'
import { isAbortedRequest, launchFailure, type LaunchResult } from '../wire-rules'
import {
  decodePremiereHub,
  hubCursorSchema,
  type HubCursor,
  type PremiereHub,
  type TicketTab,
} from './premiere-hub-records'
import * as v from 'valibot'

interface PremiereHubRequest extends Partial<HubCursor> {
  limit?: number
  /** "auto" leaves it to the server. */
  ticketTab?: TicketTab | 'auto'
  signal?: AbortSignal
}

const MOST_TICKETS = 50

/** All that the premiere tab lists for the signed-in person. */
export async function fetchPremiereHub(request: PremiereHubRequest = {}): Promise<LaunchResult<PremiereHub>> {
  const { limit = 20, afterStartsAt, afterPremiereId, ticketTab, signal } = request
  if (!Number.isInteger(limit) || limit < 1 || limit > MOST_TICKETS)
    return launchFailure('invalid', 'hub_limit_invalid')
  const isFirstPage = afterStartsAt === undefined && afterPremiereId === undefined
  if (!isFirstPage && !v.is(hubCursorSchema, { afterStartsAt, afterPremiereId })) {
    return launchFailure('invalid', 'hub_cursor_invalid')
  }
  try {
    const path = withQuery('/api/v1/premiere-hub', { limit, afterStartsAt, afterPremiereId, ticketTab })
    const hub = decodePremiereHub((await getConsumerApiClient().request(path, { responseMode: 'raw', signal })).data)
    return hub ? { ok: true, data: hub } : launchFailure('decode', 'hub_decode_failed')
  } catch (error) {
    return toHubFailure(error)
  }
}

export function toHubFailure(error: unknown) {
  const message = error instanceof Error ? error.message : ''
  return launchFailure(isAbortedRequest(error) ? 'aborted' : 'network', message || 'hub_request_failed')
}
