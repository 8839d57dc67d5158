import type { ShallowRef } from 'vue'
import { pause } from '@/lib/pause'
import { monotonicNowMs, serverNowMs } from '@/platform/clock'
import { topPage } from '@/platform/page-host'
import { dropPreloadedTheaterEntry } from '../hub/entry-handoffs'
import { openTicketRoom, takeTicketStep } from '../hub/ticket-road'
import { fetchPremiereTicketRecord, isRetryableNetworkFailure } from '../premiere-entry-api'
import type { TicketLocator } from '../tickets/entry-records'
import type { ParticipantIdCache } from '../tickets/participant-ids'
import { NO_NETWORK, type launchFailure } from '../wire-rules'
import type { LobbyOpening } from './opening'
import { firstLobbyFacts, hasGoneBack, isIn, nextAsk, takeTicket, type LobbyAsk, type LobbyFacts } from './phases'

export interface LobbyVisit extends TicketLocator {
  readonly fromProfile: boolean
  /** Whether the person who came is still the one who is signed in. */
  isViewer(): boolean
}

interface LobbyEntryOptions {
  visit: LobbyVisit
  facts: ShallowRef<LobbyFacts>
  ids: ParticipantIdCache
  opening: Pick<LobbyOpening, 'state' | 'setActive'>
}

type LaunchFailure = ReturnType<typeof launchFailure> & { status?: number }
/** What an answer makes of the facts, which may have changed since it was asked for. */
type Outcome = (facts: LobbyFacts) => LobbyFacts

const ASK_AGAIN_MS = 3000
const LONGEST_RETURN_MS = 1000
/** A timer that is set for longer goes off at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** Friends often take part with one number, and are signed in with another. */
const ANOTHER_NUMBER = '若用其他手机号领的票，请用那个手机号登录后入场'

export const blockedWith = (message: string): LobbyFacts => ({ ...firstLobbyFacts(), notBeforeMs: Infinity, message })

/** Only another visit helps. */
export const isEntryBlocked = ({ notBeforeMs }: LobbyFacts): boolean => notBeforeMs === Infinity

/** Nobody knows whether it has worked, so that the same may be asked again. */
const isUnanswered = (failure: LaunchFailure): boolean =>
  failure.kind === 'decode' || failure.kind === 'aborted' || isRetryableNetworkFailure(failure)

const waitingFor = ({ kind, status }: LaunchFailure, otherwise: string): string =>
  kind === 'network' && status === undefined ? NO_NETWORK : otherwise

/** Failures carry codes, too; people read only sentences. */
const readable = ({ message }: LaunchFailure, otherwise: string): string =>
  /[一-鿿]/.test(message) ? message : otherwise

const askLater = (message: string, ms = ASK_AGAIN_MS): Outcome => {
  const notBeforeMs = monotonicNowMs() + ms
  return (facts) => ({ ...facts, notBeforeMs, message })
}

export type LobbyEntry = ReturnType<typeof createLobbyEntry>

