import type { AnswerReceipt } from '@/features/create/interviews/invitation/answer-receipt'
import { hasSamples } from '../../people'
import type { World } from '../../world'
import type { Interview, Invite } from './interview'
import { sampleInterviews, sampleInvites } from './sample-interviews'

export interface InterviewWorld {
  interviews: Interview[]
  invites: Invite[]
  /** What became of the answers that guests have sent: "INVITATION REQUEST". */
  receipts: Map<string, AnswerReceipt>
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
interface WithInterviews {
  interviews?: InterviewWorld
}

export function interviewsOf(world: World): InterviewWorld {
  const holder: World & WithInterviews = world
  holder.interviews ??= {
    interviews: [...world.accounts.keys()].filter(hasSamples).flatMap(sampleInterviews),
    invites: sampleInvites(),
    receipts: new Map(),
  }
  return holder.interviews
}
