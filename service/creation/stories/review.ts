/*
 * Decides a due submission at the moment it is called, with no timer of its own; before that time
 * the manuscript stays as it was.
 */
import { editionOf, type Manuscript } from './manuscript'

const REFUSED_WORD = '不通过'

/** Reviews are decided by themselves when their time has come. A title that says so doesn't pass. */
export function settleReview(manuscript: Manuscript): void {
  const { submission, reviewState, title, assetId, metadataRevision, release } = manuscript
  if (reviewState !== 'reviewing' || !submission || submission.decidedAtMs > Date.now()) return
  manuscript.submission = null
  manuscript.decidedAtMs = submission.decidedAtMs
  if (title.includes(REFUSED_WORD)) {
    manuscript.reviewState = 'rejected'
    manuscript.reviewReason = `故事名里有“${REFUSED_WORD}”，请修改后重新提交`
    return
  }
  manuscript.reviewState = 'published'
  // A second release keeps the first releaseId, while versionId follows the revision: asset a at
  // revision 3 gives a-v3.
  manuscript.release = {
    releaseId: release?.releaseId ?? `told-${assetId}`,
    versionId: `${assetId}-v${metadataRevision}`,
    publishedAt: new Date(submission.decidedAtMs).toISOString(),
    isOnline: true,
    edition: editionOf(manuscript),
  }
}
