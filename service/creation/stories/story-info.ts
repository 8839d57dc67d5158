/*
 * Saves the details of a story and hands it in for review. A save goes through once, so a repeated
 * key doesn't write twice, and it checks state, revision, fields and cover before it changes
 * anything. A submission just gets a time at which it is due; settleReview decides it later.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { describeConfirmation, inManuscript } from './inbox'
import { once } from './keyed-writes'
import { editionOf, type Manuscript } from './manuscript'

/**
 * The code is the message of each check, so that saveInfo can use it as refusal code and as key to
 * REFUSALS. Spaces are cut before counting: " 名 " has length 1 and fails a least of 2.
 */
const textUpTo = (length: number, code: string, least = 0) =>
  v.pipe(v.string(code), v.trim(), v.minLength(least, code), v.maxLength(length, code))

const infoSchema = v.object({
  title: textUpTo(14, 'invalid_title', 2),
  authorName: textUpTo(12, 'invalid_author_name', 1),
  intro: textUpTo(150, 'invalid_intro'),
  tags: v.pipe(v.array(textUpTo(12, 'invalid_tags', 1), 'invalid_tags'), v.maxLength(8, 'invalid_tags')),
  coverCandidateId: v.optional(v.string()),
})

const REFUSALS: Readonly<Record<string, string>> = {
  invalid_title: '故事名需为 2-14 个字',
  invalid_author_name: '作者名需为 1-12 个字',
  invalid_intro: '简介最多 150 个字',
  invalid_tags: '标签最多 8 个，每个最多 12 个字',
}

/** A change must name the newest details, and can't come while somebody reviews them. */
function requireEditable(manuscript: Manuscript, expectedRevision: unknown): void {
  if (!manuscript.confirmedAt) throw new Refusal(422, 'story_not_confirmed', '请先采用一个故事版本')
  if (manuscript.reviewState === 'reviewing') throw new Refusal(422, 'story_in_review', '故事正在审核，暂时不能修改')
  if (expectedRevision !== manuscript.metadataRevision) throw new Refusal(409, 'version_conflict')
}

/** From now on readers keep what they have, until a review lets the next edition out. */
function beginEditing(manuscript: Manuscript): void {
  const { release } = manuscript
  // Only a missing edition is filled in, so after two edits in a row readers still have what stood
  // before the first.
  if (release) release.edition ??= editionOf(manuscript)
  manuscript.metadataRevision += 1
}

function saveInfo(manuscript: Manuscript, body: Record<string, unknown>) {
  requireEditable(manuscript, body.expectedRevision)
  const info = v.safeParse(infoSchema, body)
  if (!info.success) {
    // Only the first issue is told, even if several fields are wrong.
    const [{ message }] = info.issues
    throw new Refusal(422, message, REFUSALS[message])
  }
  const { coverCandidateId, ...details } = info.output
  const { coverCandidate } = manuscript
  // The cover must be the candidate that the manuscript holds now; one that has been replaced is
  // refused.
  if (coverCandidateId && coverCandidate?.mediaId !== coverCandidateId) throw new Refusal(409, 'cover_candidate_stale')
  // Has to come before the new details are written, or the edition kept for readers would already
  // contain them.
  beginEditing(manuscript)
  // Without a candidate id the last part adds nothing, and cover and candidate stay.
  Object.assign(manuscript, details, coverCandidateId && { cover: coverCandidate, coverCandidate: null })
  return describeConfirmation(manuscript)
}

const REVIEW_TAKES_MS = 20_000

/** A story that is under review already is told again. */
function submit(manuscript: Manuscript, expectedDraftSequence: unknown, pace: number) {
  if (expectedDraftSequence !== manuscript.draftSequence) throw new Refusal(409, 'version_conflict')
  // Stories from before there were versions to adopt are published as they are.
  const isAdopted = manuscript.confirmedAt || manuscript.sourceKind === 'upload'
  if (!isAdopted) throw new Refusal(422, 'story_not_confirmed', '请先采用一个故事版本')
  if (manuscript.reviewState !== 'reviewing') {
    // The pace stretches the wait: 0.5 gives 10 seconds, 0 makes it due at once.
    manuscript.submission = { submissionId: randomUUID(), decidedAtMs: Date.now() + REVIEW_TAKES_MS * pace }
    manuscript.reviewState = 'reviewing'
    manuscript.reviewReason = null
  }
  // A repeated call gets the id of the running submission, whose due time doesn't move.
  return { moderationRequired: true, submissionId: manuscript.submission?.submissionId }
}

export const storyInfoRoutes: Routes = {
  'PATCH /api/v1/novels/:novelId/story-info': inManuscript((call, manuscript) =>
    once(call, () => saveInfo(manuscript, call.body)),
  ),
  'POST /api/v1/novels/:novelId/submit': inManuscript(({ body, creation }, manuscript) =>
    success(submit(manuscript, body.expectedDraftSequence, creation.pace)),
  ),
}
