/*
 * Puts the query into memory and view, then loads the episode, or fills in a fixed sample without
 * loading. An entry video offered by the feed is claimed before the load and cancelled after it.
 * feedPictureOf() separately finds a picture in the feed's snapshot to show for an episode.
 */
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { classifyAspect } from '@/lib/aspect'
import { shellModule } from '@/platform/shell'
import { getHomeFeedStore } from '../../home/feed/home-feed-store'
import { takeHomePlaybackHandoff } from '../../playback/analytics/home-playback-handoff'
import { cancelEntryWarmup, isEntryWarmupOffered } from '../../playback/entry-video/entry-warmup'
import { pickPlaybackSource } from '../../playback/playback-source'
import { buildEpisodePlayerModel } from '../episode-player-model'
import type { PlayerPageQuery } from './page-query'
import type { EntryPicture, PlayerPageCore } from './player-page-core'

/** Begins with what the page was opened for. */
export function startPlayerPage(core: PlayerPageCore, query: PlayerPageQuery): void {
  const { view, memory } = core
  const { releaseId, episodeId, resumePositionMs, homeEntryTapAt } = query
  memory.shareToken = query.shareToken
  memory.pendingCommentId = query.commentId
  view.isCleanMode.value = query.isCleanMode
  // Ends here for a sample: no handoff is taken, no resume point is set and nothing is loaded.
  if (query.isSample) return showSample(core, query)
  if (query.isFromHome) {
    memory.homeHandoff = takeHomePlaybackHandoff(query.homePlaybackSessionId, releaseId, episodeId || null)
  }
  // Set before the load begins. Position 0 can't occur here, because the query reader has already
  // made it null.
  if (resumePositionMs !== null) memory.resume = { releaseId, episodeId, positionMs: resumePositionMs }
  view.isReady.value = true
  const entryVideoToken = claimOffer(query)
  // The same token goes to memory, to the load and to the final cancel, which runs whether the
  // load succeeds or fails. It is empty when nothing was claimed.
  memory.offeredVideoToken = entryVideoToken
  void core
    .load(releaseId, episodeId, { homeEntryTapAt, entryVideoToken })
    .finally(() => cancelEntryWarmup(entryVideoToken))
}

/** The feed may hold a player ready for this very episode. */
function claimOffer({ entryVideoToken, releaseId, episodeId, resumePositionMs }: PlayerPageQuery): string {
  // A resume position or minor mode rules the entry video out, even when the feed has offered one.
  if (resumePositionMs !== null || minorModeEnabled.value) return ''
  if (!entryVideoToken || !isEntryWarmupOffered(entryVideoToken, releaseId, episodeId)) return ''
  try {
    // Without the module the optional call does nothing. A throw is swallowed, and the token is
    // still returned.
    shellModule('lumoEpisodeEntryVideo')?.stageEntryVideoHost(entryVideoToken)
  } catch {
    // The video itself tells when it can't be shown.
  }
  return entryVideoToken
}

function showSample({ view }: PlayerPageCore, { releaseId, episodeId }: PlayerPageQuery): void {
  view.model.value = buildEpisodePlayerModel({
    host: 'app',
    releaseId,
    episodeId,
    episodeIds: Array.from({ length: 79 }, (_, index) => `episode-${index + 1}`),
    episode: 2,
    title: '夜色同行',
    synopsis: '雨夜的末班车上，她认出了十年前失约的人。',
    resourceAvailability: 'available',
  })
  view.engagement.favorite = { isOn: true, isUnconfirmed: false }
}

/** What the viewer has just seen of this very episode in the feed. */
export function feedPictureOf({ releaseId, episodeId }: Record<string, string>): EntryPicture | null {
  const { items } = getHomeFeedStore().getSnapshot()
  // Finds the first content item of the work; the episode is checked further down.
  const item = items.find((shown) => shown.itemType === 'content' && shown.releaseId === releaseId)
  if (item?.itemType !== 'content') return null
  const { previewPlayback, previewPosterUrl, publicContentCard } = item
  // A preview of another episode would show the wrong picture. Without an episode id or a preview
  // there is nothing to compare, and the search for a picture goes on.
  if (episodeId && previewPlayback && previewPlayback.episodeId !== episodeId) return null
  // Goes from the most specific to the most general: the preview's poster, the item's poster, then
  // the cover of the work. If all are empty, the result is null.
  const url = previewPlayback?.posterUrl || previewPosterUrl || publicContentCard.coverUrl
  const source = previewPlayback ? pickPlaybackSource(previewPlayback) : undefined
  return url ? { url, isUpright: classifyAspect(source).orientation === 'portrait' } : null
}
