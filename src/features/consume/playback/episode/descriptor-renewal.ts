import { isTapAwaited } from '@/components/consume/player-states'
import type { AppVisibility } from '@/platform/app-visibility'
import { monotonicNowMs, serverNowMs } from '@/platform/clock'
import { RENEWAL_LEAD_MS, type PlaybackDescriptor } from '../../content/playback-descriptor'
import { toDescriptorState } from '../playback-eligibility'
import { chooseSource } from './episode-playback-rules'
import type { EpisodePlaybackCore } from './episode-playback-types'

const LAST_MOMENT_MS = 1000
const SHORTEST_DELAY_MS = 1000
const RETRY_DELAY_MS = 15_000
const LONGEST_DELAY_MS = 2_147_000_000
/** Between two tries for addresses that ended long ago. */
const LONGEST_PAUSE_MS = 60_000

export type RenewalTrigger = 'timer' | 'failure'

export type DescriptorRenewal = ReturnType<typeof createDescriptorRenewal>

/** Gets fresh addresses before the old ones end, and once when they are refused. */
export function createDescriptorRenewal(core: EpisodePlaybackCore) {
  const { state, options } = core
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The descriptor that an answer is on its way for. */
  let renewing: PlaybackDescriptor | undefined
  /** When its viewer, or the network, has come back last. */
  let backAtMs = -Infinity

  const readLeftMs = (): number => Date.parse(state.descriptor?.expiresAt ?? '') - serverNowMs()

  function cancel(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function schedule(hasFailed = false): void {
    cancel()
    const leftMs = readLeftMs()
    if (state.isDisposed || !options.refreshDescriptor || Number.isNaN(leftMs)) return
    timer = setTimeout(() => void renew('timer'), delayBefore(leftMs, hasFailed, monotonicNowMs() - backAtMs))
  }

  function takeAppVisibility(visibility: AppVisibility): void {
    if (visibility === 'visible') catchUp()
  }

  /** Timers stand still while a phone sleeps, and addresses end all the same. */
  function catchUp(): void {
    backAtMs = monotonicNowMs()
    if (timer === undefined) return
    if (readLeftMs() > RENEWAL_LEAD_MS) schedule()
    else void renew()
  }

  /** True when fresh addresses came. */
  async function renew(trigger: RenewalTrigger = 'timer'): Promise<boolean> {
    const previous = state.descriptor
    if (!previous || !options.refreshDescriptor || renewing === previous) return false
    cancel()
    renewing = previous
    state.descriptorState = Object.freeze({ status: 'refreshing', previous })
    core.publish()
    const fresh = await ask(previous)
    if (renewing === previous) renewing = undefined
    if (state.descriptor !== previous) return false
    // The video may have failed while the answer was on its way.
    const isNeeded = trigger === 'failure' || state.player.state === 'failed'
    return adopt(fresh, previous, isNeeded) || fail(previous, isNeeded)
  }

  async function ask(previous: PlaybackDescriptor): Promise<PlaybackDescriptor | null | undefined> {
    try {
      return await options.refreshDescriptor?.(previous)
    } catch {
      return null
    }
  }

  function adopt(
    fresh: PlaybackDescriptor | null | undefined,
    previous: PlaybackDescriptor,
    isNeeded: boolean,
  ): boolean {
    if (!fresh || !isSameEpisode(fresh, previous) || !core.canPlay(fresh)) return false
    const source = chooseSource(state, fresh)
    if (!source) return false
    const { heldBack, player } = state
    const { mediaId, mediaGeneration, state: playerState } = player
    const isOnVideo = mediaId === previous.mediaId && mediaGeneration === previous.generation
    const holdsVideo = ['preparing', 'ready', 'playing', 'buffering', 'failed'].includes(playerState)
    const isHeldBack = heldBack === previous
    const positionSeconds = core.resumePosition()
    state.descriptor = fresh
    state.descriptorState = toDescriptorState(fresh)
    state.canRetry = false
    schedule()
    // A tap starts only the very video that waits for it, and its old address would break off at once.
    const needsSource = isNeeded ? holdsVideo : isHeldBack && isTapAwaited(player)
    // A video that plays is left alone: what it has loaded stays good.
    if (needsSource && isOnVideo) core.bindSource(fresh, source, positionSeconds)
    // One that the phone has paused, as when earphones are pulled out, waits for its viewer.
    else if (isHeldBack) core.synchronize()
    else core.publish()
    return true
  }

  function fail(previous: PlaybackDescriptor, isNeeded: boolean): false {
    if (isNeeded) {
      state.descriptorState = toDescriptorState(null, 'playback_refresh_failed')
      state.canRetry = true
    } else {
      state.descriptorState = toDescriptorState(previous)
      schedule(true)
    }
    core.publish()
    return false
  }

  return { schedule, cancel, renew, catchUp, takeAppVisibility }
}

/** How long to wait before fresh addresses are asked for. */
function delayBefore(leftMs: number, hasFailed: boolean, backForMs: number): number {
  // Somebody who has just come back soon has their film. The longer a server has no addresses for it, the less often it is asked.
  const askedForMs = Math.min(-leftMs, backForMs)
  if (leftMs <= 0) return Math.min(LONGEST_PAUSE_MS, Math.max(SHORTEST_DELAY_MS, askedForMs / 60))
  const usualMs = hasFailed ? RETRY_DELAY_MS : Math.max(SHORTEST_DELAY_MS, leftMs - RENEWAL_LEAD_MS)
  const latestMs = Math.max(SHORTEST_DELAY_MS, leftMs - LAST_MOMENT_MS)
  return Math.min(usualMs, latestMs, LONGEST_DELAY_MS)
}

function isSameEpisode(fresh: PlaybackDescriptor, previous: PlaybackDescriptor): boolean {
  const isEpisode = fresh.purpose === 'full_episode' && previous.purpose === 'full_episode'
  const hasSameIds = fresh.episodeId === previous.episodeId && fresh.mediaId === previous.mediaId
  return isEpisode && hasSameIds && fresh.generation === previous.generation
}
