/*
 * Asks the server about a premiere, its tickets and the steps of entering, and returns each
 * outcome as a result that is either data or a failure with a kind. A call first checks its ids,
 * then sends, decodes, and compares the answer with what was asked. Anything that doesn't fit
 * becomes a `decode` failure, and anything thrown on the way is sorted by status, server code and
 * abort. The functions at the end do the same with the consumer's API client.
 */
import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { RequestClient } from '@/api/request-client'
import type { ApiRequestOptions } from '@/api/request-types'
import { decodeOrNull } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { writeLog } from '@/platform/log'
import {
  isSameTicket,
  type PremiereEntry,
  premiereEntrySchema,
  type PremierePublicDetail,
  type PremiereTicket,
  premiereTicketSchema,
  publicDetailSchema,
  type TicketCommandResult,
  ticketCommandSchema,
  type TicketLocator,
  type TicketOperation,
} from './tickets/entry-records'
import {
  isAbortedRequest,
  launchFailure,
  parseStrictId,
  parseStrictText,
  premierePath,
  type LaunchFailureKind,
  type LaunchResult,
} from './wire-rules'

interface Abortable {
  signal?: AbortSignal
}
type DetailRequest = Abortable & { premiereId: string }
type TicketRequest = TicketLocator & Abortable
/** The key stays the same until the command has succeeded, so that it takes effect once. */
type TicketCommand = TicketRequest & { idempotencyKey: string }

/**
 * The ids end up in a path, a query or a body, so they are checked before anything is built from
 * them.
 */
const isLocator = ({ premiereId, ticketId }: TicketLocator): boolean =>
  parseStrictId(premiereId) !== null && parseStrictId(ticketId) !== null
const isCommand = (command: TicketCommand): boolean =>
  isLocator(command) && parseStrictText(command.idempotencyKey) !== null

const refusedLocator = () => launchFailure('invalid', 'premiere_ticket_locator_invalid')

/** One key for all attempts: preparing the entry of a ticket twice is the same as once. */
export const premiereEntryKey = (premiereId: string, ticketId: string): string =>
  `premiere-entry:${premiereId}:${ticketId}`

/** The road of somebody with a ticket into a premiere. Nothing is kept between the calls. */
export function createPremiereEntryClient(client: Pick<RequestClient, 'request'>) {
  // The premiere is already in the path, so the body names only the ticket and the key. `options`
  // are spread last and would replace any field set here.
  function post(path: string, { ticketId, idempotencyKey, signal }: TicketCommand, options: ApiRequestOptions = {}) {
    const headers = { 'Content-Type': 'application/json' }
    const body = JSON.stringify({ ticketId, idempotencyKey })
    return client.request(path, { method: 'POST', headers, body, signal, ...options })
  }

  // Serves check-in and seating, which differ only in path and expected operation. A `decode`
  // failure here comes after the request was sent, so the server may have carried the command out;
  // repeating it with the same key is the way to find out.
  async function runTicketCommand(operation: TicketOperation, command: TicketCommand) {
    if (!isCommand(command)) return refusedLocator()
    return answer('premiere_ticket_command_decode_failed', async () => {
      const { data } = await post(premierePath(command.premiereId, `ticket/${COMMAND_PATHS[operation]}`), command)
      const result = decodeOrNull(ticketCommandSchema, data)
      // The receipt must name this operation and the ticket must be the one sent. A valid check-in
      // answer to a seat command therefore counts as unreadable.
      const isAsked = result?.commandReceipt.operation === operation && isSameTicket(result.ticket, command)
      return isAsked ? result : null
    })
  }

  return {
    async preparePremiereEntry(command: TicketCommand): Promise<LaunchResult<PremiereEntry>> {
      if (!isCommand(command)) return refusedLocator()
      return answer('premiere_entry_decode_failed', async () => {
        const { data } = await post(premierePath(command.premiereId, 'ticket/entry'), command, { responseMode: 'raw' })
        return ifSame(decodeOrNull(premiereEntrySchema, data), command)
      })
    },

    async fetchPremierePublicDetail(request: DetailRequest): Promise<LaunchResult<PremierePublicDetail>> {
      const { premiereId, signal } = request
      // No ticket is needed for this one, so only the premiere id is checked.
      if (parseStrictId(premiereId) === null) return launchFailure('invalid', 'premiere_id_invalid')
      return answer('premiere_detail_decode_failed', async () => {
        const { data } = await client.request(premierePath(premiereId, 'public-detail'), {
          responseMode: 'raw',
          signal,
        })
        const detail = decodeOrNull(publicDetailSchema, data)
        // Covers a failed decoding too: without a detail the left side is undefined and never
        // equals the id.
        return detail?.premiereId === premiereId ? detail : null
      })
    },

    async fetchPremiereTicket(request: TicketRequest): Promise<LaunchResult<PremiereTicket>> {
      if (!isLocator(request)) return refusedLocator()
      const { premiereId, ticketId, signal } = request
      return answer('premiere_ticket_decode_failed', async () => {
        const path = withQuery(premierePath(premiereId, 'ticket'), { ticketId })
        const { data, requestId, headers } = await client.request(path, { signal })
        const ticket = ifSame(decodeOrNull(premiereTicketSchema, data), request)
        // The id of the request becomes part of the ticket record. An answer without a usable one
        // is refused, even if its ticket is fine.
        const correlationId = parseStrictId(requestId)
        if (!ticket || correlationId === null) return null
        const inviterName = readInviterName(headers.get('X-Premiere-Inviter-Name'))
        // Spreading an empty name adds nothing, so `inviterName` is either a real name or not
        // there at all.
        return { ...ticket, correlationId, ...(inviterName && { inviterName }) }
      })
    },

    requestPremiereCheckIn: (command: TicketCommand): Promise<LaunchResult<TicketCommandResult>> =>
      runTicketCommand('check_in', command),
    requestPremiereSeat: (command: TicketCommand): Promise<LaunchResult<TicketCommandResult>> =>
      runTicketCommand('seat', command),
  }
}

