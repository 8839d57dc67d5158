/*
 * Takes a story's loop from processing, by way of a question if one was asked, to a direction that
 * its teller confirms. No timer runs: the phase moves on when the loop is described after its time
 * is over, so reading a loop can change it. Commands are held against the loop's version and
 * phase, and accepted ones are remembered by their request id. Confirming gives the story its
 * project, with the direction drafted and confirmed in one go.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import type { CreationWorld } from '../creation-world'
import { promiseOf, structureOf } from './asset-contents'
import { change, confirmAsset, createProject, putDraft } from './projects'
import { hashOf, storiesOf, storyOfChat, type Story, type StoryLoop } from './story-world'

const PROCESSING_MS = 4000

export function startLoop(creation: CreationWorld): StoryLoop {
  const world = storiesOf(creation)
  const question = { id: randomUUID(), question: '如果只能留下一个画面，你想留哪一个？', options: [] }
  // The flag belongs to the whole creation world and counts for one loop: it is cleared on the
  // next line, so later loops ask nothing until it is set again.
  const pendingQuestion = world.nextLoopAsks ? question : null
  world.nextLoopAsks = false
  return {
    id: randomUUID(),
    phase: 'processing',
    stateVersion: 1,
    pendingQuestion,
    processedAtMs: Date.now() + PROCESSING_MS * creation.pace,
  }
}

function describeLoop(story: Story) {
  const { loop, telling, storyId } = story
  if (!loop) return null
  // A due loop goes on to its question or, without one, straight to the direction. The version
  // grows with it, so a client that still sends the older number is refused. With a pace of 0.5
  // the loop is due 2000 ms after its start.
  if (loop.phase === 'processing' && loop.processedAtMs <= Date.now()) {
    loop.phase = loop.pendingQuestion ? 'awaiting_answer' : 'ready_to_confirm'
    loop.stateVersion += 1
  }
  const isProposed = loop.phase === 'ready_to_confirm' || loop.phase === 'confirmed'
  return {
    id: loop.id,
    phase: loop.phase,
    stateVersion: loop.stateVersion,
    pendingQuestion: loop.phase === 'awaiting_answer' ? loop.pendingQuestion : null,
    processing: { foregroundWaitElapsed: loop.phase !== 'processing' },
    failure: null,
    cardRef: [{ storyId }],
    ...(isProposed && {
      directionPreview: {
        promise: promiseOf(telling),
        structure: structureOf(telling),
      },
      object: { ref: `${storyId}-direction`, versionRef: `sha256:${hashOf(telling)}` },
    }),
  }
}

/** The loop of the talk that somebody is in. A new interview has none. */
function latestLoop({ creation, account }: CreationCall) {
  const chats = [...creation.chats.values()].filter(({ ownerId }) => ownerId === account.userId)
  // The starting value keeps reduce from throwing on an empty list: it gives undefined, and the
  // answer becomes null. Of two chats with the same last change, the earlier one in the list
  // stays.
  const latest = chats.reduce((one, other) => (lastChange(other) > lastChange(one) ? other : one), chats[0]!)
  const story = latest && storyOfChat(creation, latest.chatId)
  return story ? describeLoop(story) : null
}

const lastChange = ({ messages, createdAt }: { messages: { createdAt: string }[]; createdAt: string }): string =>
  messages.at(-1)?.createdAt ?? createdAt

function requireLoop({ creation, account, params }: CreationCall): Story & { loop: StoryLoop } {
  const loopId = decodeURIComponent(params.loopId ?? '')
  // Somebody else's loop is not found here, so it is answered just like an unknown one.
  const story = [...storiesOf(creation).stories.values()].find(
    ({ loop, ownerId }) => loop?.id === loopId && ownerId === account.userId,
  )
  if (!story?.loop) throw new Refusal(404, 'creation_loop_not_found', '环路不存在')
  return story as Story & { loop: StoryLoop }
}

const commandSchema = v.object({
  command: v.picklist(['confirm_object', 'submit_answer']),
  clientRequestId: nonEmpty,
  stateVersion: v.optional(v.number()),
  questionId: v.optional(v.string()),
})

function runCommand(call: CreationCall): Response {
  const story = requireLoop(call)
  const { loop } = story
  const order = v.safeParse(commandSchema, call.body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { command, clientRequestId, stateVersion, questionId } = order.output
  // Describing comes first because it settles a due phase; the checks below then judge the command
  // by where the loop stands now.
  const current = describeLoop(story)
  // This has to come before the version check: the first sending raised the version, so a repeat
  // with the old number would be refused. A repeat gets the loop as it is by now.
  if (story.answeredLoopCommands.has(clientRequestId)) return success({ status: 'accepted', snapshot: current })
  if (stateVersion !== undefined && stateVersion !== loop.stateVersion) {
    throw new Refusal(409, 'creation_loop_version_stale', '版本已更新')
  }
  if (command === 'submit_answer') {
    if (loop.phase !== 'awaiting_answer' || loop.pendingQuestion?.id !== questionId) {
      throw new Refusal(409, 'creation_loop_answered_by_other_device', '已经回答过了')
    }
    // With the question gone, the next processing ends in ready_to_confirm. The versions then run
    // 1 processing, 2 awaiting_answer, 3 processing, 4 ready_to_confirm, 5 confirmed.
    Object.assign(loop, { phase: 'processing', pendingQuestion: null })
    loop.processedAtMs = Date.now() + PROCESSING_MS * call.creation.pace
  } else {
    if (loop.phase !== 'ready_to_confirm') {
      throw new Refusal(409, 'creation_loop_already_confirmed', '这个方向已经确认过了')
    }
    loop.phase = 'confirmed'
    const project = createProject(story, 'button_flow')
    // The draft must be there before it can be confirmed, and the change comes last because it
    // derives the review ledger, if there is one, from the finished assets.
    putDraft(story, project, 'direction')
    confirmAsset(story, project, 'direction', clientRequestId)
    change(story, project)
  }
  loop.stateVersion += 1
  // Kept only once the command went through, so a refused one can be sent again under the same id.
  story.answeredLoopCommands.add(clientRequestId)
  return success({ status: 'accepted', snapshot: describeLoop(story) })
}

export const loopRoutes: Routes = {
  [`GET ${ROOT}/loops`]: inCreation((call) => success({ loop: latestLoop(call) })),
  [`GET ${ROOT}/loops/:loopId`]: inCreation((call) => success({ loop: describeLoop(requireLoop(call)) })),
  [`POST ${ROOT}/loops/:loopId/commands`]: inCreation(runCommand),
}
