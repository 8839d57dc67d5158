/*
 * Takes a story from confirmed assets to its writing through an offer that the owner has to
 * approve. The contract route makes or finds the handoff for the project's current version,
 * prepare shows its terms, approve checks it and starts the writing, and the other handoff routes
 * report how that goes. A story can also be ordered directly through its generate route, without a
 * handoff. Both ways meet in startWriting, which returns a running or finished writing instead of
 * beginning a second, and points are required only when a new one would begin.
 */
import * as v from 'valibot'
import { ASSET_STAGES } from '@/features/create/project/creation-project'
import { nonEmpty } from '@/lib/decode'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import { requirePoints, WRITING_POINTS } from '../creation-points'
import { requireOwnStory } from './creation-commands'
import { handoffsOf, newestHandoff, offerWriting, proposalOf, type Handoff } from './handoffs'
import { settledProject } from './projects'
import { hashOf, storiesOf } from './story-world'
import { hasFailed, isReadyToWrite, settledWritings, startWriting, statusOf, writingOf } from './writings'

/** The same confirmed assets are the same offer. */
function offerContract(call: CreationCall): Response {
  const story = requireOwnStory(call)
  const project = settledProject(story)
  if (!project) throw new Refusal(409, 'creation_project_missing')
  // Goes out with each of the three outcomes, so that a client that is behind learns the present
  // version and blockers from the same answer.
  const current = {
    projectVersion: project.version,
    writingReady: project.readiness.ready,
    blockers: project.readiness.blockers,
  }
  // A missing or differently typed version is stale too, because the comparison is strict.
  if (call.body.expectedVersion !== project.version) return success({ status: 'stale', current })
  if (!isReadyToWrite(story)) return success({ status: 'prerequisite', blockers: current.blockers, current })
  const known = newestHandoff(call.creation, story)
  // Asking twice at version 4 gives the same handoff; once the project is at version 5, a new
  // offer is made.
  const handoff = known?.projectVersion === project.version ? known : offerWriting(call.creation, story)
  return success({ status: 'accepted', nativeWritingProposalRef: proposalOf(handoff), current })
}

/**
 * An id that isn't a string, an unknown one and another account's handoff all end in the same 404,
 * because the owner of a missing handoff is undefined and so differs from the account.
 */
function requireHandoff({ creation, account }: CreationCall, id: unknown): Handoff {
  const handoff = typeof id === 'string' ? handoffsOf(creation).get(id) : undefined
  if (handoff?.story.ownerId !== account.userId) throw new Refusal(404, 'creation_native_writing_offer_not_found')
  return handoff
}

function describeAttempt(call: CreationCall, { writing }: Handoff) {
  if (!writing) return null
  // Has to come before the manuscript is read below: settledWritings is what gives a writing that
  // is due its manuscript, on this same object.
  const isDone = settledWritings(call.creation, call.account.userId).some((one) => one === writing && one.manuscript)
  const isOver = hasFailed(writing)
  const step = isOver ? 'failed' : isDone ? 'done' : 'running'
  return {
    jobId: writing.taskId,
    dshTaskId: `${writing.taskId}-run`,
    billingSequence: 1,
    status: step,
    generationStatus: step,
    importStatus: isDone ? 'done' : isOver ? 'not_started' : 'pending',
    dispatchStatus: 'done',
    billingStatus: isDone ? 'settled' : isOver ? 'failed' : 'reserved',
    novelId: writing.manuscript?.assetId ?? null,
  }
}

/**
 * Without a writing there is no attempt, and the handoff still awaits approval; afterwards its
 * status is that of the attempt.
 */
const describeHandoff = (call: CreationCall, handoff: Handoff) => {
  const attempt = describeAttempt(call, handoff)
  const { nativeHandoffId, offerId, story } = handoff
  return { nativeHandoffId, offerId, storyId: story.storyId, status: attempt?.status ?? 'awaiting_approval', attempt }
}

const requireWritingPoints = ({ creation, account }: CreationCall): void =>
  requirePoints(creation, account.userId, { requiredPoints: WRITING_POINTS, comparison: 'gte', mode: 'background' })

const approvalSchema = v.object({ offerId: v.string(), clientRequestId: nonEmpty })

