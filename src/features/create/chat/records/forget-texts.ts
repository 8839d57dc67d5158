import { forgetComposerDrafts } from './composer-draft'
import { listPendingDiscussions, removePendingDiscussion } from './pending-discussions'
import { listPendingLoopAnswers, removePendingLoopAnswer } from './pending-loop-answers'
import { listPendingTurns, removePendingTurn } from './pending-turns'

/** For somebody who closes their account: what they have written to the interviewer, and what may not have arrived. */
export function forgetUnsentTexts(owner: string): void {
  forgetComposerDrafts(owner)
  for (const { commandRequestId } of listPendingDiscussions(owner)) removePendingDiscussion(owner, commandRequestId)
  for (const { clientRequestId } of listPendingLoopAnswers(owner)) removePendingLoopAnswer(owner, clientRequestId)
  for (const { clientRequestId } of listPendingTurns(owner)) removePendingTurn(owner, clientRequestId)
}
