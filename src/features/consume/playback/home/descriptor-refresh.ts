/*
 * Replaces preview addresses that have ended or been refused, for the entry in play as well as for
 * entries loaded ahead. Both ways lead to `start`, which files the request in `running` under its
 * feedItemId, so that a prefetch and a waiting viewer share one answer. A usable answer is stored
 * in `descriptors`; for the entry in play it also goes to the activation, which binds it to the
 * player. A failure either waits in the recovery for the network or offers the viewer a retry.
 * `spentInActivation` and `lastRefreshed` outlast the single request and keep automatic asking
 * within bounds.
 */
import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { isDescriptorExpired, toDescriptorState, type DescriptorState } from '../playback-eligibility'
import { pickPlaybackSource } from '../playback-source'
import { activeContentItem, isRefusedAddress, isStillActive } from './home-playback-rules'
import {
  HomePreviewDescriptorError,
  type DescriptorRefresh,
  type HomePlaybackCore,
  type InFlightRefresh,
  type RefreshAnswer,
  type RefreshMode,
  type RefreshOptions,
} from './home-playback-types'

/**
 * Gets new addresses for previews whose old ones ended or were refused. An entry has one request at a time, which all callers
 * share. Automatic refreshing stops after one try per activation: a broken video must not ask for ever.
 */
