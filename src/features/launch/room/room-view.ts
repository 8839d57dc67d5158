import type { LiveSessionState } from '../live/live-session'
import { CLOSED_REASONS, type LiveScene } from '../live/scenes'
import { NO_NETWORK } from '../wire-rules'

/** What decides which screen the room shows. */
export interface RoomFacts {
  state: LiveSessionState
  scene: LiveScene
  hasCeremony: boolean
  /** The theater stays for who has just sat down. */
  isHeld: boolean
  isSignedIn: boolean
  isOffline: boolean
  hasFilm: boolean
  /** False while a speech has the room. */
  canPlayMedia: boolean
}

export type RoomAction = 'enter-again' | 'refresh' | 'sign-in' | 'exit'

/** A room without a screen of its own: why, and the ways on. */
export interface RoomStatus {
  title: string
  text?: string
  actions: readonly RoomAction[]
  isWaiting?: boolean
}

export type RoomScreen = 'ceremony' | 'theater' | 'pre-ad' | 'live' | 'credits' | 'ended-stage' | 'curtain-call'

interface SceneView {
  /** Null: the room says why there is nothing to see. */
  screen: RoomScreen | null
  /** Whether a film lies under the screen. */
  film: 'always' | 'maybe' | 'never'
  /** Of the phone's bars, which continue the screen. */
  color: string
}

const NIGHT = '#060712'
const CURTAIN = '#05050a'
const NOTHING: SceneView = { screen: null, film: 'never', color: NIGHT }

const SCENES: Readonly<Record<LiveScene, SceneView>> = {
  theater: { screen: 'theater', film: 'never', color: CURTAIN },
  // The ceremony's own screen comes with its speech.
  'opening-ceremony': NOTHING,
  'pre-ad': { screen: 'pre-ad', film: 'always', color: NIGHT },
  'live-viewer': { screen: 'live', film: 'always', color: NIGHT },
  credits: { screen: 'credits', film: 'maybe', color: '#03040a' },
  curtain: { screen: 'curtain-call', film: 'never', color: CURTAIN },
  unavailable: NOTHING,
  // These have pages of their own, and the room never comes to them.
  'creator-ready': NOTHING,
  'live-creator': NOTHING,
}

export function roomScreenOf({ state, scene, hasCeremony, isHeld }: RoomFacts): RoomScreen | null {
  const { stagePresentation: hasStage, serverState, currentItem } = state
  if (isHeld) return 'theater'
  if (hasCeremony) return 'ceremony'
  const { screen } = SCENES[scene]
  if (screen === 'credits' && !currentItem?.ceremonyContent) return null
  if (screen === 'curtain-call' && hasStage) return serverState === 'ended' ? 'ended-stage' : null
  return screen
}

/** What is said where there is no screen. */
export function roomStatusOf({ state, scene, isSignedIn, isOffline }: RoomFacts): RoomStatus {
  const { stagePresentation: hasStage, connected, message, serverState, premiereId } = state
  if (hasStage && scene === 'credits')
    return { title: '正在准备故事余韵', actions: ['refresh', 'exit'], isWaiting: true }
  if (hasStage && scene === 'opening-ceremony') return { title: '即将放映', actions: ['exit'], isWaiting: true }
  if (hasStage && scene === 'curtain') return { title: '首映礼即将结束', actions: ['exit'], isWaiting: true }
  if (!connected && !message) return { title: '正在进入首映礼放映厅…', actions: ['exit'], isWaiting: true }
  const title = '暂时无法进入放映厅'
  if (!isSignedIn) return { title, text: '登录后即可进入放映厅', actions: ['sign-in', 'exit'] }
  const reason = connected ? CLOSED_REASONS[serverState] : undefined
  const canHelp = !reason && premiereId !== ''
  return {
    title,
    text: reason ?? (isOffline ? NO_NETWORK : (message ?? '请稍后重试')),
    actions: canHelp ? ['enter-again', 'exit'] : ['exit'],
  }
}

/** Where a film lies under the screen; null: none does. */
export function filmPlaceOf({ state, scene, canPlayMedia, hasFilm }: RoomFacts) {
  const { film } = SCENES[scene]
  if (!canPlayMedia || film === 'never' || (film === 'maybe' && !hasFilm)) return null
  const isClip =
    scene === 'live-viewer' && (state.currentItem?.type === 'episode_clip' || state.stagePresentation === true)
  return { fit: isClip ? ('cover' as const) : ('contain' as const) }
}

/** Of the phone's bars, which continue the screen. */
export function roomColorOf(scene: LiveScene, hasStage: boolean, isCreatorReady: boolean): string {
  if (isCreatorReady) return '#12060a'
  return scene === 'credits' && hasStage ? '#131112' : SCENES[scene].color
}

const CREATOR_READY_MS = 60_000

/** In the last minute before a premiere without a stage, its author has the word. */
export function isCreatorReady(state: LiveSessionState, scene: LiveScene, isStitched: boolean): boolean {
  const leftMs = Date.parse(state.effectiveStartAt ?? '') - Date.parse(state.serverNow ?? '')
  const hasWords = Boolean(state.openingCopy?.creatorWords?.trim())
  return (
    !isStitched &&
    !state.stagePresentation &&
    scene === 'theater' &&
    hasWords &&
    leftMs >= 0 &&
    leftMs <= CREATOR_READY_MS
  )
}
