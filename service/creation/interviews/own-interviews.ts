/*
 * Lets signed-in people list and read their interviews, answer the questions themselves and invite
 * guests. Each route is wrapped in signedIn, and those for a single interview pass through
 * requireOwn before anything else happens. Own answers are guarded by a revision: the caller names
 * the one it last saw, and a mismatch is refused instead of overwriting. Invites made here join
 * the list on the world in which the guest routes look them up.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { createdInviteSchema, interviewRecordSchema } from '@/features/create/interviews/interview-records'
import type { SelfAnswer, SelfInterview } from '@/features/create/interviews/self/self-answer-records'
import { filled } from '@/lib/decode'
import type { Person } from '../../people'
import { Refusal, success, type Reply } from '../../replies'
import { signedIn, type Call, type Routes } from '../../router'
import type { Interview, KeptAnswer } from './interview'
import { interviewsOf } from './interview-world'

type OwnCall = Call & { account: Person }

/**
 * Somebody else's interview gets the same 404 as one that does not exist. One comparison covers
 * both, because with nothing found the ownerId is undefined and differs from the user's.
 */
function requireOwn({ world, account, params }: OwnCall): Interview {
  const interviewId = decodeURIComponent(params.interviewId ?? '')
  const found = interviewsOf(world).interviews.find((interview) => interview.interviewId === interviewId)
  if (found?.ownerId !== account.userId) throw new Refusal(404, 'interview_not_found', '采访不存在或已删除')
  return found
}

const describe = ({
  interviewId,
  title,
  state,
  questions,
  answers,
}: Interview): Reply<typeof interviewRecordSchema> => ({
  interviewId,
  title,
  state,
  questions,
  answers: answers.map(({ questionId, text, mediaId }) => ({ questionId, text, mediaId })),
})

/**
 * The spread hands on answerId, isSelf and revision too. An empty text, as in an answer that has
 * only a mediaId, goes out as null.
 */
const answerOf = ({ interviewId }: Interview, answer: KeptAnswer): SelfAnswer => ({
  ...answer,
  interviewId,
  text: answer.text || null,
  authorizationConfirmed: true,
})

/**
 * The last one in the list counts as the latest, so whoever adds an answer has to append it.
 */
const latestAnswer = ({ answers }: Interview, questionId: string): KeptAnswer | undefined =>
  answers.filter((answer) => answer.questionId === questionId).at(-1)

function describeOwnAnswers(interview: Interview): SelfInterview {
  const { interviewId, title, state } = interview
  const questions = interview.questions.map(({ questionId, prompt }) => {
    const answer = latestAnswer(interview, questionId)
    // canAnswer follows from this reason, so the two cannot contradict each other. putOwnAnswer
    // asks the same function, which keeps what the page shows in line with what is accepted.
    const blockedReason = whyBlocked(interview, answer)
    return {
      questionId,
      prompt,
      canAnswer: blockedReason === null,
      blockedReason,
      answer: answer ? answerOf(interview, answer) : null,
    }
  })
  return { interviewId, title, state, questions }
}

/**
 * A closed interview comes first, whatever was answered. In an open one, only a latest answer by a
 * guest blocks the owner; an own answer may be replaced, and a question without one is free.
 */
function whyBlocked({ state }: Interview, answer: KeptAnswer | undefined): string | null {
  if (state === 'closed') return 'interview_closed'
  return answer && !answer.isSelf ? 'answer_subject_conflict' : null
}

const submissionSchema = v.object({
  text: filled,
  authorizationConfirmed: v.literal(true),
  expectedAnswerRevision: v.number(),
})

function putOwnAnswer(call: OwnCall): Response {
  const interview = requireOwn(call)
  const questionId = decodeURIComponent(call.params.questionId ?? '')
  if (!interview.questions.some((question) => question.questionId === questionId)) throw new Refusal(404, 'not_found')
  const submission = v.safeParse(submissionSchema, call.body)
  if (!submission.success) throw new Refusal(400, 'validation_error', submission.issues[0].message)
  const present = latestAnswer(interview, questionId)
  const blockedReason = whyBlocked(interview, present)
  if (blockedReason) throw new Refusal(409, blockedReason)
  const { text, expectedAnswerRevision } = submission.output
  const revision = present?.revision ?? 0
  // The first answer must expect 0 and becomes revision 1; the next must expect 1 and becomes 2.
  // If two tabs both send 1, the second finds revision 2 and gets the conflict.
  if (revision !== expectedAnswerRevision) throw new Refusal(409, 'version_conflict')
  // An edit keeps the answerId and raises the revision by one; only a first answer gets a new id.
  const answer: KeptAnswer = {
    answerId: present?.answerId ?? randomUUID(),
    questionId,
    text,
    mediaId: null,
    isSelf: true,
    revision: revision + 1,
  }
  // Compares by identity, so just the replaced answer drops out, and with none present all stay.
  // The new one goes last, where latestAnswer looks for it.
  interview.answers = [...interview.answers.filter((other) => other !== present), answer]
  return success(answerOf(interview, answer))
}

function invite(call: OwnCall): Response {
  const { interviewId, state } = requireOwn(call)
  if (state === 'closed') throw new Refusal(409, 'interview_closed', '采访已结束，不能再邀请')
  const expiresAtMs = Date.parse(String(call.body.expiresAt))
  // Written as a negation because a missing or unreadable date parses to NaN. NaN compares as
  // false with everything, so it is refused here, while a test with <= would let it pass.
  if (!(expiresAtMs > Date.now())) throw new Refusal(400, 'validation_error', 'expiresAt must lie ahead')
  const { invites } = interviewsOf(call.world)
  const idempotencyKey = call.request.headers.get('idempotency-key') ?? undefined
  const known = invites.find((one) => one.interviewId === interviewId && one.idempotencyKey === idempotencyKey)
  // The key itself is tested too: without the header it is undefined and would match any earlier
  // invite of this interview made without one. A repeat gets the first invite, even if it names
  // another expiry.
  if (idempotencyKey && known) return success<Reply<typeof createdInviteSchema>>({ invitationId: known.inviteId })
  const inviteId = randomUUID()
  invites.push({
    inviteId,
    invitationId: `filed-${inviteId}`,
    interviewId,
    idempotencyKey,
    expiresAtMs,
    capabilities: new Set(),
  })
  // The field called invitationId carries the inviteId, the one that stands in the link. Guests
  // learn the `filed-` id from the exchange.
  return success<Reply<typeof createdInviteSchema>>({ invitationId: inviteId })
}

export const ownInterviewRoutes: Routes = {
  'GET /api/v1/interviews': signedIn(({ world, account }) => {
    const own = interviewsOf(world).interviews.filter(({ ownerId }) => ownerId === account.userId)
    return success({ items: own.map(describe) })
  }),
  'GET /api/v1/interviews/:interviewId': signedIn((call) => success(describe(requireOwn(call)))),
  'POST /api/v1/interviews/:interviewId/invites': signedIn(invite),
  'GET /api/v1/interviews/:interviewId/self-answers': signedIn((call) => success(describeOwnAnswers(requireOwn(call)))),
  'PUT /api/v1/interviews/:interviewId/self-answers/:questionId': signedIn(putOwnAnswer),
}
