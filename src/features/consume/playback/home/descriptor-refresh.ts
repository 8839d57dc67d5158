import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { isDescriptorExpired, toDescriptorState } from '../playback-eligibility'
import { pickPlaybackSource } from '../playback-source'
import { activeContentItem, isRefusedAddress, isStillActive } from './home-playback-rules'
import {
  HomePreviewDescriptorError,
  type DescriptorRefresh,
  type HomePlaybackCore,
  type InFlightRefresh,
  type RefreshMode,
} from './home-playback-types'

/**
 * Gets new addresses for previews whose old ones ended or were refused. An entry has one request at a time, which all callers
 * share. Automatic refreshing stops after one try per activation: a broken video must not ask for ever.
 */
export function createDescriptorRefresh(core: HomePlaybackCore): DescriptorRefresh {
  const { state, options, status, place } = core
  const descriptors = new Map<string, PlaybackDescriptor>()
  const running = new Map<string, InFlightRefresh>()
  let tokenCount = 0
  /** The activation in which the one automatic refresh was spent. */
  let spentInActivation: number | undefined
  let lastRefreshed: { feedItemId: string; url: string } | undefined

  const isExpired = (descriptor: PlaybackDescriptor): boolean =>
    isDescriptorExpired(descriptor, core.clockFor(descriptor))
  const isInPlay = (item: FeedContentItem): boolean => state.activeFeedItemId === item.feedItemId && state.isVisible

  /** False also for a viewer who has swiped away and back meanwhile: the video plays again, from the address it had. */
  const needsAddress = (item: FeedContentItem): boolean =>
    isInPlay(item) && state.descriptorState.status !== 'available'

  function refreshActive(mode: RefreshMode, previous?: PlaybackDescriptor): void {
    const item = activeContentItem(state)
    if (item) void refresh(item, mode, previous)
  }

  async function refresh(item: FeedContentItem, mode: RefreshMode, given?: PlaybackDescriptor): Promise<void> {
    const previous = given ?? latestDescriptorOf(item)
    const isLimited = mode === 'automatic' && previous !== undefined && !isExpired(previous)
    if (isLimited && isSameAddressRefusedAgain(item, previous)) return giveUp()
    if (state.network === 'offline') return waitForNetwork(item, previous)
    if (!previous) return fail('descriptor_missing', '暂不可播放')
    const shared = running.get(item.feedItemId)
    if (shared) return join(item, mode, previous, shared)
    if (isLimited && spentInActivation === state.activationGeneration) return giveUp()
    await request(item, mode, previous)
  }

  function latestDescriptorOf(item: FeedContentItem): PlaybackDescriptor | undefined {
    const { descriptorState } = state
    const isPlayed =
      state.activeFeedItemId === item.feedItemId &&
      descriptorState.status === 'available' &&
      descriptorState.descriptor.purpose === 'home_preview'
    if (isPlayed) return descriptorState.descriptor
    return descriptors.get(item.feedItemId) ?? item.previewPlayback ?? undefined
  }

  function isSameAddressRefusedAgain({ feedItemId }: FeedContentItem, previous: PlaybackDescriptor): boolean {
    if (core.player.getSnapshot().failureCode !== 'http_403' || lastRefreshed?.feedItemId !== feedItemId) return false
    return lastRefreshed.url === pickPlaybackSource(previous)?.url
  }

  function waitForNetwork(item: FeedContentItem, previous: PlaybackDescriptor | undefined): void {
    if (previous && isInPlay(item)) core.recovery.wait({ kind: 'descriptor', previous })
    core.publish()
  }

  function showRefreshing(previous: PlaybackDescriptor): void {
    core.recovery.clear()
    place.keep()
    status.tell(Object.freeze({ status: 'refreshing', previous }))
  }

  async function request(item: FeedContentItem, mode: RefreshMode, previous: PlaybackDescriptor): Promise<void> {
    const { feedItemId } = item
    const rejectedAddress = isRefusedAddress(state.player)
    showRefreshing(previous)
    if (isInPlay(item)) core.unbindPlayer()
    if (mode !== 'manual') spentInActivation = state.activationGeneration
    const refreshOptions = mode === 'manual' ? undefined : { rejectedAddress, canRequest: () => canRequest(item) }
    core.publish()
    const record = start('active', item, previous, mode === 'reconnect', refreshOptions)
    try {
      const answer = await record.promise
      if (state.isDisposed || running.get(feedItemId) !== record) return
      if (!isUsable(answer, previous)) throw new Error('preview descriptor is not usable')
      descriptors.set(feedItemId, answer)
      if (needsAddress(item)) adopt(item, answer, 'active')
    } catch (error) {
      if (state.isDisposed || !needsAddress(item) || running.get(feedItemId) !== record) return
      failRefresh(record, error)
    } finally {
      if (running.get(feedItemId) === record) running.delete(feedItemId)
    }
  }

  function canRequest(item: FeedContentItem): boolean {
    return !state.isDisposed && state.isVisible && state.network !== 'offline' && isStillActive(state, item)
  }

  function start(
    owner: InFlightRefresh['owner'],
    item: FeedContentItem,
    previous: PlaybackDescriptor,
    afterReconnect: boolean,
    refreshOptions?: Parameters<NonNullable<typeof options.refreshDescriptor>>[2],
  ): InFlightRefresh {
    tokenCount += 1
    const { disconnectSequence } = core.recovery
    // An error that is thrown at once is a refusal like any other.
    const ask = async () => (await options.refreshDescriptor?.(item, previous, refreshOptions)) ?? null
    const record = { token: tokenCount, owner, disconnectSequence, afterReconnect, previous, promise: ask() }
    running.set(item.feedItemId, record)
    return record
  }

  function isUsable(answer: PlaybackDescriptor | null, previous: PlaybackDescriptor): answer is PlaybackDescriptor {
    return answer !== null && answer.mediaId === previous.mediaId && !isExpired(answer)
  }

  /** Waits for an answer that is on its way already, and asks anew when a prefetch brought nothing. */
  async function join(
    item: FeedContentItem,
    mode: RefreshMode,
    previous: PlaybackDescriptor,
    shared: InFlightRefresh,
  ): Promise<void> {
    const generation = state.activationGeneration
    if (mode !== 'manual' && shared.owner === 'active') spentInActivation = generation
    showRefreshing(previous)
    core.publish()
    const { answer, error } = await settle(shared.promise)
    if (state.isDisposed || !state.isVisible || state.activationGeneration !== generation) return
    if (!isStillActive(state, item)) return
    const cached = descriptors.get(item.feedItemId)
    if (!cached || cached !== answer || !isUsable(cached, shared.previous)) {
      const mayAsk = shared.owner === 'prefetch' && mode !== 'manual' && state.network !== 'offline'
      if (!mayAsk) return failRefresh(shared, error, mode === 'reconnect')
      if (running.get(item.feedItemId) === shared) running.delete(item.feedItemId)
      return refresh(activeContentItem(state) ?? item, mode, previous)
    }
    if (!isBound(cached)) adopt(item, cached, shared.owner)
  }

  function isBound({ mediaId, generation }: PlaybackDescriptor): boolean {
    const player = core.player.getSnapshot()
    return (
      state.descriptorState.status === 'available' &&
      player.mediaId === mediaId &&
      player.mediaGeneration === generation
    )
  }

  function adopt(item: FeedContentItem, descriptor: PlaybackDescriptor, owner: InFlightRefresh['owner']): void {
    status.tell(toDescriptorState(descriptor))
    const source = pickPlaybackSource(descriptor)
    if (source && owner === 'active') lastRefreshed = { feedItemId: item.feedItemId, url: source.url }
    core.activation.bind(item, descriptor)
  }

  function giveUp(): void {
    core.recovery.clear()
    place.forget()
    // A viewer who comes back may have one more address.
    lastRefreshed = undefined
    core.unbindPlayer()
    fail('automatic_refresh_exhausted', '播放地址已失效，请重试')
  }

  function fail(reasonCode: string, message: string): void {
    status.offerRetry(toDescriptorState(null, reasonCode), message)
    core.publish()
  }

  /** For lack of a network there is one more try by itself; after that the viewer decides. */
  function failRefresh(record: InFlightRefresh, error: unknown, isJoinedByReconnect = false): void {
    const isNetworkError = error instanceof HomePreviewDescriptorError
    const reasonCode = isNetworkError ? 'refresh_network_error' : 'refresh_failed'
    const wasOffline = state.network === 'offline' || core.recovery.disconnectSequence > record.disconnectSequence
    if (!wasOffline && (record.afterReconnect || !(isNetworkError || isJoinedByReconnect))) {
      place.leaveToPlayer()
      return fail(reasonCode, '播放地址刷新失败，请重试')
    }
    status.tell(toDescriptorState(null, reasonCode))
    core.recovery.wait({ kind: 'descriptor', previous: record.previous })
    core.publish()
  }

  async function ensureDescriptor(item: FeedContentItem): Promise<PlaybackDescriptor | null> {
    const preview = item.previewPlayback
    if (options.resolveDescriptor) {
      const resolved = options.resolveDescriptor(item)
      if (resolved) return resolved
      return preview && isExpired(preview) ? prefetch(item, preview) : null
    }
    const candidate = descriptors.get(item.feedItemId) ?? preview
    return candidate && isExpired(candidate) ? prefetch(item, candidate) : candidate
  }

  async function prefetch(item: FeedContentItem, previous: PlaybackDescriptor): Promise<PlaybackDescriptor | null> {
    if (state.network === 'offline') return null
    const { feedItemId } = item
    const shared = running.get(feedItemId)
    if (shared) return shared.promise
    const record = start('prefetch', item, previous, false)
    const { answer } = await settle(record.promise)
    const isCurrent = !state.isDisposed && running.get(feedItemId) === record
    if (isCurrent) running.delete(feedItemId)
    if (!isCurrent || !isUsable(answer, previous)) return null
    descriptors.set(feedItemId, answer)
    return answer
  }

  return {
    descriptors,
    forgetSource: () => void (lastRefreshed = undefined),
    forget(feedItemId) {
      descriptors.delete(feedItemId)
      running.delete(feedItemId)
    },
    previousOfRunning: (feedItemId) => running.get(feedItemId)?.previous,
    refreshActive,
    ensureDescriptor,
  }
}

async function settle(
  promise: Promise<PlaybackDescriptor | null>,
): Promise<{ answer: PlaybackDescriptor | null; error?: unknown }> {
  try {
    return { answer: await promise }
  } catch (error) {
    return { answer: null, error }
  }
}