export function createDescriptorRefresh(core: HomePlaybackCore): DescriptorRefresh {
  const { state, options, status, place } = core
  const descriptors = new Map<string, PlaybackDescriptor>()
  const running = new Map<string, InFlightRefresh>()
  /** The activation in which the one automatic refresh was spent. */
  let spentInActivation: number | undefined
  // The address last adopted from a request made for the entry in play. A 403 on this same URL
  // means that the replacement was refused too.
  let lastRefreshed: { feedItemId: string; url: string } | undefined

  const isInPlay = (item: FeedContentItem): boolean => state.activeFeedItemId === item.feedItemId && state.isVisible

  function refreshActive(mode: RefreshMode, previous?: PlaybackDescriptor): void {
    const item = activeContentItem(state)
    if (item) void refresh(item, mode, previous)
  }

  // Only an automatic refresh of an address that hasn't expired is limited, as expiry says nothing
  // against the video. Example: the first 403 in activation 4 sets `spentInActivation` to 4 and
  // asks; a second one in activation 4 gives up, while activation 5 may ask again. Being offline
  // is checked before a missing address, so that the viewer isn't offered a retry that can't work
  // yet.
  async function refresh(item: FeedContentItem, mode: RefreshMode, given?: PlaybackDescriptor): Promise<void> {
    const previous = given ?? latestDescriptorOf(item)
    const isLimited = mode === 'automatic' && previous !== undefined && !isDescriptorExpired(previous)
    if (isLimited && isSameAddressRefusedAgain(item, previous)) return giveUp()
    if (state.network === 'offline') return waitForNetwork(item, previous)
    if (!previous) return fail('descriptor_missing', '暂不可播放')
    // Joining a running request costs nothing new, so it is allowed even when the automatic try is
    // spent.
    const shared = running.get(item.feedItemId)
    if (!shared && isLimited && spentInActivation === state.activationGeneration) return giveUp()
    // Joining a prefetch leaves the try unspent. Should the prefetch fail, `refresh` runs once
    // more and must still be allowed to ask.
    if (mode !== 'manual' && shared?.owner !== 'prefetch') spentInActivation = state.activationGeneration

    // Read before `showRefreshing`, which unbinds the player and may thereby replace the snapshot
    // holding the failure code.
    const rejectedAddress = isRefusedAddress(state.player)
    const refreshing = showRefreshing(item, previous)
    const refreshOptions = mode === 'manual' ? undefined : { rejectedAddress, canRequest: () => canRequest(item) }
    const record = shared ?? start('active', item, previous, mode === 'reconnect', refreshOptions)
    const answer = await record.answer
    // Who asked last goes on. A viewer who has left meanwhile, or swiped away and back, waits for nothing.
    if (!answer || state.isDisposed || !isInPlay(item) || state.descriptorState !== refreshing) return
    if (answer.descriptor) return adopt(item, answer.descriptor, record.owner)
    // What was only fetched ahead may fail; now somebody waits for it.
    const mayAskAnew = record.owner === 'prefetch' && mode !== 'manual'
    // The failed prefetch has already left `running`, so this pass can start a request of its own.
    // The list may have changed during the wait, hence the entry is looked up again.
    if (mayAskAnew) return refresh(activeContentItem(state) ?? item, mode, previous)
    failRefresh(record, answer.error, mode === 'reconnect')
  }

  // The address in play comes first, then one stored by an earlier refresh, and last the one that
  // came with the feed.
  function latestDescriptorOf(item: FeedContentItem): PlaybackDescriptor | undefined {
    const { descriptorState } = state
    const isPlayed =
      state.activeFeedItemId === item.feedItemId &&
      descriptorState.status === 'available' &&
      descriptorState.descriptor.purpose === 'home_preview'
    if (isPlayed) return descriptorState.descriptor
    return descriptors.get(item.feedItemId) ?? item.previewPlayback ?? undefined
  }

  // Compares URLs, not descriptors, since a new descriptor may still carry the old address. The
  // other refusal, `auth_expired`, is held back only by the limit per activation.
  function isSameAddressRefusedAgain({ feedItemId }: FeedContentItem, previous: PlaybackDescriptor): boolean {
    if (core.player.getSnapshot().failureCode !== 'http_403' || lastRefreshed?.feedItemId !== feedItemId) return false
    return lastRefreshed.url === pickPlaybackSource(previous)?.url
  }

  function waitForNetwork(item: FeedContentItem, previous: PlaybackDescriptor | undefined): void {
    if (previous && isInPlay(item)) core.recovery.wait({ kind: 'descriptor', previous })
    core.publish()
  }

  /** The video stops where it is, and goes on there from the new address. */
  function showRefreshing(item: FeedContentItem, previous: PlaybackDescriptor): DescriptorState {
    // A new object on each call, because `refresh` compares it by identity after its await. When a
    // later caller has put its own in the state, the earlier one returns without binding anything.
    const refreshing = Object.freeze({ status: 'refreshing', previous } as const)
    core.recovery.clear()
    // Must come before `unbindPlayer`, while the player still has a position to keep.
    place.keep()
    status.tell(refreshing)
    if (isInPlay(item)) core.unbindPlayer()
    core.publish()
    return refreshing
  }

  // Handed over as a function, so that it is judged at the moment of asking and not when the
  // refresh began.
  function canRequest(item: FeedContentItem): boolean {
    return !state.isDisposed && state.isVisible && state.network !== 'offline' && isStillActive(state, item)
  }

  function start(
    owner: InFlightRefresh['owner'],
    item: FeedContentItem,
    previous: PlaybackDescriptor,
    afterReconnect: boolean,
    refreshOptions?: RefreshOptions,
  ): InFlightRefresh {
    const { feedItemId } = item
    const { disconnectSequence } = core.recovery

    // Never rejects: an error becomes part of the answer, which several callers may await. An
    // unusable descriptor, or no `refreshDescriptor` at all, gives an empty answer, which counts
    // as a failure without an error.
    async function ask(): Promise<RefreshAnswer> {
      try {
        const descriptor = await options.refreshDescriptor?.(item, previous, refreshOptions)
        return descriptor && isUsable(descriptor, previous) ? { descriptor } : {}
      } catch (error) {
        return { error }
      }
    }

    const answer = ask().then((outcome) => {
      // `forget` may have removed this record, or a newer request may have taken its place. The
      // late answer is then dropped and not stored for an entry that has changed.
      if (running.get(feedItemId) !== record) return undefined
      running.delete(feedItemId)
      if (outcome.descriptor) descriptors.set(feedItemId, outcome.descriptor)
      return outcome
    })
    const record: InFlightRefresh = { owner, disconnectSequence, afterReconnect, previous, answer }
    running.set(feedItemId, record)
    return record
  }

  const isUsable = (answer: PlaybackDescriptor, previous: PlaybackDescriptor): boolean =>
    answer.mediaId === previous.mediaId && !isDescriptorExpired(answer)

  function adopt(item: FeedContentItem, descriptor: PlaybackDescriptor, owner: InFlightRefresh['owner']): void {
    status.tell(toDescriptorState(descriptor))
    const source = pickPlaybackSource(descriptor)
    // An address from a prefetch isn't noted, so a 403 on it may still lead to one request.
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
    // The sequence also reveals a break that is already over: 2 at the start and 3 now means that
    // the connection was lost in between, even if the network is back.
    const wasOffline = state.network === 'offline' || core.recovery.disconnectSequence > record.disconnectSequence
    if (!wasOffline && (record.afterReconnect || !(isNetworkError || isJoinedByReconnect))) {
      place.leaveToPlayer()
      return fail(reasonCode, '播放地址刷新失败，请重试')
    }
    status.tell(toDescriptorState(null, reasonCode))
    core.recovery.wait({ kind: 'descriptor', previous: record.previous })
    core.publish()
  }

  // Supplies addresses for loading ahead. When there is a resolver, what it returns is used as it
  // is, and only its silence about an expired preview leads to a request.
  async function ensureDescriptor(item: FeedContentItem): Promise<PlaybackDescriptor | null> {
    const preview = item.previewPlayback
    if (options.resolveDescriptor) {
      const resolved = options.resolveDescriptor(item)
      if (resolved) return resolved
      return preview && isDescriptorExpired(preview) ? prefetch(item, preview) : null
    }
    const candidate = descriptors.get(item.feedItemId) ?? preview
    return candidate && isDescriptorExpired(candidate) ? prefetch(item, candidate) : candidate
  }

  // Null stands for offline, failed and forgotten alike; nothing is shown to the viewer, since
  // nobody waits for this entry yet.
  async function prefetch(item: FeedContentItem, previous: PlaybackDescriptor): Promise<PlaybackDescriptor | null> {
    if (state.network === 'offline') return null
    const { answer } = running.get(item.feedItemId) ?? start('prefetch', item, previous, false)
    return (await answer)?.descriptor ?? null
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