/**
 * Operations are written with an underscore in receipts and with a hyphen in paths: `check_in` is
 * sent to `ticket/check-in`.
 */
const COMMAND_PATHS: Record<TicketOperation, string> = { check_in: 'check-in', seat: 'seat' }

const ifSame = <T extends TicketLocator>(found: T | null, wanted: TicketLocator): T | null =>
  found && isSameTicket(found, wanted) ? found : null

/** `ask` gives null for an answer that breaks a rule. */
async function answer<T>(unreadable: string, ask: () => Promise<T | null>): Promise<LaunchResult<T>> {
  // The `await` has to stay inside the `try`; returning the bare promise would let a rejected
  // request slip past the `catch`.
  try {
    const data = await ask()
    return data === null ? launchFailure('decode', unreadable) : { ok: true, data }
  } catch (error) {
    return failureOf(error)
  }
}

/**
 * With one of these codes the status no longer matters, so a 409 with `ticket_not_found` is told
 * as missing access.
 */
const NO_TICKET_CODES = ['ticket_access_unavailable', 'ticket_not_found', 'premiere_not_found']

/**
 * Access is judged before the abort, and whatever is neither ends as `network`, including errors
 * thrown while decoding. The status is added only when there is one, and
 * `isRetryableNetworkFailure` hands it on: 503 may be tried again, 409 not.
 */
function failureOf(error: unknown) {
  const { status, serverCode } = failureFacts(error)
  const tell = (kind: LaunchFailureKind, message: string) => ({
    ...launchFailure(kind, message),
    ...(typeof status === 'number' && { status }),
  })
  if (NO_TICKET_CODES.includes(String(serverCode)) || status === 403 || status === 404) {
    return tell('access', '暂无本场有效观礼票')
  }
  return isAbortedRequest(error)
    ? tell('aborted', 'premiere_request_aborted')
    : tell('network', 'premiere_request_failed')
}

/** A name that can't be read never costs the ticket. */
function readInviterName(header: string | null): string {
  if (!header) return ''
  try {
    // Throws on a broken sequence such as `%E5`, which is logged and then treated like a missing
    // header.
    return decodeURIComponent(header).trim()
  } catch {
    const source = 'features/launch/premiere-entry-api:198'
    writeLog({ level: 'warning', source, message: '[premiere-ticket] invalid inviter name header' })
    return ''
  }
}

/** Asking once more may help, and what is shown still holds. */
export const isRetryableNetworkFailure = (failure: { kind: string; status?: number }): boolean =>
  failure.kind === 'network' && isWorthRetrying(failure)

/**
 * Built anew for each call, so that the API client is the one that holds at that moment.
 */
const entryClient = () => createPremiereEntryClient(getConsumerApiClient())

export const preparePremiereEntry = (command: TicketCommand) => entryClient().preparePremiereEntry(command)
export const fetchPremierePublicDetail = (request: DetailRequest) => entryClient().fetchPremierePublicDetail(request)
export const fetchPremiereTicketRecord = (request: TicketRequest) => entryClient().fetchPremiereTicket(request)
export const submitPremiereCheckIn = (command: TicketCommand) => entryClient().requestPremiereCheckIn(command)
export const submitPremiereSeat = (command: TicketCommand) => entryClient().requestPremiereSeat(command)
