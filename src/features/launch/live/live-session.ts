import { sameCanonical } from '@/lib/canonical'
import { premiereStreamId } from './event-decode'
import type { CreatorAggregate, LivePermissions, LiveStage, PremiereLiveSnapshot } from './live-decode'
import { PREMIERE_STATES, type PremiereState } from '../wire-rules'
import type { ProgramMediaIdentity } from './media-source-decode'
import { hasMediaIdentity, type CurrentProgramItem, type ProgramItem } from './program-decode'
import { isPlayableItem, isStitchedItem } from './program-items'

export const PREMIERE_STATE_ORDER = Object.fromEntries(
  PREMIERE_STATES.map((state, place) => [state, place]),
) as Readonly<Record<PremiereState, number>>

export type LiveRole = 'viewer' | 'creator'

/** A speech that was announced while the state was read, and may be over in what was read last. */
export interface StageAdmission {
  itemId: string
  kind: 'opening' | 'curtain'
  stage: LiveStage
}

export interface ObservedSnapshot extends PremiereLiveSnapshot {
  stageAdmission?: StageAdmission
}

type FromSnapshot = Pick<
  ObservedSnapshot,
  | 'currentItem'
  | 'openingCopy'
  | 'programRevision'
  | 'creatorAvatarUrl'
  | 'stagePresentation'
  | 'stage'
  | 'stageAdmission'
  | 'screening'
>

/** A premiere as the server has confirmed it. Each change makes a new record. */
export interface LiveSessionState extends Readonly<FromSnapshot> {
  readonly premiereId: string
  /** Grows when snapshot and program were read together. */
  readonly authoritativeRefreshEpoch: number
  readonly requestedRole: LiveRole
  readonly role: LiveRole
  readonly serverState: PremiereState
  readonly snapshotRevision: string | null
  readonly projectionVersion: string | null
  readonly cursorScope: string | null
  readonly serverNow: string | null
  readonly effectiveStartAt: string | null
  readonly effectiveEndAt: string | null
  /** Of the last event that was heard. */
  readonly lastSequence: number
  readonly program: readonly ProgramItem[]
  readonly permissions: LivePermissions | null
  readonly connected: boolean
  readonly transport: 'sse' | 'polling' | null
  /** What the status line says; null when all is well. */
  readonly message: string | null
  /** The server has said no to whoever wanted to follow the premiere. */
  readonly isTurnedAway?: boolean
  readonly creatorAggregate?: CreatorAggregate
}

export function createLiveSessionState(premiereId: string, requestedRole: LiveRole = 'viewer'): LiveSessionState {
  return {
    premiereId,
    authoritativeRefreshEpoch: 0,
    requestedRole,
    role: 'viewer',
    serverState: 'booking',
    snapshotRevision: null,
    programRevision: 0,
    projectionVersion: null,
    cursorScope: null,
    serverNow: null,
    effectiveStartAt: null,
    effectiveEndAt: null,
    lastSequence: 0,
    program: [],
    currentItem: null,
    openingCopy: null,
    permissions: null,
    connected: false,
    transport: null,
    message: null,
  }
}

/** False for a snapshot of another premiere, and for one that is older than what stands. */
export function isAcceptableSnapshot(state: LiveSessionState, snapshot: PremiereLiveSnapshot): boolean {
  const { snapshotRevision, projectionVersion, cursorScope, programRevision } = snapshot
  if (snapshot.premiereId !== state.premiereId) return false
  if (![snapshotRevision, projectionVersion, cursorScope].every((text) => text.trim())) return false
  if (!Number.isSafeInteger(programRevision) || programRevision < state.programRevision) return false
  if (PREMIERE_STATE_ORDER[snapshot.state] < PREMIERE_STATE_ORDER[state.serverState]) return false
  const isEarlier = Date.parse(snapshot.serverNow) < Date.parse(state.serverNow ?? '')
  return programRevision > state.programRevision || !isEarlier
}

export function applyLiveSnapshot(state: LiveSessionState, snapshot: ObservedSnapshot): LiveSessionState {
  if (!isAcceptableSnapshot(state, snapshot)) return { ...state, message: '首映礼服务端快照无效或已过期' }
  const role = snapshot.permissions.role === 'creator' ? 'creator' : 'viewer'
  const lacksControl = state.requestedRole === 'creator' && role !== 'creator'
  return {
    ...state,
    role,
    serverState: snapshot.state,
    snapshotRevision: snapshot.snapshotRevision,
    programRevision: snapshot.programRevision,
    projectionVersion: snapshot.projectionVersion,
    cursorScope: snapshot.cursorScope,
    serverNow: snapshot.serverNow,
    effectiveStartAt: snapshot.effectiveStartAt,
    effectiveEndAt: snapshot.effectiveEndAt,
    currentItem: snapshot.currentItem,
    openingCopy: snapshot.openingCopy,
    creatorAvatarUrl: snapshot.creatorAvatarUrl,
    stagePresentation: snapshot.stagePresentation,
    stage: snapshot.stage,
    stageAdmission: snapshot.stageAdmission,
    screening: snapshot.screening,
    permissions: snapshot.permissions,
    creatorAggregate: role === 'creator' ? snapshot.creatorAggregate : undefined,
    connected: true,
    message: lacksControl ? '当前身份无主创控制权限' : null,
  }
}

