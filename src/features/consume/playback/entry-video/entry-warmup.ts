/*
 * Lets a native player load an episode before the viewer opens it, and passes that player on by
 * its token. startEntryVideoWarmup fills the single slot activeEntryWarmup, warmUp brings the
 * entry from pending to ready, offerEntryWarmup marks it offered, and claimEntryWarmup empties the
 * slot and gives out the video. After an await the entry is compared with the slot, since another
 * may have taken its place. An entry that isn't claimed goes through endEntryWarmup, which also
 * drops the native player.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { serverNowMs } from '@/platform/clock'
import { shellModule } from '@/platform/shell'
import { isVideoDiagnosticsOn } from '@/platform/video-diagnostics'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { PreparedEpisode } from '../episode/episode-descriptor-source'
import { buildEpisodePrepareTask, type EpisodePrepareTask } from '../episode/episode-prepare-task'

const LIFETIME_MS = 11_500
const EXPIRY_MARGIN_MS = 2000

export interface EntryIdentity {
  readonly feedItemId: string
  readonly releaseId: string
  readonly episodeId: string
}

/** The source that a native player holds ready. */
export interface EntryVideo {
  readonly token: string
  readonly sourceUrl: string
  readonly mediaId: string
  readonly generation: number
}

export interface EntryWarmup {
  readonly identity: EntryIdentity
  /** Names the native player. */
  readonly token: string
  readonly isSessionCurrent: () => boolean
  validUntilMs: number
  state: 'pending' | 'ready' | 'offered'
  timer?: ReturnType<typeof setTimeout>
  video?: EntryVideo
}

/** There is one at a time: the episode that the viewer would open from the feed. */
export const activeEntryWarmup: { current: EntryWarmup | null } = { current: null }

let warmupCount = 0

export const isEntryWarmupUsable = ({ isSessionCurrent, validUntilMs }: EntryWarmup): boolean =>
  isSessionCurrent() && serverNowMs() < validUntilMs

export function releaseEntryVideoToken(token: string): void {
  try {
    shellModule('lumoEpisodeEntryVideo')?.dropEntryVideo(token)
  } catch {
    // It is gone already.
  }
}

export function endEntryWarmup(warmup: EntryWarmup): void {
  // The timer or a late answer may want to end an entry that has already been replaced; this check
  // keeps it from clearing the successor.
  if (activeEntryWarmup.current !== warmup) return
  activeEntryWarmup.current = null
  clearTimeout(warmup.timer)
  releaseEntryVideoToken(warmup.token)
}

export function cancelUnofferedEntryWarmup(): void {
  const warmup = activeEntryWarmup.current
  // An offered entry stays, since a page may be about to claim it; its timer can still end it.
  if (warmup && warmup.state !== 'offered') endEntryWarmup(warmup)
}

export function cancelEntryWarmup(token: string): void {
  const warmup = activeEntryWarmup.current
  if (warmup?.token === token) endEntryWarmup(warmup)
}

/** Has a native player load the episode that a viewer of its preview will probably open. Phones without one do nothing. */
export async function startEntryVideoWarmup(identity: EntryIdentity, prepared: PreparedEpisode): Promise<void> {
  if (activeEntryWarmup.current) endEntryWarmup(activeEntryWarmup.current)
  // Keeps tokens apart when two warm-ups start in the same millisecond.
  warmupCount += 1
  const warmup: EntryWarmup = {
    identity,
    token: `entry-${Date.now()}-${warmupCount}`,
    isSessionCurrent: getConsumerSession().captureSession().isCurrent,
    validUntilMs: prepared.validUntilMs,
    state: 'pending',
  }
  activeEntryWarmup.current = warmup
  try {
    const isReady = await warmUp(warmup, prepared)
    if (!isReady) endEntryWarmup(warmup)
  } catch {
    endEntryWarmup(warmup)
  }
}

