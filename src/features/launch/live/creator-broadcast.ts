import { shallowRef } from 'vue'
import { codePointLength } from '@/lib/code-points'
import { serverNowMs } from '@/platform/clock'
import type { PremiereRealtimeEvent } from './event-decode'
import type { CreatorBroadcast } from './live-controller-types'
import type { LiveSessionState } from './live-session'
import type { CurrentProgramItem } from './program-decode'

const SHOWN_MS = 3200
/** A message that arrives later than this is no longer shown. */
const FRESH_MS = 6200

type Facts = Pick<LiveSessionState, 'serverState' | 'currentItem'>

const clipOf = ({ serverState, currentItem }: Facts): CurrentProgramItem | null =>
  serverState === 'live' && currentItem?.type === 'episode_clip' ? currentItem : null

/** How long a message is still shown over its clip; 0 when it isn't. */
function remainingMs(occurredAt: string, clip: CurrentProgramItem, nowMs: number): number {
  const [occurredMs, endMs] = [Date.parse(occurredAt), Date.parse(clip.itemEndAt)]
  if (!(occurredMs >= Date.parse(clip.itemStartAt) && occurredMs < endMs)) return 0
  const ageMs = Math.max(0, nowMs - occurredMs)
  return Math.max(0, Math.min(SHOWN_MS, FRESH_MS - ageMs, endMs - nowMs))
}

/** The words that the author puts over the whole film for a moment. */
export function createCreatorBroadcast() {
  const shown = shallowRef<CreatorBroadcast | null>(null)
  let clipId: string | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function reset(): void {
    clearTimeout(timer)
    shown.value = null
  }

  return {
    shown,
    accept({ kind, eventId: id, payload }: PremiereRealtimeEvent, facts: Facts): void {
      const { content, actorLabel, occurredAt } = payload
      const clip = clipOf(facts)
      if (kind !== 'premiere.dominate' || actorLabel !== '主创' || !clip) return
      if (typeof content !== 'string' || typeof occurredAt !== 'string') return
      const length = codePointLength(content)
      const shownMs = length >= 2 && length <= 60 ? remainingMs(occurredAt, clip, serverNowMs()) : 0
      if (shownMs === 0) return
      reset()
      clipId = clip.programItemId
      shown.value = { id, content }
      timer = setTimeout(reset, shownMs)
    },
    /** A message leaves with the clip that it was written for. */
    follow(facts: Facts): void {
      if (shown.value && clipOf(facts)?.programItemId !== clipId) reset()
    },
    reset,
  }
}
