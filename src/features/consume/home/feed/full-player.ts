/*
 * Leads from a card or an ended preview to the player or a detail page. A tap and the end of a
 * preview share one way into the player, which gathers what the player can take over, builds the
 * address and opens it. A single flag covers the whole opening and stays set after success until
 * the viewer is back; meanwhile no second player opens and the countdown is withheld. A failed
 * opening undoes the preparations and may start the preview again.
 */
import { computed } from 'vue'
import { minorModeViewingBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { withQuery } from '@/lib/query'
import { isDocumentHidden } from '@/platform/app-visibility'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import { isVideoDiagnosticsOn } from '@/platform/video-diagnostics'
import type { PublicContentCard } from '../../content/public-content-card'
import { stashHomePlaybackHandoff, takeHomePlaybackHandoff } from '../../playback/analytics/home-playback-handoff'
import type { PlaybackAnalytics } from '../../playback/analytics/playback-analytics'
import { cancelEntryWarmup, offerEntryWarmup } from '../../playback/entry-video/entry-warmup'
import type { HomePlaybackSnapshot, PreviewEndDecision } from '../../playback/home/home-playback-types'
import type { EpisodeHandoffPreparer } from './episode-handoff'
import type { HomeFeedCore } from './home-feed-core'
import { nextEpisodeOffer, previewCountdownText } from './next-episode-offer'

export type PreviewEndMode = 'replay' | 'blocked' | 'advance'

interface FullPlayerParts {
  analytics: Pick<PlaybackAnalytics, 'currentSessionId'>
  preparer: EpisodeHandoffPreparer
  previewEndMode?: () => PreviewEndMode
}

/**
 * Kinds that are not listed here go to the drama detail page.
 */
const DETAIL_PAGES: Record<string, string> = {
  novel: '/pages/consume/novel-detail',
  promo_video: '/pages/consume/promo-video-detail',
}

/** The ways from a card into the work. */
export function createFullPlayer(core: HomeFeedCore, { analytics, preparer, previewEndMode }: FullPlayerParts) {
  const { view, memory, playback } = core
  let isOpening = false

  function openCard({ contentKind, releaseId }: PublicContentCard): void {
    void openPage(DETAIL_PAGES[contentKind] ?? '/pages/consume/drama-detail', { releaseId })
  }

  async function watchFull(
    card: PublicContentCard,
    wantedEpisodeId?: string | null,
    isLandscape = false,
    resumePositionMs?: number,
    handsOver = true,
  ): Promise<void> {
    if (minorModeViewingBlock.value) return
    if (card.contentKind === 'novel') return openCard(card)
    // Set before anything is awaited, so the second of two quick taps already finds it.
    if (isOpening) return
    isOpening = true
    const { releaseId } = card
    const episodeId = wantedEpisodeId?.trim() ? wantedEpisodeId : undefined
    const active = core.activeContentItem()
    const isOnStage = active?.releaseId === releaseId
    // The running session goes along only when the card belongs to the entry on stage. The
    // automatic step after a preview hands none over.
    const homeSessionId = handsOver && isOnStage ? analytics.currentSessionId(releaseId) : null
    const sessionId = stashHomePlaybackHandoff(homeSessionId, releaseId, episodeId)
    // Warming is for a start from the beginning of the entry on stage, so a resume position rules
    // it out.
    const mayWarm = !minorModeEnabled.value && resumePositionMs === undefined && isOnStage
    const entryVideo =
      mayWarm && episodeId ? offerEntryWarmup({ feedItemId: active.feedItemId, releaseId, episodeId }) : null
    if (!minorModeEnabled.value && episodeId) preparer.handoff(releaseId, episodeId)
    const url = withQuery('/pages/consume/player', {
      releaseId,
      episodeId,
      source: 'home-feed',
      landscape: isLandscape ? '1' : null,
      homeEntryTapAt: isVideoDiagnosticsOn() ? Date.now() : null,
      entryVideo,
      resumePositionMs,
      homePlaybackSessionId: sessionId,
    })
    const outcome = await openPage(url)
    if (outcome.ok) return
    // No player has opened to collect the handoff, so it is taken out again.
    if (sessionId) takeHomePlaybackHandoff(sessionId, releaseId, episodeId)
    isOpening = false
    const { player, playbackRequested } = playback.snapshot.value
    // The viewer may have moved to another entry while the page was opening, and that one must not
    // be rewound.
    const isStillThere = core.activeItem()?.feedItemId === active?.feedItemId
    // From the beginning, as if it had been played again at once.
    const isOver = isStillThere && player.state === 'ended' && playbackRequested
    if (isOver && playback.beginSeekGesture()) playback.endSeekGesture(0)
    if (entryVideo) cancelEntryWarmup(entryVideo)
    // After any other reason the viewer was led elsewhere or went back, and has nothing to try again.
    if (outcome.reason === 'failed') showToast({ text: '暂时无法打开完整剧，请重试' })
  }

  const offerFor = (snapshot: HomePlaybackSnapshot) =>
    view.mode.value === 'ready' ? nextEpisodeOffer(core.activeContentItem(), snapshot) : null

  function endMode(): PreviewEndMode {
    // A page out of sight never advances by itself, whatever the given mode says.
    if (!memory.isVisible || isDocumentHidden()) return 'blocked'
    return previewEndMode?.() ?? 'advance'
  }

  function onPreviewEnded(snapshot: HomePlaybackSnapshot): PreviewEndDecision {
    // Checked first: a tap may have begun an opening just before the preview ended, and a replay
    // would play on beneath it.
    if (isOpening) return 'navigate'
    const offer = offerFor(snapshot)
    const mode = endMode()
    // Without an offer the preview replays even in blocked mode; blocked holds back only a step
    // that exists.
    if (!offer || mode === 'replay') return 'replay'
    if (mode === 'blocked') return 'stay'
    // An offer with a resume position of 9000 opens the player with resumePositionMs=9000.
    void watchFull(offer.card, offer.episodeId, false, offer.resumePositionMs, false)
    return 'navigate'
  }

  const previewCountdown = computed(() => {
    const snapshot = playback.snapshot.value
    return !isOpening && endMode() === 'advance' ? previewCountdownText(offerFor(snapshot), snapshot) : null
  })

  return {
    openCard,
    watchFull,
    endMode,
    onPreviewEnded,
    previewCountdown,
    /** The viewer is back. */
    forgetOpening: () => void (isOpening = false),
  }
}
