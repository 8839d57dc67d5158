import { randomUUID } from 'node:crypto'
import type { realtimeEventSchema } from '@/features/launch/live/event-decode'
import type { ProofScope } from '@/features/launch/tickets/participant-records'
import type { PremiereState, TicketState } from '@/features/launch/wire-rules'
import type { programItemSchema } from '@/features/launch/live/program-decode'
import { createListeners, type Listeners } from '@/lib/listeners'
import { premiereFilmOf } from '../catalogue/videos'
import type { Drama } from '../catalogue/work'
import { ownerIdOf } from '../catalogue/works'
import type { EventStream } from '../event-streams'
import { PIECE_SECONDS } from '../films/films'
import { writePlaylist } from '../films/playlist'
import { signMediaAddress } from '../media-addresses'
import { Refusal, type Reply } from '../replies'
import type { Call } from '../router'
import type { World } from '../world'
import {
  makeSpeeches,
  secondsToHold,
  type Speech,
  type SpeechKind,
  type SpeechName,
  type SpeechWords,
} from './speeches'

/** `stage`: speeches beside one stream of clips; `stitched`: one stream with all; `items`: a film for each item. */
export type EveningKind = 'stage' | 'stitched' | 'items'

export type EveningItem = Reply<typeof programItemSchema>

export interface Ticket {
  ticketId: string
  userId: string
  number: number
  source: 'assist' | 'reservation'
  state: TicketState
  issuedAtMs: number
  checkedInAtMs?: number
  seatedAtMs?: number
  revision: number
}

export interface Proof {
  participantId: string
  name: string
  scope: ProofScope
  expiresAtMs: number
}

/** What has to come true before a premiere takes place: so many people who support it, until then. */
export interface Gathering {
  threshold: number
  deadlineAtMs: number
  /** Its author has changed their mind. */
  isCalledOff?: true
}

/** What its author has asked for. */
export interface Application {
  slotId: string
  appliedAtMs: number
  words: SpeechWords
  /** Null: the platform's own voice speaks. */
  sampleAssetId: string | null
}