export const withProgram = (state: LiveSessionState, program: readonly ProgramItem[]): LiveSessionState => ({
  ...state,
  program: [...program],
})

/** Whether nothing has changed between two reads but the time, the counters and who has just come. */
export function sameLiveSnapshot(earlier: PremiereLiveSnapshot, later: PremiereLiveSnapshot): boolean {
  return (
    sameCanonical(lastingPartOf(earlier), lastingPartOf(later)) &&
    Date.parse(later.serverNow) >= Date.parse(earlier.serverNow)
  )
}

function lastingPartOf(snapshot: PremiereLiveSnapshot) {
  const { premiereId, snapshotRevision, programRevision, projectionVersion, state, permissions } = snapshot
  const { effectiveStartAt, effectiveEndAt, currentItem } = snapshot
  return {
    premiereId,
    snapshotRevision,
    programRevision,
    projectionVersion,
    state,
    permissions,
    effectiveStartAt,
    effectiveEndAt,
    currentItem: currentItem && { ...currentItem, offsetSeconds: null },
  }
}

/** How long the clips of a drama take in a row, and when in it `item` begins: null unless it is one of them. */
export function clipsAround(item: CurrentProgramItem | null, program: readonly ProgramItem[]) {
  const clips = program.filter(({ type }) => type === 'episode_clip')
  const index = clips.findIndex(({ programItemId }) => programItemId === item?.programItemId)
  return { totalSeconds: secondsOf(clips), startSeconds: index < 0 ? null : secondsOf(clips.slice(0, index)) }
}

/** How far the clips of a drama have come, all in a row. */
export function episodeClipProgress(
  item: CurrentProgramItem | null,
  program: readonly ProgramItem[],
): { elapsedSeconds: number; totalSeconds: number } | undefined {
  const { totalSeconds, startSeconds } = clipsAround(item, program)
  if (!item || startSeconds === null || totalSeconds <= 0) return undefined
  return { elapsedSeconds: startSeconds + Math.min(item.durationSeconds, item.offsetSeconds), totalSeconds }
}

export const secondsOf = (items: readonly ProgramItem[]): number =>
  items.reduce((sum, { durationSeconds }) => sum + durationSeconds, 0)

/** Whether the whole program comes as one stream, not each item by itself. */
export const isStitchedProgram = (program: readonly ProgramItem[]): boolean =>
  program.length > 0 && program.every(({ type }) => isStitchedItem(type))

/** Names one film in one version; what is bound under another key is another film. */
export const playbackKeyOf = (film: ProgramMediaIdentity): string =>
  [film.premiereId, film.programItemId, film.mediaId, film.mediaGeneration, film.deliveryId].join('|')

export function filmOfItem(premiereId: string, item: ProgramItem): ProgramMediaIdentity | null {
  if (!hasMediaIdentity(item) || !isPlayableItem(item.type)) return null
  const { programItemId, mediaId, mediaGeneration, deliveryId } = item
  return { premiereId, programItemId, mediaId, mediaGeneration, deliveryId }
}

/** The one stream of a whole program; another program is another film. */
export const filmOfStream = ({ premiereId, programRevision }: LiveSessionState): ProgramMediaIdentity => ({
  premiereId,
  programItemId: 'stitched',
  mediaId: 'premiere-stitched',
  mediaGeneration: Math.max(1, programRevision),
  deliveryId: 'stitched',
})

/** What a read of events takes. */
export interface EventCursor {
  streamId: string
  cursorScope: string
  afterSequence: number
}

/** How far the events of a premiere have been heard. */
export interface RealtimeCursor {
  readonly premiereId: string
  readonly streamId: string
  readonly cursorScope: string
  readonly projectionVersion: string
  readonly lastSequence: number
}

export function createRealtimeCursor(
  place: Pick<RealtimeCursor, 'premiereId' | 'cursorScope' | 'projectionVersion'>,
  afterSequence = 0,
): RealtimeCursor {
  const { premiereId, cursorScope, projectionVersion } = place
  for (const [name, text] of Object.entries({ premiereId, cursorScope, projectionVersion })) {
    if (!text.trim()) throw new Error(`premiere realtime ${name} is required`)
  }
  if (!Number.isSafeInteger(afterSequence) || afterSequence < 0) {
    throw new Error('premiere realtime afterSequence must be a non-negative safe integer')
  }
  const streamId = premiereStreamId(premiereId)
  return { premiereId, streamId, cursorScope, projectionVersion, lastSequence: afterSequence }
}

export const eventCursorOf = ({ streamId, cursorScope, lastSequence }: RealtimeCursor): EventCursor => ({
  streamId,
  cursorScope,
  afterSequence: lastSequence,
})
