import { openPage } from '@/platform/page-host'
import { conferenceRoomUrl, type RoomVisit } from '../live/scenes'
import { submitPremiereCheckIn, submitPremiereSeat } from '../premiere-entry-api'
import type { TicketCommandResult, TicketLocator } from '../tickets/entry-records'
import type { ParticipantIdCache } from '../tickets/participant-ids'
import type { LaunchResult } from '../wire-rules'
import { dropPreloadedTheaterEntry, preloadPremiereTheater, type TicketVisit } from './entry-handoffs'

export type TicketStep = 'check-in' | 'seat'
type SteppedTicket = TicketCommandResult['ticket']

const STEPS = {
  'check-in': { submit: submitPremiereCheckIn, isDone: ({ state }: SteppedTicket) => state !== 'issued' },
  seat: { submit: submitPremiereSeat, isDone: ({ state }: SteppedTicket) => state === 'seated' },
} as const satisfies Record<TicketStep, object>

/** Takes a ticket one step on, under the same key until that has worked. Null: the answer shows that it hasn't. */
export async function takeTicketStep(
  step: TicketStep,
  { ids, ...visit }: TicketLocator & { ids: ParticipantIdCache; signal?: AbortSignal },
): Promise<LaunchResult<SteppedTicket | null>> {
  const { premiereId, ticketId } = visit
  const { submit, isDone } = STEPS[step]
  const result = await submit({ ...visit, idempotencyKey: ids.get(step, premiereId, ticketId) })
  if (!result.ok) return result
  const { ticket } = result.data
  if (!isDone(ticket)) return { ok: true, data: null }
  ids.clear(step, premiereId, ticketId)
  return { ok: true, data: ticket }
}

/** `message` is null when nobody waits for the room any more. `isLost`: the network may have been the reason. */
export type RoomOpening = { ok: true } | { ok: false; message: string | null; isLost: boolean }

/** Opens the room for a seated ticket, together with what it shows first. */
export async function openTicketRoom(
  visit: TicketVisit & Pick<RoomVisit, 'requestedRole' | 'fromProfile'>,
  isWanted: () => boolean,
): Promise<RoomOpening> {
  const refuse = (message: string | null, isLost = false): RoomOpening => ({ ok: false, message, isLost })
  const preload = await preloadPremiereTheater(visit)
  if (!isWanted()) {
    if (preload.ok) dropPreloadedTheaterEntry()
    return refuse(null)
  }
  if (!preload.ok) return refuse(preload.message, preload.isLost)
  const { premiereId, ticketId, requestedRole, fromProfile } = visit
  const url = conferenceRoomUrl(preload.scene, { premiereId, ticketId, requestedRole, fromProfile })
  if (url && (await openPage(url, {}, 'slide-in-right')).ok) return { ok: true }
  dropPreloadedTheaterEntry()
  return refuse(url ? '放映厅尚未准备好，请稍后重试' : '放映厅地址无效，请稍后重试')
}
