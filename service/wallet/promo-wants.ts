/*
 * Counts the wants that users add to a promo video, kept in finance.wants as one set of
 * idempotency keys per user and video.
 */
import type { PromoVideo } from '../catalogue/work'
import type { World } from '../world'

const LIMIT = 5
const DAY_MS = 24 * 3_600_000

/** Videos whose time is over. */
export const CLOSED_VIDEOS = ['promo-village']
/** Here everybody has said it as often as they may. */
const BELOVED_VIDEOS = ['promo-salt']

/**
 * describeWant matches the end of this mark, so the release id has to come last, after a space.
 */
const markOf = (userId: string, { releaseId }: PromoVideo): string => `${userId} ${releaseId}`

export function describeWant({ finance }: World, userId: string, video: PromoVideo) {
  const { releaseId, views, publishedAt } = video
  const isClosed = CLOSED_VIDEOS.includes(releaseId)
  // The given user's own entry is among these, so the total includes it.
  const others = [...finance.wants].filter(([mark]) => mark.endsWith(` ${releaseId}`))
  const before = BELOVED_VIDEOS.includes(releaseId) ? LIMIT : 0
  return {
    viewerCount: before + (finance.wants.get(markOf(userId, video))?.size ?? 0),
    limit: LIMIT,
    totalCount: Math.round(views / 120) + others.reduce((sum, [, keys]) => sum + keys.size, before),
    canContribute: !isClosed,
    deadline: new Date(Date.parse(publishedAt) + (isClosed ? 30 : 3650) * DAY_MS).toISOString(),
  }
}

/** The same key counts once. */
export function contributeWant(world: World, userId: string, video: PromoVideo, key: string) {
  const { wants } = world.finance
  const keys = wants.get(markOf(userId, video)) ?? new Set()
  const { viewerCount, limit, canContribute } = describeWant(world, userId, video)
  // A refused want stores nothing. A key that was accepted earlier still reports contributed as
  // true, even at the limit.
  if (canContribute && viewerCount < limit) wants.set(markOf(userId, video), keys.add(key))
  return { ...describeWant(world, userId, video), contributed: keys.has(key) }
}
