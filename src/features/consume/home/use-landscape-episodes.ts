/*
 * Holds the state of an episode grid that can be opened only while the phone is turned. open()
 * fetches the active item's episodes, select() hands a chosen one to the caller's watch function,
 * and close() empties the grid. A set releaseId means that the grid is open, and for which work. A
 * watcher closes it when the phone is turned back or another work becomes active.
 */
import { ref, shallowRef, watch, type Ref } from 'vue'
import type { FeedContentItem } from '../content/feed-item'
import type { PublicContentCard } from '../content/public-content-card'
import { fetchConsumptionLate } from '../content/late-consumption'
import { previewEpisodeIdOf } from '../playback/feed-item-preview'

interface LandscapeEpisodesOptions {
  activeItem: Readonly<Ref<FeedContentItem | null>>
  isLandscape: Readonly<Ref<boolean>>
  watch(card: PublicContentCard, episodeId: string): void
}

/** The grid of a drama's episodes over its preview, while the phone is turned. */
export function useLandscapeEpisodes({ activeItem, isLandscape, watch: watchEpisode }: LandscapeEpisodesOptions) {
  const releaseId = ref<string | null>(null)
  const episodeIds = shallowRef<readonly string[]>([])
  const loadState = ref<'ready' | 'loading' | 'error'>('ready')
  let requests = 0

  async function open(): Promise<void> {
    const item = activeItem.value
    if (!isLandscape.value || !item) return
    requests += 1
    // This opening's own number. A later open() or close() raises the counter, and the answer is
    // then dropped after the await.
    const own = requests
    releaseId.value = item.releaseId
    loadState.value = 'loading'
    const result = await fetchConsumptionLate(item.releaseId)
    if (own !== requests || activeItem.value?.feedItemId !== item.feedItemId) return
    loadState.value = result.ok ? 'ready' : 'error'
    // An answer that arrives without a ready capability is no error: the state is 'ready' and the
    // list stays empty.
    episodeIds.value = result.ok && result.data.capability.state === 'ready' ? result.data.capability.componentIds : []
  }

  function close(): void {
    // Makes an answer still on its way outdated, so it can't fill a grid that has been closed.
    requests += 1
    releaseId.value = null
    episodeIds.value = []
  }

  function select(episodeId: string): void {
    const item = activeItem.value
    // Takes only an episode of the work for which the grid was opened, and only one that was
    // listed.
    if (!item || item.releaseId !== releaseId.value || !episodeIds.value.includes(episodeId)) return
    close()
    // Choosing the episode that the preview already shows just closes the grid.
    if (episodeId !== previewEpisodeIdOf(item)) watchEpisode(item.publicContentCard, episodeId)
  }

  watch([isLandscape, () => activeItem.value?.releaseId], ([isTurned, activeRelease]) => {
    if (releaseId.value && (!isTurned || activeRelease !== releaseId.value)) close()
  })

  return { releaseId, episodeIds, loadState, open, close, select }
}