function approve(call: CreationCall): Response {
  const handoff = requireHandoff(call, call.body.nativeHandoffId)
  const order = v.safeParse(approvalSchema, call.body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { offerId, clientRequestId } = order.output
  if (offerId !== handoff.offerId) throw new Refusal(409, 'creation_writing_offer_stale')
  // The same request id may approve again and gets the same task, so a repeated call does no harm.
  // A different id is refused once somebody has approved.
  if (handoff.approvedBy && handoff.approvedBy !== clientRequestId) {
    throw new Refusal(409, 'creation_writing_already_approved')
  }
  // The story may already be written without this handoff, for example through its generate route.
  // Then the version and the points aren't checked again, and the handoff takes over that writing.
  const isBegun = handoff.writing ?? writingOf(call.creation, handoff.story)
  if (!isBegun && settledProject(handoff.story)?.version !== handoff.projectVersion) {
    throw new Refusal(409, 'creation_writing_offer_stale')
  }
  if (!isBegun) requireWritingPoints(call)
  // Set only after all checks, so that a refusal for lack of points leaves the offer open to
  // another request id.
  handoff.approvedBy = clientRequestId
  // A handoff that has a writing keeps it, even a failed one; here approving again doesn't start
  // another.
  handoff.writing ??= startWriting(call.creation, handoff.story)
  const { taskId } = handoff.writing
  const { nativeHandoffId } = handoff
  return success({ nativeHandoffId, taskId, status: 'queued', attempt: describeAttempt(call, handoff) })
}

/** What somebody said yes to, as their chat shows it. */
export const approvalsOf = (creation: CreationCall['creation'], chatId: string) => ({
  status: 'found',
  items: [...handoffsOf(creation).values()].flatMap(({ writing, nativeHandoffId, story }) =>
    writing && story.chatId === chatId
      ? [
          {
            kind: 'native_writing_approved',
            sessionId: chatId,
            receiptId: `${nativeHandoffId}-approved`,
            storyId: story.storyId,
            nativeHandoffId,
            jobId: writing.taskId,
            taskId: `${writing.taskId}-run`,
            billingSequence: 1,
            createdAt: new Date(writing.startedAtMs).toISOString(),
            text: '我已确认生成这个故事。',
          },
        ]
      : [],
  ),
})

const HANDOFFS = `${ROOT}/novel-generations`

export const writingRoutes: Routes = {
  [`POST ${ROOT}/stories/:storyId/creation/writing-contract`]: inCreation(offerContract),
  [`POST ${HANDOFFS}/prepare`]: inCreation((call) => {
    const handoff = requireHandoff(call, call.body.nativeHandoffId)
    const { nativeHandoffId, offerId, story, projectVersion, writing } = handoff
    // Taken in the order of ASSET_STAGES, so the digest stays the same for the same confirmed
    // assets and changes when one of them is confirmed with other contents.
    const hashes = ASSET_STAGES.map((stage) => story.project?.assets[stage]?.confirmed?.hash ?? '')
    return success({
      nativeHandoffId,
      storyId: story.storyId,
      offerId,
      projectVersion,
      status: writing ? 'approved' : 'awaiting_approval',
      assetSnapshotDigest: hashOf(hashes),
      maximumPoints: WRITING_POINTS,
      billingVersion: 'output_char_v1',
      billingMode: 'per_unit',
    })
  }),
  [`POST ${HANDOFFS}/approve`]: inCreation(approve),
  [`GET ${HANDOFFS}/native-handoffs/:handoffId`]: inCreation((call) =>
    success(describeHandoff(call, requireHandoff(call, decodeURIComponent(call.params.handoffId ?? '')))),
  ),
  [`GET ${HANDOFFS}/native-handoffs/:handoffId/retry-target`]: inCreation((call) => {
    const asked = requireHandoff(call, decodeURIComponent(call.params.handoffId ?? ''))
    // The owner is checked on the handoff that was asked for, and the answer then describes the
    // newest one of its story. Both ids are returned, so an old link in the chat leads to the
    // offer that counts now.
    const newest = newestHandoff(call.creation, asked.story) ?? asked
    return success({
      ...describeHandoff(call, newest),
      requestedNativeHandoffId: asked.nativeHandoffId,
      sessionId: newest.story.chatId,
      nativeWritingProposalRef: proposalOf(newest),
    })
  }),

  [`POST ${ROOT}/stories/:storyId/generate`]: inCreation((call) => {
    const story = requireOwnStory(call)
    const wasOrdered = storiesOf(call.creation).writings.some((writing) => writing.story === story)
    // The project decides if there is one. A story without a project may be written only if a
    // writing was ordered for it before, which includes one that has failed.
    const isReady = settledProject(story)?.readiness.ready ?? wasOrdered
    // Readiness and points matter only for a new writing. If one runs or is done, startWriting
    // below returns it and the answer names its task.
    if (!writingOf(call.creation, story)) {
      if (!isReady) throw new Refusal(422, 'creation_not_ready', '素材还没有核对好')
      requireWritingPoints(call)
    }
    const { taskId } = startWriting(call.creation, story)
    return success({ taskId, status: 'queued' })
  }),
  [`GET ${HANDOFFS}`]: inCreation((call) => {
    const storyId = call.url.searchParams.get('sourceId')
    // The newest comes first, so after a failure and a new order this reports on the new one.
    // Without a sourceId nothing matches, and the answer is 404.
    const writing = settledWritings(call.creation, call.account.userId).find(({ story }) => story.storyId === storyId)
    if (!writing) throw new Refusal(404, 'creation_novel_generation_not_found')
    return success({ status: statusOf(writing), taskId: writing.taskId })
  }),
}
