import { settleWithin } from '@/lib/settle-within'
import { createPremiereLiveRuntime } from '../live-runtime'
import { getPremiereLiveAdapter } from '../live/installed-adapter'
import type { LiveSessionState } from '../live/live-session'
import { CLOSED_REASONS, sceneForLiveState, type LiveScene } from '../live/scenes'
import type { PremiereTicket, TicketLocator } from '../tickets/entry-records'

export interface TicketVisit extends TicketLocator {
  readonly ticket: PremiereTicket
  /** Whether the person who came with the ticket is still signed in. */
  isCurrent(): boolean
}

/** What the room starts with instead of waiting for its first read. */
export interface PreloadedTheaterEntry extends TicketVisit {
  readonly liveState: LiveSessionState
}

/** Saves the lobby its first read of the ticket. */
export interface LobbyHandoff extends TicketVisit {
  /** Where the lobby opens. */
  readonly phase: 'lobby'
}

/** Hands one record from a page to the next one, once, and only to the one that it is meant for. */
function createHandoff<Entry extends TicketVisit>() {
  let held: Entry | null = null
  return {
    leave: (entry: Entry): void => void (held = entry),
    drop: (): void => void (held = null),
    take(premiereId: string, ticketId: string): Entry | null {
      if (held && !held.isCurrent()) held = null
      if (held?.premiereId !== premiereId || held.ticketId !== ticketId) return null
      const entry = held
      held = null
      return entry
    },
  }
}

const lobby = createHandoff<LobbyHandoff>()
export const leaveLobbyHandoff = lobby.leave
export const takeLobbyHandoff = lobby.take

const theater = createHandoff<PreloadedTheaterEntry>()
export const takePreloadedTheaterEntry = theater.take

let generation = 0

/** A preload that is still under way fails, too. */
export function dropPreloadedTheaterEntry(): void {
  generation += 1
  theater.drop()
}

const CONNECT_MS = 15_000
const VIEWER_CHANGED = '登录状态已变化，请重新进入'
const NOT_READY = '首映礼数据暂未准备好，请稍后重试'

export type TheaterPreload =
  | { ok: true; scene: LiveScene; entry: PreloadedTheaterEntry }
  | {
      ok: false
      message: string
      /** The premiere couldn't be asked, so the same may work later. */
      isLost: boolean
    }

const refuse = (message: string, isLost = false): TheaterPreload => ({ ok: false, message, isLost })

/** Reads once how the premiere stands, so that the room opens with its picture. Of several the newest counts. */
export async function preloadPremiereTheater(visit: TicketVisit): Promise<TheaterPreload> {
  dropPreloadedTheaterEntry()
  const own = generation
  const { premiereId, ticketId, ticket, isCurrent } = visit
  if (!isCurrent()) return refuse(VIEWER_CHANGED)
  const isItsTicket = ticket.premiereId === premiereId && ticket.ticketId === ticketId
  if (!isItsTicket || ticket.state !== 'seated') return refuse('票券尚未完成落座，请稍后重试')
  const liveState = await connectOnce(premiereId)
  if (own !== generation || !isCurrent()) return refuse(VIEWER_CHANGED)
  if (!liveState) return refuse(NOT_READY, true)
  const scene = sceneForLiveState(liveState)
  if (scene === 'unavailable' || liveState.premiereId !== premiereId) {
    const { connected, message, serverState, isTurnedAway } = liveState
    const reason = connected ? CLOSED_REASONS[serverState] : message
    return refuse(reason || '放映厅尚未准备好，请稍后重试', !connected && !isTurnedAway)
  }
  const entry = { premiereId, ticketId, ticket, isCurrent, liveState }
  // Authors read their own state in the room.
  if (scene !== 'creator-ready' && scene !== 'live-creator') theater.leave(entry)
  return { ok: true, scene, entry }
}

async function connectOnce(premiereId: string): Promise<LiveSessionState | null> {
  const adapter = getPremiereLiveAdapter()
  if (!adapter) return null
  const runtime = createPremiereLiveRuntime(adapter)
  try {
    const connecting = runtime.connect({ premiereId, requestedRole: 'viewer' })
    return await settleWithin(connecting, CONNECT_MS, () => new Error('premiere_theater_preload_timeout'))
  } catch {
    return null
  } finally {
    runtime.dispose()
  }
}