/** True also when another warm-up took over: then there is nothing left to end. */
async function warmUp(warmup: EntryWarmup, prepared: PreparedEpisode): Promise<boolean> {
  const isReplaced = (): boolean => activeEntryWarmup.current !== warmup
  const [access, descriptor] = await Promise.all([prepared.access, prepared.descriptor])
  // Whoever emptied or refilled the slot has already dropped this token.
  if (isReplaced()) return true
  const { episodeId } = warmup.identity
  const task = descriptor.ok ? taskOf(descriptor.data, episodeId, prepared.validUntilMs) : undefined
  const capability = access.ok ? access.data.capability : undefined
  const isOpen = capability?.state === 'ready' && capability.componentIds.includes(episodeId)
  if (!task || !isOpen || !isEntryWarmupUsable(warmup)) return false
  // Counted from here, not from the start of the warm-up: a task that expires in 60 s gives 11.5
  // s, one that expires in 5 s gives 5 s.
  warmup.validUntilMs = Math.min(task.expiresAtMs, serverNowMs() + LIFETIME_MS)
  // Runs on until the entry is claimed or ended, also while the native player is still loading.
  warmup.timer = setTimeout(() => endEntryWarmup(warmup), warmup.validUntilMs - serverNowMs())
  const { sourceUrl, mediaId, generation } = task
  const module = shellModule('lumoEpisodeEntryVideo')
  // Without the native module the result is undefined, which counts as not warm.
  const isWarm = (await module?.warmEntryVideo(warmup.token, sourceUrl, isVideoDiagnosticsOn())) === true
  if (isReplaced()) return true
  // The session or the time may have run out during the load.
  if (!isWarm || !isEntryWarmupUsable(warmup)) return false
  warmup.video = { token: warmup.token, sourceUrl, mediaId, generation }
  warmup.state = 'ready'
  return true
}

function taskOf(
  descriptor: PlaybackDescriptor,
  episodeId: string,
  validUntilMs: number,
): EpisodePrepareTask | undefined {
  if (descriptor.purpose !== 'full_episode' || descriptor.episodeId !== episodeId) return undefined
  const task = buildEpisodePrepareTask(descriptor, validUntilMs, 'unknown')
  // With exactly 2000 ms left a task is refused; 2001 ms is enough. Without a task the chain gives
  // undefined, which is falsy too.
  const isUsable = task?.sourceUrl.startsWith('https://') && task.expiresAtMs > serverNowMs() + EXPIRY_MARGIN_MS
  return isUsable ? task : undefined
}

/** Gives the token for the player page when exactly this entry is ready. */
export function offerEntryWarmup({ feedItemId, releaseId, episodeId }: EntryIdentity): string | null {
  const warmup = activeEntryWarmup.current
  if (warmup?.state !== 'ready' || !isEntryWarmupUsable(warmup)) return null
  const { identity } = warmup
  const isSame =
    identity.feedItemId === feedItemId && identity.releaseId === releaseId && identity.episodeId === episodeId
  if (!isSame) return null
  // A second offer of the same entry finds this state and gets null.
  warmup.state = 'offered'
  return warmup.token
}

/** Whether the token that a page was opened with names a player for its episode. */
export function isEntryWarmupOffered(token: string, releaseId: string, episodeId: string): boolean {
  const warmup = activeEntryWarmup.current
  if (warmup?.token !== token || warmup.state !== 'offered' || !isEntryWarmupUsable(warmup)) return false
  return warmup.identity.releaseId === releaseId && warmup.identity.episodeId === episodeId
}

/** Hands the player over. From then on the page owns the token, and releases it. */
export function claimEntryWarmup(token: string, releaseId: string, descriptor: PlaybackDescriptor): EntryVideo | null {
  const warmup = activeEntryWarmup.current
  // A foreign token leaves the active entry alone, while a mismatch further down ends it.
  if (!warmup || warmup.token !== token) return null
  const { video } = warmup
  // The page may come with another descriptor than the one that was warmed up, so media,
  // generation and address must all still match.
  const isRight =
    video !== undefined &&
    isEntryWarmupOffered(token, releaseId, descriptor.episodeId ?? '') &&
    descriptor.purpose === 'full_episode' &&
    video.mediaId === descriptor.mediaId &&
    video.generation === descriptor.generation &&
    descriptor.sources.some(({ url }) => url === video.sourceUrl)
  if (!isRight) {
    endEntryWarmup(warmup)
    return null
  }
  // Not done through endEntryWarmup, which would drop the token that the page now owns.
  activeEntryWarmup.current = null
  clearTimeout(warmup.timer)
  return video
}
