import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'
import { copies, ownChanges } from './own-changes'

/** Nothing waits for a change of these, and they for none. */
const ON_ITS_OWN = null

/**
 * What a path speaks of, without its version. The first row that fits counts; a star stands for an id. A path that no row fits
 * belongs to its first word.
 */
const SUBJECTS: readonly (readonly [subject: string | null, ...paths: string[]])[] = [
  // Questions that are sent as a POST, and codes. A proof opens its ticket, so it counts.
  [ON_ITS_OWN, 'premieres/*/(signatures|participant-otp|ticket-proofs|ticket/entry)'],
  [ON_ITS_OWN, 'premieres/ceremony-voice-quote', 'account-closure/challenge', 'profiles/*/qr-card'],
  [ON_ITS_OWN, 'ai/text-suggestions'],
  // The live evening.
  [ON_ITS_OWN, 'premieres/*/(live-*|program|program-items|stitched.*|ceremony-audio|danmaku)'],
  [ON_ITS_OWN, 'premieres/*/(poster|poster-share-events)'],
  ['premieres', 'premieres', 'premiere-hub', 'premiere-slots'],
  ['people', 'comments/block-author', 'privacy/blacklist', 'profiles', 'relationships', 'friend-requests'],
  ['works', 'novels', 'dramas', 'creator', 'promo-videos', 'releases/*/delist', 'creation/story-inbox'],
  ['works', 'creation/creation-tasks'],
  ['shares', 'releases/*/story-share-actions'],
  [ON_ITS_OWN, 'apple-iap/products'],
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
  ['danmaku', 'danmaku/preferences'],
  // Watching and reading.
  [ON_ITS_OWN, 'ad-events', 'consumption', 'danmaku', 'events', 'media', 'playback-analytics', 'reading-progress'],
  [ON_ITS_OWN, 'releases', 'minor-mode/viewing'],
  ['account', 'auth/me', 'auth/sessions', 'auth/phone-change(?!/)', 'auth/password/reset/current'],
  ['legal consent', 'auth/legal-consent'],
  ['AI consent', 'auth/ai-consent'],
  // Signing in, the right to answer, and files on their way.
  [ON_ITS_OWN, 'auth', 'interview-invites/*/exchange', 'upload-sessions', 'voice'],
  [ON_ITS_OWN, 'watch-parties/*/(events|commands)'],
  // These tell an older answer from a newer one by themselves.
  [ON_ITS_OWN, 'creation', 'conversations', 'messages', 'notifications', 'points', 'promo-creations'],
]

/** What else a change of these paths changes. */
const FURTHER_SUBJECTS: typeof SUBJECTS = [
  // Nobody sees what somebody has said whom they have blocked.
  ['comments', 'comments/block-author', 'privacy/blacklist'],
  // Whoever accepts an invitation in a message is let into the room.
  ['watch-parties', 'messages/*/watch-party-invite/redeem'],
  // An application decides whether its drama may have another premiere.
  ['works', 'premieres(?!/)'],
]

const patternsOf = (rows: typeof SUBJECTS) =>
  rows.flatMap(([subject, ...paths]) =>
    paths.map((path) => ({ subject, pattern: new RegExp(`^${path.replaceAll('*', '[^/?]+')}(?![^/:?])`) })),
  )
const ROWS = patternsOf(SUBJECTS)
const FURTHER_ROWS = patternsOf(FURTHER_SUBJECTS)

const withoutVersion = (path: string): string => path.replace(/^.*\/api\/v\d+\//, '')

function subjectOf(path: string): string | null {
  const rest = withoutVersion(path)
  const row = ROWS.find(({ pattern }) => pattern.test(rest))
  return row ? row.subject : (/^[^/:?]*/.exec(rest)?.[0] ?? null)
}

const changes = (path: string, subject: string): boolean =>
  subjectOf(path) === subject ||
  FURTHER_ROWS.some((row) => row.subject === subject && row.pattern.test(withoutVersion(path)))

/** When the thing that a path speaks of was just changed, in this order. */
export function changesOfMs(path: string): number[] {
  const subject = subjectOf(path)
  if (subject === null) return []
  return ownChanges.filter((change) => changes(change.path, subject)).map(({ atMs }) => atMs)
}

/** For how long a read may not know of the last change. */
export function lagLeftMs(path: string): number {
  const sinceMs = monotonicNowMs() - (changesOfMs(path).at(-1) ?? -Infinity)
  return sinceMs >= 0 ? Math.max(0, copies.lagMs - sinceMs) : 0
}

/** Ends when a read can tell of the last change. Nothing: it can do so now. */
export function waitForOwnChange(path: string): Promise<void> | undefined {
  const lagMs = lagLeftMs(path)
  return lagMs > 0 ? pause(lagMs) : undefined
}
