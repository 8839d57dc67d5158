/*
 * Keeps at most one open session for a surface and passes its snapshots to the queue. activate
 * either goes on in the open session or finishes it and starts another; observe and suspend feed
 * the player's reports into it, and finish closes it. Access to the session, except in markFailed,
 * goes through currentSession, so once the viewer has changed there is no session to find and
 * nothing more is sent for the old one.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { CLIENT_BUILD, CLIENT_VERSION } from '@/lib/client-version'
import { monotonicNowMs } from '@/platform/clock'
import { nativePlatformName } from '@/platform/system-info'
import { captureAnalyticsActor } from './analytics-actor'
import { analyticsQueue, type AnalyticsQueue } from './analytics-queue'
import { createAnalyticsSession, type AnalyticsSession } from './analytics-session'
import type { AnalyticsSnapshot, AnalyticsSurface, EndReason } from './analytics-snapshot'
import { createVisitorId, playbackVisitor, type AnalyticsActor } from './visitor-id'

export { resetPlaybackVisitorId } from './visitor-id'

/** One moment on both clocks. */
export interface ActivationTime {
  /**
   * first_frame_ms is measured from monotonicMs, while unixMs only becomes activated_at.
   */
  readonly monotonicMs: number
  readonly unixMs: number
}

export interface PlaybackActivation {
  releaseId: string
  episodeId?: string | null
  mediaId?: string | null
  homePreviewSource?: string | null
  originHomeSessionId?: string | null
  /** When the viewer asked for the video, if that was before now. */
  startedAt?: ActivationTime | null
}

export type PlaybackAnalytics = ReturnType<typeof createPlaybackAnalytics>

/** Records how the videos of a surface are watched, one session for each video. Nothing of it ever reaches the user. */
export function createPlaybackAnalytics(surface: AnalyticsSurface, queue: AnalyticsQueue = analyticsQueue) {
  let current: { actor: AnalyticsActor; session: AnalyticsSession } | undefined

  /** Sessions of a user who is gone are dropped unsent. */
  const currentSession = (): AnalyticsSession | undefined => (current?.actor.isCurrent() ? current.session : undefined)

  function finish(reason: EndReason): void {
    const session = currentSession()
    // Cleared before the last upload, so a second finish finds nothing and no session ends twice.
    current = undefined
    session?.finish(reason)
  }

  function start(video: PlaybackActivation, previewSource: string | null): string | null {
    // With __PHONE__ set, a missing platform name means that nothing is recorded; otherwise it
    // means h5.
    const platform = nativePlatformName() ?? (__PHONE__ ? undefined : 'h5')
    const actor = platform && captureAnalyticsActor()
    if (!actor) return null
    const { monotonicMs, unixMs } = video.startedAt ?? activationTime()
    const snapshot: AnalyticsSnapshot = {
      session_id: createVisitorId(),
      visitor_id: playbackVisitor.idOf(actor),
      origin_home_session_id: video.originHomeSessionId ?? null,
      surface,
      release_id: video.releaseId,
      episode_id: video.episodeId || null,
      media_id: video.mediaId || null,
      ...(surface === 'home' && { home_preview_source: previewSource }),
      platform,
      app_version: `${CLIENT_VERSION}+${CLIENT_BUILD}`,
      activated_at: new Date(unixMs).toISOString(),
      sequence: 1,
      first_frame_ms: null,
      watched_ms: 0,
      duration_ms: null,
      completed: false,
      end_reason: null,
    }
    // Each session keeps the actor it began with, and the queue asks that actor again before
    // sending.
    const upload = (next: AnalyticsSnapshot): void => queue.enqueue(actor, next)
    current = { actor, session: createAnalyticsSession(snapshot, monotonicMs, upload) }
    // The first snapshot goes out as it is, with sequence 1; change would raise it to 2.
    upload(snapshot)
    return snapshot.session_id
  }

  return {
    /** Gives the session's id; null when nothing is recorded. The same video goes on in its session. */
    activate(video: PlaybackActivation): string | null {
      // An empty release id leaves the open session running.
      if (!video.releaseId) return null
      // The preview source is told only together with a media id; until then it's null, and
      // fillGaps can add it later.
      const previewSource = surface === 'home' && video.mediaId ? (video.homePreviewSource ?? null) : null
      const session = currentSession()
      if (session && isSameVideo(session.snapshot(), video)) {
        fillGaps(session, video, previewSource)
        return session.snapshot().session_id
      }
      // The old session must end first, since start overwrites current and the end would then go
      // untold.
      finish('swipe')
      try {
        return start(video, previewSource)
      } catch {
        return null
      }
    },

    /** `isHeld`: the video plays, but not because somebody watches it. */
    observe(player: PlayerSnapshot, isVisible: boolean, isHeld: boolean): void {
      // A hidden page counts as an interruption, and what was watched before it is sent at once.
      if (isVisible) currentSession()?.observe(player, isHeld)
      else currentSession()?.suspend()
    },

    // No check of the actor is needed here: this sets a flag without uploading anything.
    markFailed: () => current?.session.markFailed(),
    suspend: () => currentSession()?.suspend(),
    finish,
    dispose: () => finish('exit'),
    isVisible: () => true,
    activationTime,

    currentSessionId(releaseId: string): string | null {
      const snapshot = currentSession()?.snapshot()
      return snapshot?.release_id === releaseId ? snapshot.session_id : null
    },
  }
}

const activationTime = (): ActivationTime => ({ monotonicMs: monotonicNowMs(), unixMs: Date.now() })

/** What isn't known yet may still turn out to be the same. */
function isSameVideo(known: AnalyticsSnapshot, { releaseId, episodeId, mediaId }: PlaybackActivation): boolean {
  // Known e1 against nothing may be the same video, e1 against e2 is another.
  const mayBeSame = (one: string | null, other?: string | null): boolean => !one || !other || one === other
  return known.release_id === releaseId && mayBeSame(known.episode_id, episodeId) && mayBeSame(known.media_id, mediaId)
}

/**
 * Adds only what the session lacks and never replaces an id; with nothing to add there is no
 * upload.
 */
function fillGaps(session: AnalyticsSession, video: PlaybackActivation, previewSource: string | null): void {
  const known = session.snapshot()
  const gaps: Partial<AnalyticsSnapshot> = {}
  if (!known.episode_id && video.episodeId) gaps.episode_id = video.episodeId
  if (!known.media_id && video.mediaId) gaps.media_id = video.mediaId
  if (!known.home_preview_source && previewSource) gaps.home_preview_source = previewSource
  if (Object.keys(gaps).length > 0) session.change(gaps)
}
