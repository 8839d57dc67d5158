import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { toDescriptorState } from '../playback-eligibility'
import type { EpisodePlaybackCore } from './episode-playback-types'
import { selectEpisodeSource } from './episode-source'

const LEAD_MS = 60_000
const LAST_MOMENT_MS = 1000
const SHORTEST_DELAY_MS = 1000
const RETRY_DELAY_MS = 15_000
const LONGEST_DELAY_MS = 2_147_000_000

export type RenewalTrigger = 'timer' | 'failure'

export type DescriptorRenewal = ReturnType<typeof createDescriptorRenewal>

/** Gets fresh addresses before the old ones end, and once when they are refused. */
export function createDescriptorRenewal(core: EpisodePlaybackCore) {
  const { state, options } = core
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: { readonly previous: PlaybackDescriptor; trigger: RenewalTrigger } | undefined

  function cancel(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function schedule(hasFailed = false): void {
    cancel()
    const leftMs = Date.parse(state.descriptor?.expiresAt ?? '') - Date.now()
    if (state.isDisposed || !options.refreshDescriptor || Number.isNaN(leftMs)) return
    const usualMs = hasFailed ? RETRY_DELAY_MS : Math.max(SHORTEST_DELAY_MS, leftMs - LEAD_MS)
    const latestMs = Math.max(SHORTEST_DELAY_MS, leftMs - LAST_MOMENT_MS)
    timer = setTimeout(() => void renew('timer'), Math.min(usualMs, latestMs, LONGEST_DELAY_MS))
  }

  /** True when fresh addresses came. */
  async function renew(trigger: RenewalTrigger = 'timer'): Promise<boolean> {
    const previous = state.descriptor
    if (state.isDisposed || !previous || !options.refreshDescriptor) return false
    if (running?.previous === previous) {
      // The answer that is on its way is needed more than when it was asked for.
      if (trigger === 'failure') running.trigger = trigger
      return false
    }
    const renewal = { previous, trigger }
    running = renewal
    state.descriptorState = Object.freeze({ status: 'refreshing', previous })
    core.publish()
    const fresh = await ask(previous)
    if (running === renewal) running = undefined
    if (state.isDisposed || state.descriptor !== previous) return false
    return adopt(fresh, previous, renewal.trigger) || fail(previous, renewal.trigger)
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
    trigger: RenewalTrigger,
  ): boolean {
    if (!fresh || !isSameEpisode(fresh, previous) || !core.canPlay(fresh)) return false
    const { network } = state.eligibility
    const source = selectEpisodeSource(fresh, { network, preferredQuality: state.source?.quality })
    if (!source) return false
    const { mediaId, mediaGeneration, state: playerState } = state.player
    const isOnVideo = mediaId === previous.mediaId && mediaGeneration === previous.generation
    const holdsVideo = ['preparing', 'ready', 'playing', 'buffering', 'failed'].includes(playerState)
    const positionSeconds = core.resumePosition()
    state.descriptor = fresh
    state.descriptorState = toDescriptorState(fresh)
    state.canRetry = false
    schedule()
    // A video that plays is left alone: what it has loaded stays good.
    if (trigger === 'failure' && isOnVideo && holdsVideo) core.bindSource(fresh, source, positionSeconds)
    // It may have been held back because its old addresses had ended.
    else if (playerState === 'paused') core.synchronize()
    else core.publish()
    return true
  }

  function fail(previous: PlaybackDescriptor, trigger: RenewalTrigger): false {
    if (trigger === 'failure') {
      state.descriptorState = toDescriptorState(null, 'playback_refresh_failed')
      state.canRetry = true
    } else {
      state.descriptorState = toDescriptorState(previous)
      schedule(true)
    }
    core.publish()
    return false
  }

  return { schedule, cancel, renew }
}

function isSameEpisode(fresh: PlaybackDescriptor, previous: PlaybackDescriptor): boolean {
  const isEpisode = fresh.purpose === 'full_episode' && previous.purpose === 'full_episode'
  const hasSameIds = fresh.episodeId === previous.episodeId && fresh.mediaId === previous.mediaId
  return isEpisode && hasSameIds && fresh.generation === previous.generation
}
