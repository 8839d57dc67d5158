/*
 * Builds the handlers that lead from a drama's page to its lists, author, original story and
 * player. Each one calls the drama getter when it runs, so it follows the view as it is then, and
 * opens nothing when a needed author, ready story or episode is missing.
 */
import { showActionSheet } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import type { DramaDetailView } from './drama-detail-view'

/** Where a drama's page leads to. */
export function createDramaDestinations(drama: () => DramaDetailView) {
  const openList = (path: string) => () => void openPage(path, { releaseId: drama().card?.releaseId })

  return {
    openCreators: openList('/pages/consume/creator-list'),
    openCast: openList('/pages/consume/cast-list'),
    openReviews: openList('/pages/consume/reviews-list'),

    openAuthor(): void {
      const { ownerUserId: userId, ownerDisplayName: name } = drama().card ?? {}
      if (userId) void openPage('/pages/consume/author-profile', { userId, name })
    },

    openOriginalStory(): void {
      const story = drama().originalStory
      if (story?.state === 'ready') void openPage('/pages/consume/novel-detail', { releaseId: story.card.releaseId })
    },

    async play(): Promise<void> {
      // Read once before the sheet is awaited, so the chosen index still fits the list that the
      // labels came from.
      const { canPlay, episodeIds, card } = drama()
      if (!canPlay || !card) return
      const labels = episodeIds.map((_, index) => `第 ${index + 1} 集`)
      // A single episode skips the sheet and plays index 0; choosing 第 2 集 is index 1.
      const chosen = labels.length > 1 ? await showActionSheet(labels, '选集') : 0
      const episodeId = chosen === undefined ? undefined : episodeIds[chosen]
      if (episodeId) await openPage('/pages/consume/player', { releaseId: card.releaseId, episodeId })
    },
  }
}