/** Asks the server one question at a time, always the one that the facts call for. */
export function createLobbyEntry({ visit, facts, ids, opening }: LobbyEntryOptions) {
  const { premiereId, ticketId, isViewer } = visit
  let running: { ask: LobbyAsk; stop: AbortController; done: Promise<void> } | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let isAwake = true
  /** The page on which the wish to go in was made. */
  let hallId: number | undefined
  let isOver = false

  /** Nobody is carried off from another page that they have opened meanwhile. A hidden app still counts. */
  const isOnTop = (): boolean => topPage()?.id === hallId

  async function askTicket(signal: AbortSignal): Promise<Outcome> {
    const result = await fetchPremiereTicketRecord({ premiereId, ticketId, signal })
    if (!result.ok) {
      if (isUnanswered(result)) {
        const isHeld = isIn(facts.value.ticket)
        return askLater(waitingFor(result, isHeld ? '票券暂时无法刷新，请稍后重试' : '票券准备失败，请稍后重试'))
      }
      const isSignedOut = result.status === 401
      const text = isSignedOut ? '登录状态已失效，请重新进入' : readable(result, '票券准备失败，请稍后重试')
      return () => blockedWith(result.kind === 'access' ? `${text}。${ANOTHER_NUMBER}` : text)
    }
    const ticket = result.data
    return (now) => {
      if (now.ticket && ticket.revision < now.ticket.revision) return { ...now, doubt: false }
      if (hasGoneBack(now.ticket, ticket)) return blockedWith('票券检票状态已失效，请重新进入')
      return takeTicket(now, ticket)
    }
  }

  async function checkIn(signal: AbortSignal): Promise<Outcome> {
    const sentAtMs = monotonicNowMs()
    const opensAtMs = Date.parse(facts.value.ticket?.opensAt ?? '')
    const result = await takeTicketStep('check-in', { premiereId, ticketId, ids, signal })
    if (result.ok) {
      const { data: ticket } = result
      if (!ticket) return askLater('检票失败，请稍后重试')
      return (now) => (now.ticket ? takeTicket(now, { ...now.ticket, ...ticket }, true) : now)
    }
    if (isUnanswered(result)) return askLater(waitingFor(result, '检票失败，请稍后重试'))
    // Nobody knows why yet.
    if (opening.state.value === null) return askLater(readable(result, '检票失败，请稍后重试'))
    const earlyMs = opensAtMs - (serverNowMs() - (monotonicNowMs() - sentAtMs))
    if (earlyMs > 0) return askLater('还没到检票时间，到点会自动为你检票', earlyMs)
    return refusedWith(readable(result, '检票失败，请稍后重试'))
  }

  async function seat(signal: AbortSignal): Promise<Outcome> {
    const result = await takeTicketStep('seat', { premiereId, ticketId, ids, signal })
    if (result.ok) {
      const { data: ticket } = result
      if (!ticket) return (now) => ({ ...now, wantsIn: false, message: '落座结果不匹配' })
      return (now) => (now.ticket ? takeTicket(now, { ...now.ticket, ...ticket }) : now)
    }
    if (isUnanswered(result)) return askLater(waitingFor(result, '落座失败，请稍后重试'))
    return refusedWith(readable(result, '落座失败，请稍后重试'))
  }

  /** The ticket knows better: it may have been used on another phone. */
  function refusedWith(message: string): Outcome {
    return (now) => ({ ...now, wantsIn: false, refused: true, doubt: true, notBeforeMs: 0, message })
  }

  async function openRoom(): Promise<Outcome> {
    const stayWith =
      (message: string | null): Outcome =>
      (now) => ({ ...now, wantsIn: false, message })
    const { ticket } = facts.value
    if (!ticket) return stayWith(null)
    const { fromProfile } = visit
    const requestedRole = fromProfile ? 'viewer' : undefined
    const seated = { premiereId, ticketId, ticket, fromProfile, requestedRole, isCurrent: isViewer }
    const opening = await openTicketRoom(seated, () => !isOver && isOnTop())
    if (opening.ok) return stayWith(null)
    // The wish stands until somebody is back in the hall.
    if (!isOnTop()) return (now) => now
    return opening.isLost ? askLater(NO_NETWORK) : stayWith(opening.message)
  }

  const questions: Record<LobbyAsk, (signal: AbortSignal) => Promise<Outcome>> = {
    ticket: askTicket,
    'check-in': checkIn,
    seat,
    room: openRoom,
  }

  function decide(): void {
    clearTimeout(timer)
    const next = isOver ? null : nextAsk(facts.value)
    const isWish = next?.ask === 'seat' || next?.ask === 'room'
    if (next?.ask === 'room' && !isOnTop()) return
    if (!next || (running && !(isWish && running.ask === 'ticket')) || !(isAwake || isWish)) return
    // A wish doesn't wait for a read.
    running?.stop.abort()
    const waitMs = next.atMs - monotonicNowMs()
    if (waitMs <= 0) start(next.ask)
    else if (Number.isFinite(waitMs)) timer = setTimeout(decide, Math.min(waitMs, LONGEST_TIMER_MS))
  }

  function start(ask: LobbyAsk): void {
    const stop = new AbortController()
    const own = { ask, stop, done: Promise.resolve() }
    running = own
    own.done = questions[ask](stop.signal).then((outcome) => {
      if (isOver || running !== own) return
      running = null
      facts.value = isViewer() ? outcome(facts.value) : blockedWith('登录状态已变化，请重新进入')
      if (isEntryBlocked(facts.value)) opening.setActive(false)
      decide()
    })
  }

  function change(changes: Partial<LobbyFacts>): void {
    facts.value = { ...facts.value, ...changes }
    decide()
  }

  return {
    start: decide,
    wish(): void {
      hallId = topPage()?.id
      change({ wantsIn: true, refused: false, notBeforeMs: 0, message: null })
    },
    /** Nothing is asked while nobody looks, but a wish goes on. */
    sleep(): void {
      isAwake = false
      clearTimeout(timer)
    },
    /** Reads the ticket anew, and lets people wait for it for a moment at most. */
    async wake(): Promise<void> {
      isAwake = true
      change({ doubt: true, refused: false, notBeforeMs: 0 })
      const timeUp = pause(LONGEST_RETURN_MS)
      await Promise.race([running?.done, timeUp])
    },
    end(): void {
      isOver = true
      clearTimeout(timer)
      running?.stop.abort()
      if (running?.ask === 'room') dropPreloadedTheaterEntry()
    },
  }
}
