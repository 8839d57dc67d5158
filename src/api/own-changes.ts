import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'

/**
 * Servers answer reads from copies, which know of a change after a second at the latest. A read that speaks of what was just
 * changed waits for that. What somebody has done is therefore shown from the answer of the write.
 */
export const copies = { lagMs: 1000 }

/** These either change nothing that is read here, or their features tell an older answer from a newer one by themselves. */
const ON_ITS_OWN = null

/**
 * What a path speaks of, without its version. The first row that fits counts; a star stands for an id. A path that no row fits
 * belongs to its first word.
 */
const SUBJECTS: readonly (readonly [subject: string | null, ...paths: string[]])[] = [
  ['people', 'comments/block-author', 'privacy/blacklist', 'profiles', 'relationships', 'friend-requests'],
  ['works', 'novels', 'dramas', 'creator', 'promo-videos', 'releases/*/delist', 'creation/story-inbox'],
  ['works', 'creation/creation-tasks'],
  [
    'orders',
    'production-orders',
    'promotion-orders',
    'promo-sponsorships',
    'promo-support',
    'point-orders',
    'payments',
    'apple-iap',
  ],
  ['premieres', 'premieres', 'premiere-hub', 'premiere-slots'],
  ['settings', 'privacy', 'notifications/preferences'],
  [
    ON_ITS_OWN,
    'ad-events',
    'auth',
    'consumption',
    'danmaku',
    'events',
    'media',
    'playback-analytics',
    'reading-progress',
  ],
  [ON_ITS_OWN, 'releases', 'upload-sessions', 'voice'],
  [ON_ITS_OWN, 'creation', 'conversations', 'messages', 'notifications', 'points', 'promo-creations', 'watch-parties'],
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

/** Ends when a read can tell of the last change. Nothing: it can do so now. */
export function waitForOwnChange(path: string): Promise<void> | undefined {
  if (changes.size === 0) return undefined
  const sinceMs = monotonicNowMs() - (changes.get(subjectOf(path) ?? '') ?? -Infinity)
  return sinceMs >= 0 && sinceMs < copies.lagMs ? pause(copies.lagMs - sinceMs) : undefined
}