export interface Evening {
  premiereId: string
  kind: EveningKind
  title: string
  drama: Drama
  ownerId: string
  startsAtMs: number
  items: EveningItem[]
  programRevision: number
  /** Grows when the server was restarted: readers of events have to begin anew. */
  scope: number
  events: Reply<typeof realtimeEventSchema>[]
  listeners: Listeners
  speeches: Record<SpeechName, Speech>
  speechKind: SpeechKind
  /** The first answer to each thing that was sent here, by who sent it under which id. */
  answers: Map<string, object>
  /** Who has pressed "moved". */
  moved: Set<string>
  /** What an audience sends by itself. */
  crowd?: ReturnType<typeof setInterval>
  /** Without it, an evening takes place in any case. */
  gathering?: Gathering
  application?: Application
  /** How far everybody's ticket is when the evening begins. */
  firstTicketState: TicketState | 'none'
  /** By their holders. */
  tickets: Map<string, Ticket>
  /** Who has shown a phone number, by what they were given for it. */
  proofs: Map<string, Proof>
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
export function eveningsOf(world: World): Map<string, Evening> {
  const holder: World & { evenings?: Map<string, Evening> } = world
  return (holder.evenings ??= new Map())
}

export const findEvening = (world: World, premiereId = ''): Evening | undefined => eveningsOf(world).get(premiereId)

export function requireEvening({ world, params }: Pick<Call, 'world' | 'params'>): Evening {
  const evening = findEvening(world, params.premiereId)
  if (!evening) throw new Refusal(404, 'premiere_not_found')
  return evening
}

export const isoTime = (ms: number): string => new Date(ms).toISOString()

/** Speeches last as long as their words, at every pace. */
type Plan = readonly (readonly [type: string, seconds: number | 'opening' | 'curtain'])[]
const PLANS: Record<EveningKind, Plan> = {
  stage: [
    ['opening_ceremony', 'opening'],
    ['episode_clip', 48],
    ['episode_clip', 40],
    ['credits', 12],
    ['curtain_call', 'curtain'],
  ],
  stitched: [
    ['opening_voice', 12],
    ['episode_clip', 48],
    ['episode_clip', 32],
    ['curtain_voice', 12],
  ],
  items: [
    ['opening_ad', 12],
    ['promo', 16],
    ['episode_clip', 28],
    ['interview_audio', 16],
    ['episode_clip', 28],
    ['credits', 12],
  ],
}
const WITHOUT_FILM = ['opening_ceremony', 'credits', 'curtain_call']

/** A premiere has an id of its own each time, since the app takes no state back. */
export function beginEvening(
  world: World,
  begin: Pick<
    Evening,
    'drama' | 'kind' | 'speechKind' | 'startsAtMs' | 'firstTicketState' | 'gathering' | 'application'
  > & { pace: number; premiereId?: string },
): Evening {
  const { drama, kind, speechKind, startsAtMs, firstTicketState, gathering, application, pace } = begin
  const speeches = makeSpeeches(world, speechKind, application?.words)
  /** The stream is made of whole pieces. */
  const paced = (seconds: Plan[number][1]): number =>
    typeof seconds === 'number'
      ? Math.max(1, Math.round((seconds * pace) / PIECE_SECONDS)) * PIECE_SECONDS
      : secondsToHold(seconds, speeches[seconds])
  const { premiereId = `${drama.releaseId}-${kind}-${startsAtMs}` } = begin
  const evening: Evening = {
    premiereId,
    kind,
    drama,
    speeches,
    speechKind,
    startsAtMs,
    firstTicketState,
    gathering,
    application,
    title: drama.title,
    ownerId: ownerIdOf(drama),
    items: PLANS[kind].map(([type, seconds], index) => planItem(drama, type, index, paced(seconds))),
    programRevision: 1,
    scope: 1,
    events: [],
    listeners: createListeners(),
    answers: new Map(),
    moved: new Set(),
    tickets: new Map(),
    proofs: new Map(),
  }
  eveningsOf(world).set(premiereId, evening)
  return evening
}

function planItem(drama: Drama, type: string, index: number, durationSeconds: number): EveningItem {
  const item = { programItemId: `item-${index + 1}`, type, durationSeconds, sequence: index + 1, revision: 1 }
  if (WITHOUT_FILM.includes(type)) return item
  return { ...item, mediaId: `${drama.releaseId}-e${index + 1}`, mediaGeneration: 1, deliveryId: 'delivery-1' }
}

interface Row {
  item: EveningItem
  startMs: number
  endMs: number
}

export function rowsOf({ items, startsAtMs }: Evening): Row[] {
  let endMs = startsAtMs
  return items.map((item) => {
    const startMs = endMs
    endMs += item.durationSeconds * 1000
    return { item, startMs, endMs }
  })
}

/** Of everybody but the author, who comes in any case and is nobody's audience. */
export const ticketsOfGuests = ({ tickets, ownerId }: Pick<Evening, 'tickets' | 'ownerId'>): Ticket[] =>
  [...tickets.values()].filter(({ userId }) => userId !== ownerId)

/** It counts persons: several phones or requests of one count once. */
export const supporterCountOf = (evening: Evening): number =>
  ticketsOfGuests(evening).filter(({ source }) => source === 'assist').length

/** Who will come without having supported it. */
export const reservationCountOf = (evening: Evening): number =>
  ticketsOfGuests(evening).filter(({ source }) => source === 'reservation').length

/** How far an evening has come. */
export function placeAt(evening: Evening, nowMs: number) {
  const rows = rowsOf(evening)
  const endsAtMs = rows.at(-1)?.endMs ?? evening.startsAtMs
  const { gathering } = evening
  if (gathering?.isCalledOff) return { state: 'cancelled' as const, row: undefined, endsAtMs, nextChangeMs: null }
  if (gathering && supporterCountOf(evening) < gathering.threshold) {
    const isOpen = nowMs < gathering.deadlineAtMs
    const state: PremiereState = isOpen ? 'booking' : 'cancelled'
    return { state, row: undefined, endsAtMs, nextChangeMs: isOpen ? gathering.deadlineAtMs : null }
  }
  const hasBegun = nowMs >= evening.startsAtMs
  const row = hasBegun ? rows.find(({ endMs }) => nowMs < endMs) : undefined
  const state: PremiereState = row ? 'live' : hasBegun ? 'ended' : 'scheduled'
  return { state, row, endsAtMs, nextChangeMs: row?.endMs ?? (hasBegun ? null : evening.startsAtMs) }
}

/** On a stage the author's thanks stay for late guests. */
export function rowToShow(evening: Evening, nowMs: number): Row | undefined {
  const { state, row } = placeAt(evening, nowMs)
  return state === 'ended' && evening.kind === 'stage' ? rowsOf(evening).at(-1) : row
}

/** A reader with the scope of before a restart hears nothing more. */
export function premiereStream(world: World, premiereId: string, scope: string | null): EventStream | undefined {
  const evening = findEvening(world, premiereId)
  const read = () => (evening && scope === scopeOf(evening) ? evening.events : [])
  return evening && { read, listeners: evening.listeners }
}

export const scopeOf = ({ scope }: Evening): string => `scope-${scope}`

export function addEvent(evening: Evening, kind: string, payload: Record<string, unknown>) {
  const { premiereId, events, listeners } = evening
  const event = { eventId: randomUUID(), sequence: events.length + 1, kind }
  events.push({ ...event, premiereId, projectionVersion: projectionOf(evening), payload })
  listeners.tell()
  return event
}

export const projectionOf = ({ premiereId }: Evening): string => `${premiereId}-projection-1`

/** It lists the piece that is running and grows with the clock; nobody can see further. */
export function writeEveningPlaylist(evening: Evening, nowMs: number, fromStart = false): string {
  const rows = rowsOf(evening).filter(({ item }) => evening.kind !== 'stage' || item.type === 'episode_clip')
  const passedMs = rows.reduce(
    (sum, row) => sum + Math.min(Math.max(0, nowMs - row.startMs), row.endMs - row.startMs),
    0,
  )
  const totalSeconds = rows.reduce((sum, { item }) => sum + item.durationSeconds, 0)
  const isOver = nowMs >= (rows.at(-1)?.endMs ?? 0)
  const pieces = isOver ? totalSeconds / PIECE_SECONDS : passedMs && Math.floor(passedMs / 1000 / PIECE_SECONDS) + 1
  const untilMs = evening.startsAtMs + 24 * 3_600_000
  return writePlaylist({ pieces, type: 'EVENT', isOver, fromStart }, (file) =>
    signMediaAddress(`/videos/${premiereFilmOf(evening.drama).mediaId}/720p/${file}`, untilMs),
  )
}
