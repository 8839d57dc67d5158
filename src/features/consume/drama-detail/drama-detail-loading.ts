/*
 * Loads one drama's detail for its page and holds the view, the owner's avatar, the loading flag
 * and the message. A first load asks the server and reads the cache side by side, shows the kept
 * copy if there is one, and replaces it with the answer. An answer is also kept for the next visit
 * and may start the avatar request. Failures either withdraw the drama or leave a message to try
 * again. Request gates discard results that were overtaken, so a caller that cancels must also
 * reset the loading flag.
 */
import { computed, ref, shallowRef } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { hasConsumerSession } from '@/features/account/session-guard'
import type { ContentFailure, ContentResult } from '../content/content-failure'
import { engagementCache } from '../content/engagement-cache'
import { fetchEpisodeAccess } from '../content/episode-access'
import { fetchPublicProfile } from '../content/public-profile'
import type { ReleaseConsumption } from '../content/release-consumption'
import { dropDramaDetailCache } from '../detail/detail-prefetch'
import { keepDramaDetail, readKeptDramaDetail } from './drama-detail-cache'
import { describeDramaDetail, NO_DRAMA, detailPhaseOf, type DramaDetailView } from './drama-detail-view'
import { createRequestGate } from './request-gate'

const RETRY_MESSAGE = '视频详情暂时无法加载，请重试'
const GONE_MESSAGE = '作品已下架或暂不可访问'
const GONE_KINDS = ['forbidden', 'not_found', 'unauthorized']

/** One drama, from the first glimpse of it to the server's answer. */
export function createDramaDetail(releaseId: () => string, scope: () => string) {
  const drama = shallowRef(NO_DRAMA)
  const ownerAvatarUrl = ref<string | null>(null)
  const isLoading = ref(false)
  const message = ref('')
  // The avatar has a gate of its own, so replacing its request leaves the detail request alone.
  const requests = createRequestGate(scope)
  const avatarRequests = createRequestGate(scope)
  /** The server has answered. */
  let isConfirmed = false

  const phase = computed(() => detailPhaseOf(drama.value, isLoading.value, message.value))
  const change = (changes: Partial<DramaDetailView>): void => void (drama.value = { ...drama.value, ...changes })

  /** A quiet load leaves what is shown alone until the server has answered, and says nothing when it fails. */
  async function load({ isQuiet = false } = {}): Promise<void> {
    const id = releaseId()
    if (!id || isLoading.value) return
    const isCurrent = requests.begin()
    isLoading.value = true
    // Started before the cache is read, so the server's answer doesn't wait for storage.
    const request = fetchDetail(id)
    // originalStory is null until a record or a failure has been shown; after that a kept copy
    // would bring nothing newer.
    if (!isQuiet && !drama.value.originalStory) {
      const kept = await readKeptDramaDetail(id)
      if (!isCurrent()) return
      if (kept) drama.value = describeDramaDetail(kept)
    }
    const result = await request
    // Whoever overtook this load may have set isLoading for a newer one, so it isn't touched here.
    if (!isCurrent()) return
    isLoading.value = false
    if (result.ok) accept(result.data, isQuiet)
    else explain(result, isQuiet)
  }

  function accept(detail: ReleaseConsumption, isQuiet: boolean): void {
    // Has to be compared before the view is replaced below, or the owner would be compared with
    // itself.
    const isSameOwner = drama.value.card?.ownerUserId === detail.card.ownerUserId
    // Read before isConfirmed is set. The avatar request is skipped just for a quiet load that
    // follows an earlier answer with the same owner.
    const knowsOwner = isQuiet && isConfirmed && isSameOwner
    drama.value = describeDramaDetail(detail)
    message.value = ''
    isConfirmed = true
    if (!knowsOwner) void loadOwnerAvatar(detail.card.ownerUserId)
    void keepDramaDetail(releaseId(), detail)
  }

  async function loadOwnerAvatar(ownerId: string): Promise<void> {
    const isCurrent = avatarRequests.begin()
    // Takes the previous owner's picture away at once; it stays null if the profile can't be had.
    ownerAvatarUrl.value = null
    const profile = await fetchPublicProfile(ownerId)
    if (isCurrent() && profile.ok) ownerAvatarUrl.value = profile.data.avatarUrl
  }

  function explain({ kind, status }: ContentFailure, isQuiet: boolean): void {
    const isGone = status === 403 || status === 404 || GONE_KINDS.includes(kind)
    if (isGone) {
      void dropDramaDetailCache(releaseId())
      return withhold(GONE_MESSAGE)
    }
    // What is shown stays usable, without a message, when a refresh in the background fails.
    if (isQuiet && drama.value.card) return
    message.value = RETRY_MESSAGE
    // A kept card stays visible but can't be played. With no card the availability is still
    // "empty", so together with the message the phase becomes "error".
    change({ originalStory: drama.value.originalStory ?? { state: 'error' }, episodeIds: [], canPlay: false })
  }

  /** Nothing of the drama can be shown, and trying again wouldn't help. */
  function withhold(reason: string): void {
    // Comes first because it resets the view and the message set below. "unavailable" then makes
    // the phase "empty" in spite of the message.
    clear()
    change({ availability: 'unavailable' })
    message.value = reason
  }

  /** Also drops what is on its way. */
  function clear(): void {
    requests.cancel()
    avatarRequests.cancel()
    drama.value = NO_DRAMA
    ownerAvatarUrl.value = null
    isLoading.value = false
    message.value = ''
    isConfirmed = false
  }

  return {
    drama,
    ownerAvatarUrl,
    isLoading,
    message,
    phase,
    change,
    load,
    /** Instead of what is on its way. */
    reload(): void {
      requests.cancel()
      // The cancelled load returns without resetting this, and load would give up at its guard.
      isLoading.value = false
      // Before the first answer the reload isn't quiet, so a failure is still told.
      void load({ isQuiet: isConfirmed })
    },
    withhold,
    clear,
    isConfirmed: () => isConfirmed,
    /** For pages that are shown with sample data. */
    showSample(sample: DramaDetailView): void {
      drama.value = sample
      // Counts as an answer, so a later reload is quiet and leaves the sample in place until the
      // server replies.
      isConfirmed = true
    },
  }
}

/** Also settles whether the viewer keeps the drama, when the last change of it ended without an answer. */
async function fetchDetail(releaseId: string): Promise<ContentResult<ReleaseConsumption>> {
  const lease = getConsumerSession().captureSession()
  const isCurrent = (): boolean => hasConsumerSession() && lease.isCurrent()
  const isOpen = engagementCache.get(releaseId, 'favorite') === null
  // Begun before the request goes out, and tied to the session of this moment. An entry that is
  // already settled is left as it is.
  const settle = isOpen ? engagementCache.begin(releaseId, 'favorite', isCurrent, 'read') : null
  const result = await fetchEpisodeAccess(releaseId)
  // A failed request settles with undefined, as it says nothing about whether the viewer keeps the
  // drama.
  settle?.(result.ok ? result.data.viewerFavorited : undefined)
  return result
}
