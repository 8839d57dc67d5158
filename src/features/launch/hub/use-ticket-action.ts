import { shallowRef } from 'vue'
import { captureProfileViewer } from '@/features/social/relations/profile-values'
import { expectPage, openPage, topPage } from '@/platform/page-host'
import { openLaunchTarget } from '../launch-targets'
import { conferenceRoomUrl } from '../live/scenes'
import {
  fetchPremiereTicketRecord,
  premiereEntryKey,
  preparePremiereEntry,
  submitPremiereCheckIn,
  submitPremiereSeat,
} from '../premiere-entry-api'
import type { PremiereEntry, PremiereTicket, TicketCommandResult } from '../tickets/entry-records'
import { createPremiereIdCache } from '../tickets/participant-ids'
import type { LaunchResult } from '../wire-rules'
import { dropPreloadedTheaterEntry, leaveLobbyHandoff, preloadPremiereTheater } from './entry-handoffs'
import type { HubTicket } from './premiere-hub-records'
import { NO_TICKET, NOT_PREPARED } from './ticket-claim'

const LOBBY = '/pages/launch/conference-lobby'
const ROOM = '/pages/launch/conference-room'

/** Ends the road of a tap; the text is what people read, and without one nothing is said. */
class RoadEnd extends Error {}

/** What a tap on a ticket of the premiere tab does. `onTicketChanged` hears that the tickets on the phone are old. */
export function useTicketAction(onTicketChanged: () => void) {
  const actionMessage = shallowRef<string | null>(null)
  const pendingTicketId = shallowRef<string | null>(null)
  const ids = createPremiereIdCache()

  async function run(ticket: HubTicket): Promise<void> {
    actionMessage.value = null
    const { premiereId, premiereState, entryAction, entryLabel } = ticket
    const isOver = premiereState === 'ended' || premiereState === 'cancelled'
    if (isOver || entryAction === 'detail' || entryAction === 'replay') {
      await openLaunchTarget({ kind: 'premiere-drama-detail', premiereId })
      return
    }
    if (entryAction === 'unavailable') {
      actionMessage.value = entryLabel
      return
    }
    if (pendingTicketId.value !== null) return
    pendingTicketId.value = ticket.ticketId
    // The code comes while the server is asked.
    expectPage(premiereState === 'scheduled' ? LOBBY : ROOM)
    try {
      await enter(ticket)
    } catch (end) {
      if (!(end instanceof RoadEnd)) throw end
      actionMessage.value = end.message || null
    } finally {
      pendingTicketId.value = null
    }
  }

  async function enter({ premiereId, ticketId }: HubTicket): Promise<void> {
    const isViewer = captureProfileViewer()
    if (!isViewer) throw new RoadEnd(NO_TICKET)
    const from = topPage()?.id
    /** Somebody who has gone to another page isn't called back; a hidden app still counts. */
    const isHere = () => isViewer() && topPage()?.id === from
    const visit = { premiereId, ticketId }

    async function expectAnswer<T>(
      asking: Promise<LaunchResult<T>>,
      otherwise: string,
      withoutAccess = otherwise,
    ): Promise<T> {
      const result = await asking
      if (!isHere()) throw new RoadEnd()
      if (result.ok) return result.data
      throw new RoadEnd(result.kind === 'access' ? withoutAccess : otherwise)
    }

    async function command(
      flow: 'check-in' | 'seat',
      before: PremiereTicket,
      otherwise: string,
    ): Promise<PremiereTicket> {
      const submit: (order: typeof visit & { idempotencyKey: string }) => Promise<LaunchResult<TicketCommandResult>> =
        flow === 'seat' ? submitPremiereSeat : submitPremiereCheckIn
      const idempotencyKey = ids.get(flow, premiereId, ticketId)
      const { ticket } = await expectAnswer(submit({ ...visit, idempotencyKey }), otherwise)
      const hasWorked = flow === 'seat' ? ticket.state === 'seated' : ticket.state !== 'issued'
      if (!hasWorked) throw new RoadEnd(otherwise)
      ids.clear(flow, premiereId, ticketId)
      onTicketChanged()
      return { ...before, ...ticket }
    }

    const idempotencyKey = premiereEntryKey(premiereId, ticketId)
    const entry = await expectAnswer(preparePremiereEntry({ ...visit, idempotencyKey }), NOT_PREPARED, NO_TICKET)
    if (entry.entryAction !== 'check_in' && entry.entryAction !== 'enter') return tellChange(entry)
    let ticket = await expectAnswer(fetchPremiereTicketRecord(visit), NOT_PREPARED)
    const isCheckIn = entry.entryAction === 'check_in'
    if (isCheckIn && ticket.state === 'issued') ticket = await command('check-in', ticket, '检票失败，请稍后重试')
    if (isCheckIn || entry.premiereState === 'scheduled') {
      leaveLobbyHandoff({ ...visit, ticket, phase: 'lobby', isCurrent: isViewer })
      const { ok } = await openLaunchTarget({ kind: 'conference-lobby', ...visit })
      if (ok) return
      throw new RoadEnd(NOT_PREPARED)
    }
    if (ticket.state !== 'seated') ticket = await command('seat', ticket, '落座失败，请稍后重试')
    const preload = await preloadPremiereTheater({ ...visit, ticket, isCurrent: isViewer })
    if (!isHere()) {
      dropPreloadedTheaterEntry()
      throw new RoadEnd()
    }
    if (!preload.ok) throw new RoadEnd(preload.message)
    const url = conferenceRoomUrl(preload.scene, visit)
    if (url && (await openPage(url, {}, 'slide-in-right')).ok) return
    dropPreloadedTheaterEntry()
    throw new RoadEnd(url ? '放映厅尚未准备好，请稍后重试' : '放映厅地址无效，请稍后重试')
  }

  /** The card was older than the premiere: it has ended, or was cancelled. */
  async function tellChange({ premiereId, entryAction, entryLabel, premiereState }: PremiereEntry): Promise<void> {
    onTicketChanged()
    const hasDetail = ['detail', 'replay'].includes(entryAction) || ['ended', 'cancelled'].includes(premiereState)
    if (!hasDetail) throw new RoadEnd(entryLabel)
    await openLaunchTarget({ kind: 'premiere-drama-detail', premiereId })
  }

  return { actionMessage, pendingTicketId, runPremiereTicketAction: run }
}
