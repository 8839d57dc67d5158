import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'
import { changedPaths, copies } from './own-changes'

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
  ['account', 'auth/me', 'auth/phone-change(?!/)'],
  // Signing in, the right to answer, and files on their way.
  [ON_ITS_OWN, 'auth', 'interview-invites/*/exchange', 'upload-sessions', 'voice'],
  [ON_ITS_OWN, 'watch-parties/*/(events|commands)'],
  // These tell an older answer from a newer one by themselves.
  [ON_ITS_OWN, 'creation', 'conversations', 'messages', 'notifications', 'points', 'promo-creations'],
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

/** When the thing that a path speaks of was changed last. */
export function changedAtMs(path: string): number {
  for (const [changed, atMs] of changedPaths) {
    const subject = subjectOf(changed)
    if (subject !== null) changes.set(subject, atMs)
  }
  changedPaths.clear()
  return changes.get(subjectOf(path) ?? '') ?? -Infinity
}

/** For how long a read may not know of the last change. */
export function lagLeftMs(path: string): number {
  const sinceMs = monotonicNowMs() - changedAtMs(path)
  return sinceMs >= 0 ? Math.max(0, copies.lagMs - sinceMs) : 0
}

/** Ends when a read can tell of the last change. Nothing: it can do so now. */
export function waitForOwnChange(path: string): Promise<void> | undefined {
  const lagMs = lagLeftMs(path)
  return lagMs > 0 ? pause(lagMs) : undefined
}
