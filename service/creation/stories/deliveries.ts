/*
 * Keeps track of the questions that ask a teller to confirm an asset, and of what the client
 * reports about showing them. deliver ties a question to one reply by sequence number and text
 * hash and makes it the current one; settleDelivery closes it again. The routes read these entries
 * through the story that the chat works on, and noteFact accepts a report only if it names the
 * same reply. The entries stay on the story, so earlier questions can still be looked up after a
 * newer one replaced them.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type {
  CreationDelivery,
  CreationDeliveryItem,
  CreationDeliveryState,
} from '@/features/create/chat/creation-delivery-decode'
import { ASSET_STAGES, workingRevision, type AssetStage } from '@/features/create/project/creation-project'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inChat, ROOT, type ChatCall } from '../creation-call'
import type { CreationWorld } from '../creation-world'
import { hashOf, storyOfChat, type Story } from './story-world'

/**
 * The Record type demands a question for every stage, so a new stage doesn't compile until it has
 * one here.
 */
const QUESTIONS: Readonly<Record<AssetStage, string>> = {
  direction: '这个方向，是你想讲的那个故事吗？',
  background: '这个背景对不对？有不准的地方就告诉我。',
  characters: '他们像不像你心里的人？',
  method: '就这样写，好吗？',
  outline: '这份大纲可以定下来吗？',
}

/** The next asset to say yes to. */
export const nextStage = ({ project }: Story): AssetStage | undefined =>
  ASSET_STAGES.find((stage) => project?.assets[stage]?.status !== 'confirmed')

/**
 * Without a working revision the script part is empty, and the text is two line breaks followed by
 * the question.
 */
export const presentationOf = (story: Story, stage: AssetStage): string => {
  const revision = story.project && workingRevision(story.project, stage)
  return `${revision?.script ?? ''}\n\n${QUESTIONS[stage]}`
}

/** Binds a question to the reply that puts it. */
export function deliver(story: Story, stage: AssetStage, reply: { seq: number; text: string }, itemId?: string): void {
  // With no project or no working revision nothing is recorded, and the previous question stays
  // active.
  const revision = story.project && workingRevision(story.project, stage)
  if (!revision || !story.project) return
  const { script, scriptHash, hash: assetHash, id: assetRevisionId } = revision
  const delivery: CreationDelivery = {
    deliveryId: randomUUID(),
    questionText: QUESTIONS[stage],
    storyId: story.storyId,
    sessionId: story.chatId,
    stage,
    assetRevisionId,
    assetHash,
    script,
    scriptHash,
    projectVersion: story.project.version,
    question: { kind: 'confirm_asset' },
    ...(itemId && { target: { kind: 'review_item' as const, itemId } }),
    availableAt: new Date().toISOString(),
  }
  // Older questions are switched off before the new one is added, so that after the push only the
  // newest is active.
  for (const item of story.deliveries) item.questionActive = false
  // The hash is taken from the reply as it was sent, since noteFact later compares the client's
  // hash with this one.
  const textHash = hashOf(reply.text)
  story.deliveries.push({
    delivery,
    sourceStatus: 'current',
    questionActive: true,
    replyBinding: { kind: 'message', seq: reply.seq, textHash },
  })
  story.currentDeliveryId = delivery.deliveryId
}

/**
 * The deliveries themselves remain in the list. Only their active flag and the pointer to the
 * current one are cleared, so deliveryStateOf still answers "found".
 */
export function settleDelivery(story: Story): void {
  for (const item of story.deliveries) item.questionActive = false
  story.currentDeliveryId = null
}

/** The story that the chat works on is always named; a new chat has none. */
export function deliveryStateOf(creation: CreationWorld, chatId: string): CreationDeliveryState {
  const story = storyOfChat(creation, chatId)
  const focusStoryId = story?.storyId ?? null
  if (!story || story.deliveries.length === 0) return { status: 'absent', focusStoryId }
  return { status: 'found', items: story.deliveries, currentDeliveryId: story.currentDeliveryId, focusStoryId }
}

/**
 * Looks only among the deliveries of the story that the chat works on now; an id from elsewhere
 * gives undefined.
 */
function findItem({ creation, chat, params }: ChatCall): CreationDeliveryItem | undefined {
  const deliveryId = decodeURIComponent(params.deliveryId ?? '')
  return storyOfChat(creation, chat.chatId)?.deliveries.find(({ delivery }) => delivery.deliveryId === deliveryId)
}

const factSchema = v.object({
  fact: v.picklist(['rendered', 'playback_ended']),
  replyRef: v.object({ kind: v.literal('message'), seq: v.number(), textHash: v.string() }),
})

function noteFact(call: ChatCall): Response {
  const item = findItem(call)
  if (!item) throw new Refusal(404, 'creation_delivery_not_found')
  const order = v.safeParse(factSchema, call.body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { fact, replyRef } = order.output
  const binding = item.replyBinding
  // An item without a binding ends here as well, because a number never equals undefined. Past
  // this point binding is therefore defined.
  if (replyRef.seq !== binding?.seq || replyRef.textHash !== binding.textHash) {
    throw new Refusal(409, 'creation_delivery_reply_conflict')
  }
  const { delivery } = item
  // Worked out before the times are filled in below; afterwards it would be true for a first
  // report too.
  const replayed = Boolean(fact === 'rendered' ? delivery.renderedAt : delivery.playbackEndedAt)
  const now = new Date().toISOString()
  // The first report sets the time and a repeat keeps it: reported at 10:00 and again at 10:05,
  // the time stays 10:00.
  if (fact === 'playback_ended') delivery.playbackEndedAt ??= now
  else {
    delivery.renderedAt ??= now
    const text = call.chat.messages.find(({ seq }) => seq === binding.seq)?.text ?? ''
    // Keeps a copy of the reply's text from the first report, so a later one doesn't replace it.
    delivery.renderedReply ??= { ...binding, text }
  }
  return success({ status: 'accepted', delivery, replayed })
}

/**
 * Reads and fact reports go through findItem. The asset-presentations route merely accepts the
 * call and records nothing.
 */
export const deliveryRoutes: Routes = {
  [`GET ${ROOT}/chats/:chatId/creation-deliveries`]: inChat(({ creation, chat }) =>
    success(deliveryStateOf(creation, chat.chatId)),
  ),
  [`GET ${ROOT}/chats/:chatId/creation-deliveries/:deliveryId`]: inChat((call) => {
    const item = findItem(call)
    return success(item ? { status: 'found', ...item } : { status: 'absent' })
  }),
  [`POST ${ROOT}/chats/:chatId/creation-deliveries/:deliveryId/facts`]: inChat(noteFact),
  [`POST ${ROOT}/chats/:chatId/asset-presentations/:presentationId/rendered`]: inChat(() =>
    success({ accepted: true }),
  ),
}
