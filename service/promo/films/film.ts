/*
 * Holds the rules by which a film is coded and reviewed. No timer runs: submitting or retrying
 * notes a time, and filmsOf later compares it with the clock through settleReview and vodStateOf.
 * Changes are made on the film itself.
 */
import type { Promo } from '../../creation/works/promos'
import { now, type PromoWorld } from '../promo-world'
import type { Film } from './film-record'

const REGISTERED_MS = 1500
const CODED_MS = 8000
const REVIEWED_MS = 20_000

export function vodStateOf({ coding, vodState }: Film, atMs: number): Promo['vodState'] {
  if (!coding) return vodState
  const elapsedMs = atMs - coding.startedAtMs
  // A delivered film is listed from second 52 of its production, but its coding starts at second
  // 58. In between the elapsed time is negative.
  if (elapsedMs < 0) return 'none'
  if (elapsedMs < REGISTERED_MS) return 'registered'
  if (elapsedMs < CODED_MS) return 'transcoding'
  return coding.isDoomed ? 'failed' : 'ready'
}

/** A title with "不通过" is rejected, everything else is published. */
export function settleReview(promos: PromoWorld, film: Film): void {
  // Clearing the submission below makes each decision happen once. Its time must be copied first.
  if (!film.submission || now(promos) < film.submission.decidedAtMs) return
  const isRejected = film.title.includes('不通过')
  film.decidedAtMs = film.submission.decidedAtMs
  film.submission = undefined
  film.reviewStatus = isRejected ? 'rejected' : 'published'
  film.reviewReason = isRejected ? '标题里有不合适的词，请修改后再提交' : null
  film.releaseId = isRejected ? null : `${film.assetId}-release`
  film.publishedAt = isRejected ? null : new Date().toISOString()
}

export function submit(promos: PromoWorld, film: Film): NonNullable<Film['submission']> {
  // A pending submission keeps its id and deadline, so submitting again doesn't prolong the
  // review.
  film.submission ??= { id: `submission-${film.assetId}-${film.draftSequence}`, decidedAtMs: now(promos) + REVIEWED_MS }
  film.reviewStatus = 'pending'
  film.reviewReason = null
  return film.submission
}

export function retryCoding(promos: PromoWorld, film: Film, key: string): void {
  // A known key, or a coding that hasn't failed, changes nothing. The key is kept just when a
  // retry really starts, so one sent too early can be used again.
  if (film.retryKeys.has(key) || vodStateOf(film, now(promos)) !== 'failed') return
  film.retryKeys.add(key)
  film.attempts += 1
  film.coding = { startedAtMs: now(promos), isDoomed: false }
}
