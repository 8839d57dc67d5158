/*
 * Carries out a tap on a ticket card, which ends at the premiere's detail page, in the lobby, in
 * the room or with a message. `run` settles by the card alone what needs no server; `enter` asks
 * for the entry as it is now and follows that answer, checking in or seating on the way. Helpers
 * leave the road by throwing `RoadEnd`, and `run` turns its text into `actionMessage`. After each
 * answer the same viewer must still be on the same page, or the tap ends silently.
 */
import { shallowRef } from 'vue'
import { captureProfileViewer } from '@/features/social/relations/profile-values'
import { expectPage, waysFromHere } from '@/platform/page-host'
import { openLaunchTarget } from '../launch-targets'
import { fetchPremiereTicketRecord, premiereEntryKey, preparePremiereEntry } from '../premiere-entry-api'
import type { PremiereEntry, PremiereTicket } from '../tickets/entry-records'
import { createPremiereIdCache } from '../tickets/participant-ids'
import type { LaunchResult } from '../wire-rules'
import { leaveLobbyHandoff } from './entry-handoffs'
import type { HubTicket } from './premiere-hub-records'
import { NO_TICKET, NOT_PREPARED } from './ticket-claim'
import { openTicketRoom, takeTicketStep, type TicketStep } from './ticket-road'

const LOBBY = '/pages/launch/conference-lobby'
const ROOM = '/pages/launch/conference-room'

/** Ends the road of a tap; the text is what people read, and without one nothing is said. */
class RoadEnd extends Error {}

/** What a tap on a ticket of the premiere tab does. `onTicketChanged` hears that the tickets on the phone are old. */
export function useTicketAction(onTicketChanged: () => void) {
  const actionMessage = shallowRef<string | null>(null)
  const pendingTicketId = shallowRef<string | null>(null)
  // Shared by the taps of this composable, so a step that is tried again gets the same cache as
  // the first try.
  const ids = createPremiereIdCache()

  async function run(ticket: HubTicket): Promise<void> {
    actionMessage.value = null
    const { premiereId, premiereState, entryAction, entryLabel } = ticket
    // Goes before the card's action: a cancelled premiere leads to its details even if the card
    // still says otherwise.
    const isOver = premiereState === 'ended' || premiereState === 'cancelled'
    if (isOver || entryAction === 'detail' || entryAction === 'replay') {
      await openLaunchTarget({ kind: 'premiere-drama-detail', premiereId })
      return
    }
    if (entryAction === 'unavailable') {
      actionMessage.value = entryLabel
      return
    }
    // One tap at a time may change tickets, whichever card it is on. Details and messages above
    // are not held up by it.
    if (pendingTicketId.value !== null) return
    pendingTicketId.value = ticket.ticketId
    // The code comes while the server is asked.
    expectPage(premiereState === 'scheduled' ? LOBBY : ROOM)
    try {
      await enter(ticket)
    } catch (end) {
      // Other errors are real failures and go on to the caller; `finally` still frees the cards.
      if (!(end instanceof RoadEnd)) throw end
      actionMessage.value = end.message || null
    } finally {
      pendingTicketId.value = null
    }
  }

  async function enter({ premiereId, ticketId }: HubTicket): Promise<void> {
    const isViewer = captureProfileViewer()
    if (!isViewer) throw new RoadEnd(NO_TICKET)
    const ways = waysFromHere()
    const isHere = () => isViewer() && ways.isHere()
    const visit = { premiereId, ticketId }

    async function expectAnswer<T>(
      asking: Promise<LaunchResult<T>>,
      otherwise: string,
      withoutAccess = otherwise,
    ): Promise<T> {
      const result = await asking
      // Comes before the result is looked at, so somebody who has left gets neither the next step
      // nor an error message.
      if (!isHere()) throw new RoadEnd()
      if (result.ok) return result.data
      throw new RoadEnd(result.kind === 'access' ? withoutAccess : otherwise)
    }

    // An answer without data counts as a failure too. The listener is told only after a step has
    // succeeded, and the fields that come back are laid over the ticket as it was.
    async function goOn(step: TicketStep, before: PremiereTicket, otherwise: string): Promise<PremiereTicket> {
      const stepped = await expectAnswer(takeTicketStep(step, { ...visit, ids }), otherwise)
      if (!stepped) throw new RoadEnd(otherwise)
      onTicketChanged()
      return { ...before, ...stepped }
    }

    const idempotencyKey = premiereEntryKey(premiereId, ticketId)
    const entry = await expectAnswer(preparePremiereEntry({ ...visit, idempotencyKey }), NOT_PREPARED, NO_TICKET)
    if (entry.entryAction !== 'check_in' && entry.entryAction !== 'enter') return tellChange(entry)
    let ticket = await expectAnswer(fetchPremiereTicketRecord(visit), NOT_PREPARED)
    const isCheckIn = entry.entryAction === 'check_in'
    // A ticket that is no longer 'issued' skips the step. This is how a second tap gets through
    // when the first check-in worked but its answer was lost.
    if (isCheckIn && ticket.state === 'issued') ticket = await goOn('check-in', ticket, '检票失败，请稍后重试')
    // Before the film begins, a ticket that is already checked in goes to the lobby as well.
    if (isCheckIn || entry.premiereState === 'scheduled') {
      // Left before the page opens, so that the lobby can find it as soon as it starts.
      leaveLobbyHandoff({ ...visit, ticket, phase: 'lobby', isCurrent: isViewer })
      const { ok } = await openLaunchTarget({ kind: 'conference-lobby', ...visit })
      if (ok) return
      throw new RoadEnd(NOT_PREPARED)
    }
    // Somebody who already has a seat goes straight back into the room.
    if (ticket.state !== 'seated') ticket = await goOn('seat', ticket, '落座失败，请稍后重试')
    const opening = await openTicketRoom({ ...visit, ticket, isCurrent: isViewer }, isHere)
    if (!opening.ok) throw new RoadEnd(opening.message ?? '')
  }

  /** The card was older than the premiere: it has ended, or was cancelled. */
  async function tellChange({ premiereId, entryAction, entryLabel, premiereState }: PremiereEntry): Promise<void> {
    onTicketChanged()
    const hasDetail = ['detail', 'replay'].includes(entryAction) || ['ended', 'cancelled'].includes(premiereState)
    // Caught in `run`: an entry that is 'unavailable' for a scheduled premiere shows its label as
    // the message.
    if (!hasDetail) throw new RoadEnd(entryLabel)
    await openLaunchTarget({ kind: 'premiere-drama-detail', premiereId })
  }

  return { actionMessage, pendingTicketId, runPremiereTicketAction: run }
}
