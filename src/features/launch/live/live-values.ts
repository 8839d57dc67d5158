import type { ScreeningProgress, StagePlayerSnapshot } from './live-controller-types'
import { clipsAround, filmOfItem, filmOfStream, isStitchedProgram, type LiveSessionState } from './live-session'
import { STITCHED_DELAY_SECONDS } from './playback-plan'

export function mediaKindOf({ premiereId, currentItem: item }: LiveSessionState, isTailOn: boolean) {
  if (isTailOn) return 'video'
  if (!item || !filmOfItem(premiereId, item)) return 'none'
  return item.type.includes('audio') ? 'audio' : 'video'
}

/** What stands where the film should be. */
export function mediaMessageOf({ connected, message }: LiveSessionState, reason: string | null): string | null {
  if (reason === 'premiere_playback_descriptor_missing') return '首映礼播放资源等待服务端 descriptor'
  if (reason) return '首映礼播放资源暂不可用'
  return connected ? null : message
}

/** How far the clips have come that everybody sees. */
export function screeningProgressOf(
  { currentItem, program }: LiveSessionState,
  serverNowMs: number,
  tail: StagePlayerSnapshot | null,
): ScreeningProgress | null {
  const { totalSeconds, startSeconds } = clipsAround(currentItem, program)
  if (totalSeconds <= 0) return null
  if (tail) return { totalSeconds, elapsedSeconds: Math.min(totalSeconds, Math.floor(tail.positionSeconds)) }
  if (!currentItem || startSeconds === null) return null
  const delay = isStitchedProgram(program) ? STITCHED_DELAY_SECONDS : 0
  const inClip = (serverNowMs - Date.parse(currentItem.itemStartAt)) / 1000 - delay
  return { totalSeconds, elapsedSeconds: Math.min(totalSeconds, Math.max(0, Math.floor(startSeconds + inClip))) }
}

export function creditsOffsetOf({ currentItem: item }: LiveSessionState, serverNowMs: number): number {
  if (item?.type !== 'credits') return 0
  const passed = (serverNowMs - Date.parse(item.itemStartAt)) / 1000
  return Math.min(item.durationSeconds, Math.max(0, passed))
}

/** What a phone should be playing now, for its log. */
export function telemetryItemOf(state: LiveSessionState): object | null {
  const { premiereId, currentItem: item, program } = state
  const film = item && filmOfItem(premiereId, item)
  if (!film) return null
  return { ...(isStitchedProgram(program) ? filmOfStream(state) : film), itemType: item.type }
}

/** Asked at the very moment, the server may not have changed yet. */
export const CHANGE_MS = 150

/** The moment since which the server must have something new: a start, or the next item. */
export function overdueMoment({ serverState, effectiveStartAt, currentItem }: LiveSessionState, serverNowMs: number) {
  const nextAt = serverState === 'scheduled' ? effectiveStartAt : currentItem?.itemEndAt
  return nextAt && serverNowMs >= Date.parse(nextAt) + CHANGE_MS ? nextAt : null
}
