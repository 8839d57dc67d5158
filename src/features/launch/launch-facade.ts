/*
 * Joins calls of the apply, invite, post-event, entry and ticket modules in one frozen object.
 * Three of them need a ticket and go through `withTicket`, which passes a request on if it has a
 * `ticketId` key and otherwise resolves to a failure without calling the wrapped function; the
 * others are handed over unchanged. `requestLaunchApi` is the raw way to the server: its failures
 * reach the caller as rejections, not as a `Result`.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-types'
import type { Result } from '@/lib/result'
import { decodeCeremonySubmission } from './apply/ceremony-submission'
import { fetchDramaEligibility } from './apply/drama-eligibility'
import { decodeMyPremieresPage, fetchMyPremieres, fetchSupportLink } from './apply/my-premieres'
import {
  abortMediaUploadSession,
  fetchPremiereCeremonySubmission,
  fetchPremiereLockSnapshot,
  fetchPremiereSlots,
  issuePremiereSignature,
} from './apply/premiere-application-api'
import { fetchPremiereReservationContext, verifyPremiereSignature } from './invite/answering/invitation-checks'
import { requestSupportAssist, requestWatchReservation } from './invite/answering/invitee-actions'
import {
  decodeSupportAssistWireReceipt,
  decodeTicketCommandWireReceipt,
  decodeWatchReservationWireReceipt,
} from './invite/answering/wire-receipts'
import {
  createPostEventHttpAdapter,
  fetchPostEventPoster,
  fetchPostEventReport,
  recordPostEventPosterShare,
} from './post-event/post-event-api'
import {
  fetchPremierePublicDetail,
  fetchPremiereTicketRecord,
  preparePremiereEntry,
  submitPremiereCheckIn,
  submitPremiereSeat,
} from './premiere-entry-api'
import {
  fetchParticipantTicket,
  participate,
  requestParticipantCheckIn,
  requestParticipantOtp,
  requestParticipantSeat,
  requestTicketProof,
  verifyParticipantOtp,
} from './tickets/participant-client'
import type { LaunchFailureKind, LaunchResult } from './wire-rules'

/** Gives what the server says as it comes, and throws what the request client throws. */
async function requestLaunchApi(path: string, options: ApiRequestOptions = { method: 'GET' }): Promise<unknown> {
  // The client is looked up at each call, not held from module load. Only `data` is passed on,
  // typed as unknown, so the caller has to check its shape. An `options` argument replaces the GET
  // default as a whole and is not merged with it.
  return (await getConsumerApiClient().request(path, options)).data
}

/** Asks nothing for somebody who has no ticket, and says so. */
const withTicket =
  <Request extends { ticketId: string }, Data, Kind extends string>(
    ask: (request: Request) => Promise<LaunchResult<Data>>,
    kind: Kind,
    message: string,
  ) =>
  async (request: Request | Omit<Request, 'ticketId'>): Promise<Result<Data, LaunchFailureKind | Kind>> =>
    'ticketId' in request ? ask(request) : { ok: false, kind, message }

/**
 * Spread into `withTicket` as its `kind` and `message`, so the order counts. `as const` keeps it a
 * tuple of two, which can fill two fixed parameters; a plain string array could not. Reading a
 * ticket has the kind 'no_ticket' instead, by which a caller can tell a missing ticket from other
 * failures.
 */
const NOT_FROM_A_TICKET = ['failed', '请从首映礼详情重新进入检票'] as const

/** All that can be asked about premieres, for modules that load it only when they need it. */
export const launchFacade = Object.freeze({
  abortMediaUploadSession,
  createPostEventHttpAdapter,
  decodeCeremonySubmission,
  decodeMyPremieresPage,
  decodeSupportAssistWireReceipt,
  decodeTicketCommandWireReceipt,
  decodeWatchReservationWireReceipt,
  fetchDramaEligibility,
  fetchMyPremieres,
  fetchParticipantTicket,
  fetchPostEventPoster,
  fetchPostEventReport,
  fetchPremiereCeremonySubmission,
  fetchPremiereLockSnapshot,
  fetchPremierePublicDetail,
  fetchPremiereReservationContext,
  fetchPremiereSlots,
  fetchPremiereTicket: withTicket(fetchPremiereTicketRecord, 'no_ticket', '尚未持有本场首映礼票券'),
  fetchSupportLink,
  issuePremiereSignature,
  participate,
  preparePremiereEntry,
  recordPostEventPosterShare,
  requestLaunchApi,
  requestParticipantCheckIn,
  requestParticipantOtp,
  requestParticipantSeat,
  requestPremiereCheckIn: withTicket(submitPremiereCheckIn, ...NOT_FROM_A_TICKET),
  requestPremiereSeat: withTicket(submitPremiereSeat, ...NOT_FROM_A_TICKET),
  requestSupportAssist,
  requestTicketProof,
  requestWatchReservation,
  verifyParticipantOtp,
  verifyPremiereSignature,
})
