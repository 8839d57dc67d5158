import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'

/**
 * Servers answer reads from copies, which know of a change after a second at the latest. A read that speaks of what was just
 * changed waits for that. What somebody has done is therefore shown from the answer of the write.
 */
export const copies = { lagMs: 1000 }

/** Nothing waits for a change of these, and they for none. */
const ON_ITS_OWN = null

/**
 * What a path speaks of, without its version. The first row that fits counts; a star stands for an id. A path that no row fits
 * belongs to its first word.
 */
const SUBJECTS: readonly (readonly [subject: string | null, ...paths: string[]])[] = [
  // The live evening.
  [ON_ITS_OWN, 'premieres/*/(live.*|program.*|poster.*|danmaku|assists|resume|credits-music)'],
  ['premieres', 'premieres', 'premiere-hub', 'premiere-slots'],
  ['people', 'comments/block-author', 'privacy/blacklist', 'profiles', 'relationships', 'friend-requests'],
  ['works', 'novels', 'dramas', 'creator', 'promo-videos', 'releases/*/delist', 'creation/story-inbox'],
  ['works', 'creation/creation-tasks'],
  ['shares', 'releases/*/story-share-actions'],
  [
    'orders',
    'production-orders',
    'promotion-orders',
    'point-orders',
    'promo-sponsorships',
    'promo-support',
    'payments',
    'apple-iap',
  ],
  ['settings', 'privacy', 'notifications/preferences'],
  // Watching and reading.
  [ON_ITS_OWN, 'ad-events', 'consumption', 'danmaku', 'events', 'media', 'playback-analytics', 'reading-progress'],
  [ON_ITS_OWN, 'releases', 'minor-mode/viewing'],
  // Signing in, the right to answer, and files on their way.
  [ON_ITS_OWN, 'auth', 'interview-invites/*/exchange', 'upload-sessions', 'voice'],
  // These tell an older answer from a newer one by themselves.
  [ON_ITS_OWN, 'creation', 'conversations', 'messages', 'notifications', 'points', 'promo-creations', 'watch-parties'],
  [ON_ITS_OWN, 'apple-iap/products'],
]

const ROWS = SUBJECTS.flatMap(([subject, ...paths]) =>
  paths.map((path) => ({ subject, pattern: new RegExp(`^${path.replaceAll('*', '[^/]+')}(?![^/:?])`) })),
)

function subjectOf(path: string): string | null {
  const [, rest = path] = /\/api\/v\d+\/(.*)/.exec(path) ?? []
  const row = ROWS.find(({ pattern }) => pattern.test(rest))
  return row ? row.subject : (/^[^/:?]*/.exec(rest)?.[0] ?? null)
}

/** When each subject was changed last. */
const changes = new Map<string, number>()

/** Call it when the server has taken a write, or may have. The request client does so by itself. */
export function noteOwnChange(path: string): void {
  const subject = subjectOf(path)
  if (subject !== null) changes.set(subject, monotonicNowMs())
}

/** When the thing that a path speaks of was changed last. */
export const changedAtMs = (path: string): number => changes.get(subjectOf(path) ?? '') ?? -Infinity

/** For how long a read may not know of the last change. */
export function lagLeftMs(path: string): number {
  if (changes.size === 0) return 0
  const sinceMs = monotonicNowMs() - changedAtMs(path)
  return sinceMs >= 0 ? Math.max(0, copies.lagMs - sinceMs) : 0
}

/** Ends when a read can tell of the last change. Nothing: it can do so now. */
export function waitForOwnChange(path: string): Promise<void> | undefined {
  const lagMs = lagLeftMs(path)
  return lagMs > 0 ? pause(lagMs) : undefined
}
