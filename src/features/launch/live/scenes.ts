/*
 * Turns what the server tells of a premiere into the scene to show, and a scene into the address
 * of its room. A live session that isn't connected counts as `unavailable` whatever its last state
 * was; a connected one is judged by its server state, then by the type of its current item.
 * `unavailable` is also the answer for which no room address is made.
 */
import { withQuery } from '@/lib/query'
import type { PremiereState } from '../wire-rules'
import type { LiveSessionState } from './live-session'
import type { CurrentProgramItem } from './program-decode'
import { itemSceneOf, type ItemScene } from './program-items'

export type LiveScene = 'theater' | 'creator-ready' | ItemScene | 'live-creator' | 'unavailable'

/** The opening ceremony has no page of its own: it is held in the room. */
export const PREMIERE_SCENE_PAGES = {
  theater: '/pages/launch/conference-theater',
  'creator-ready': '/pages/launch/conference-creator-ready',
  'pre-ad': '/pages/launch/conference-pre-ad',
  'live-viewer': '/pages/launch/conference-live',
  'live-creator': '/pages/launch/conference-live-creator',
  credits: '/pages/launch/conference-credits',
  curtain: '/pages/launch/conference-curtain-call',
} as const satisfies Partial<Record<LiveScene, string>>

export function sceneForServerState(
  serverState: PremiereState,
  currentItem: Pick<CurrentProgramItem, 'type'> | null,
  hasStage = false,
): LiveScene {
  // The states before and after the screening are settled first, as they need no current item.
  // While it is `live`, a null item gives `unavailable`, and so does an item type for which
  // `itemSceneOf` has no scene.
  if (serverState === 'scheduled') return 'theater'
  if (serverState === 'ended') return 'curtain'
  if (serverState !== 'live' || !currentItem) return 'unavailable'
  return itemSceneOf(currentItem.type, hasStage) ?? 'unavailable'
}

export const sceneForLiveState = (state: LiveSessionState): LiveScene =>
  state.connected ? sceneForServerState(state.serverState, state.currentItem, state.stagePresentation) : 'unavailable'

/** Why there is no room. */
export const CLOSED_REASONS: Partial<Record<PremiereState, string>> = {
  booking: '这场首映礼还在预约中',
  cancelled: '这场首映礼已取消',
}

export interface RoomVisit {
  premiereId: string
  releaseId?: string
  requestedRole?: string
  ticketId?: string
  fromProfile?: boolean
}

/** The room finds its scene by itself; the one given here only says whether it is open. */
export function conferenceRoomUrl(scene: LiveScene, visit: RoomVisit): string | null {
  const { premiereId, releaseId, requestedRole: role, ticketId, fromProfile } = visit
  if (scene === 'unavailable' || !premiereId.trim()) return null
  // The wish for a role travels as `role`, and a true `fromProfile` as 1.
  const query = { premiereId, releaseId, role, ticketId, fromProfile: fromProfile && 1 }
  return withQuery('/pages/launch/conference-room', query)
}
