/*
 * Leads an interview to its end and on to a written story. The handoff is kept on the chat and
 * moves from interview over awaiting_confirmation, preparing and organizing to completed; no timer
 * runs, since settle catches up whenever a request or message looks at it. Commands arrive through
 * the m2 route or are read out of ordinary messages, and both end in moveOn. Completion leaves an
 * invitation, and a yes to it starts the writing if the points suffice. If they don't,
 * startAfterRecharge begins the same story later from the stored turn.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { classifyInterviewFinishReply } from '@/features/create/chat/interview/classify-finish-reply'
import type { M2Command } from '@/features/create/chat/interview/m2-handoff'
import { nonEmpty } from '@/lib/decode'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inChat, ROOT, type ChatCall } from '../creation-call'
import { findShortfall, requirePoints, WRITING_POINTS, type PointsNeed } from '../creation-points'
import type { Chat, CreationWorld } from '../creation-world'
import { createChat } from '../sample-chats'
import { describeTask } from './inbox'
import { storiesOf, type Writing } from './story-world'
import { createStory } from './create-story'
import type { MessageOrder, StoryReply } from './story-reply'
import { settledWritings, startWriting } from './writings'

export const INTERVIEW_VERSION = '1.11.421-shared.4'

/**
 * Both durations are multiplied by the world's pace before use.
 */
const PREPARING_MS = 3000
const ORGANIZING_MS = 5000
const ASK_TO_FINISH = '采访先到这里？我可以马上开始整理故事，也可以只结束采访，下次再整理。'
const CURATOR_SAYS =
  '我是整理师。你讲的人、地方和那几件事，我都排好了顺序，故事线已经清楚。接着跟我说一句“开始吧”，我就请构架师来写。'

/** Spoken words don't name what they answer. */
const YES = /^(好|行|可以|开始|写吧)/

/** An interview that comes to its end, and what is made of it. */
export interface InterviewHandoff {
  status: 'interview' | 'awaiting_confirmation' | 'preparing' | 'organizing' | 'completed'
  /**
   * Set only while a question is open: moveOn removes it at every step, and whoever asks sets it
   * afresh.
   */
  questionId?: string
  projectId?: string
  architectInvitationId?: string
  /** When the present step is over. */
  dueAtMs: number
  history: { id: string; role: 'user' | 'assistant'; text: string; createdAt: string }[]
  /**
   * Request ids that were already acted on, so that a repeated command doesn't add to the history
   * or restart a step.
   */
  answered: Set<string>
}

interface WithHandoff {
  handoff?: InterviewHandoff
}

/**
 * Created on first use and stored on the chat, so all callers change the same object.
 */
const handoffOf = (chat: Chat & WithHandoff): InterviewHandoff =>
  (chat.handoff ??= { status: 'interview', dueAtMs: 0, history: [], answered: new Set() })

/**
 * Must run before the status is read or changed, because steps that are due are only carried out
 * here.
 */
function settle(creation: CreationWorld, chat: Chat): InterviewHandoff {
  const handoff = handoffOf(chat)
  if (handoff.status === 'preparing' && handoff.dueAtMs <= Date.now()) {
    handoff.status = 'organizing'
    handoff.projectId = randomUUID()
    // Counted from the planned end of preparing, not from now. At a pace of 1, a command at 0 s
    // makes preparing end at 3 s and organizing at 8 s, however late the chat is next looked at.
    handoff.dueAtMs += ORGANIZING_MS * creation.pace
    chat.state = { ...chat.state, activePreset: 'story-curator' }
    chat.messages.push({
      seq: chat.messages.length + 1,
      role: 'assistant',
      text: CURATOR_SAYS,
      presetId: 'story-curator',
      createdAt: new Date().toISOString(),
    })
  }
  // A separate check rather than an else, so one late call can pass through both steps: at 9 s the
  // curator's message and the invitation appear together.
  if (handoff.status === 'organizing' && handoff.dueAtMs <= Date.now()) {
    handoff.status = 'completed'
    handoff.architectInvitationId = `invitation-${randomUUID()}`
  }
  return handoff
}

const describeHandoff = (creation: CreationWorld, chat: Chat) => {
  // The set of request ids and the due time are for internal use and are taken out of what the
  // client gets.
  const { answered: _answered, dueAtMs: _dueAtMs, ...m2 } = settle(creation, chat)
  return { m2 }
}

const commandSchema = v.object({
  action: v.picklist(['ask', 'finish', 'finish_and_organize', 'continue', 'cancel', 'start', 'retry']),
  clientRequestId: nonEmpty,
  text: v.optional(v.string(), ''),
})

function act({ creation, chat, body }: ChatCall): Response {
  const order = v.safeParse(commandSchema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { action, clientRequestId, text } = order.output
  const handoff = settle(creation, chat)
  // A repeat gets the present state, which may have moved on since the first answer.
  if (handoff.answered.has(clientRequestId)) return success(describeHandoff(creation, chat))
  handoff.answered.add(clientRequestId)
  const say = (role: 'user' | 'assistant', words: string): string => {
    const id = `${chat.chatId}-handoff-${handoff.history.length + 1}`
    // Adding the number of earlier entries in milliseconds keeps times apart: two entries made in
    // the same millisecond after 4 others get +4 and +5.
    const createdAt = new Date(Date.now() + handoff.history.length).toISOString()
    handoff.history.push({ id, role, text: words, createdAt })
    return id
  }
  // The user's words go in before moveOn answers them, so the history reads in the order it was
  // spoken.
  if (text) say('user', text)
  const words = moveOn(creation, handoff, action)
  if (words) {
    const id = say('assistant', words)
    // Has to follow moveOn, which deletes the previous questionId.
    if (action === 'ask') handoff.questionId = id
  }
  return success(describeHandoff(creation, chat))
}

/** Gives what the interviewer says to it. */
function moveOn(creation: CreationWorld, handoff: InterviewHandoff, action: M2Command['action']): string | undefined {
  delete handoff.questionId
  if (action === 'ask') {
    handoff.status = 'awaiting_confirmation'
    return ASK_TO_FINISH
  }
  // Start and retry set the due time anew, so preparing begins again in full even if it was
  // running.
  if (action === 'finish_and_organize' || action === 'start' || action === 'retry') {
    handoff.status = 'preparing'
    handoff.dueAtMs = Date.now() + PREPARING_MS * creation.pace
    return undefined
  }
  handoff.status = 'interview'
  return action === 'finish' ? '好，今天就到这里。你讲过的都留着。' : '好，我们接着讲。'
}

/** The app makes commands only of what is typed. Who speaks, or wrote without a network, can end the interview as well. */
export function answerInterviewEnd(
  creation: CreationWorld,
  chat: Chat,
  { text }: MessageOrder,
): StoryReply | undefined {
  if (!chat.state?.m2Available) return undefined
  const handoff = settle(creation, chat)
  // The open question's id is needed to judge the reply, so this has to happen before moveOn
  // deletes it.
  const command = classifyInterviewFinishReply(text, handoff, handoff.questionId)
  // Another message of the story answers the question.
  if (!command && handoff.status === 'awaiting_confirmation') moveOn(creation, handoff, 'continue')
  // Returning undefined tells the caller that this message isn't a command to the interview.
  if (!command) return undefined
  return {
    text: moveOn(creation, handoff, command.action) ?? '好，我这就开始整理。',
    // The question's id is built from the sequence number of the reply, which is known only once
    // that reply exists. It is therefore set here and not in moveOn.
    receipt(answer) {
      if (command.action === 'ask' && answer) handoff.questionId = `seq-${answer.seq}`
      return {}
    },
  }
}

/** A yes to the curator's invitation has the story written, and leads on in a chat about it. */
export function answerInvitation(creation: CreationWorld, chat: Chat, order: MessageOrder): StoryReply | undefined {
  const handoff = settle(creation, chat)
  const { clientRequestId = randomUUID() } = order
  // An id sent along is taken first. Otherwise the message must begin with one of the words in
  // YES, and the chat's own invitation is used.
  const architectInvitationId = order.architectInvitationId ?? (YES.test(order.text) && handoff.architectInvitationId)
  // An id that doesn't match the open invitation is ignored, as is a yes when there is none.
  if (!architectInvitationId || architectInvitationId !== handoff.architectInvitationId) return undefined
  const need = writingNeed(clientRequestId)
  // When points are lacking, beginStory isn't reached. The invitation therefore stays open, and
  // the chat state shows what is missing.
  const billingRequired = findShortfall(creation, chat.ownerId, need)
  if (billingRequired) {
    chat.state = { ...chat.state, billingRequired }
    return { text: '故事已经备好，只差一点积分。补上之后，我马上开始写。', receipt: () => ({ billingRequired }) }
  }
  const { title, creationTask } = beginStory(creation, chat, clientRequestId)
  return {
    text: `好，《${title}》交给我。我在后台写，你可以接着聊，也可以去忙别的。`,
    receipt: () => ({ creationTask }),
  }
}

/** The request that asks for the story stands for the wish to have it written. */
const writingNeed = (startIntentId: string): PointsNeed => ({
  requiredPoints: WRITING_POINTS,
  comparison: 'gte',
  mode: 'background',
  startIntentId,
})

function beginStory(creation: CreationWorld, chat: Chat, startRequestId: string) {
  // Used up first, so a second yes can't start another story from the same invitation.
  delete handoffOf(chat).architectInvitationId
  const story = createStory(creation, chat)
  const task = { id: randomUUID(), startRequestId, publicChatId: chat.chatId }
  // The writing starts at once and its task points to the present chat through publicChatId, by
  // which taskBefore finds it again.
  const creationTask = chatTaskOf(describeTask(startWriting(creation, story, task)))
  // The conversation goes on in a new chat. rootChatId and continues point back to this one, and
  // foregroundChat below points forward.
  const foreground = createChat({
    chatId: randomUUID(),
    ownerId: chat.ownerId,
    createdAt: new Date().toISOString(),
    title: story.title,
    state: { activePreset: 'novel-architect', assetCuratorAvailable: true, interviewPresetVersion: INTERVIEW_VERSION },
    rootChatId: chat.chatId,
    continues: chat.chatId,
  })
  creation.chats.set(foreground.chatId, foreground)
  chat.foregroundChat = {
    chatId: foreground.chatId,
    publicChatId: chat.chatId,
    conversationId: foreground.conversationId,
    lastSeq: 0,
    createdAt: foreground.createdAt,
    ...foreground.state,
  }
  return { title: story.title, creationTask }
}

/** Begins what has waited for points. Asked again, it goes on. */
function startAfterRecharge({ creation, chat, body }: ChatCall): Response {
  // The intent id is the clientRequestId of the message that asked for the story, as writingNeed
  // passes it on.
  const turn = chat.turns.get(String(body.startIntentId))
  if (!turn) throw new Refusal(404, 'creation_start_intent_not_found')
  // The story was begun already, so asking again succeeds without starting another.
  if (turn.receipt?.creationTask) return success({})
  const { clientRequestId, receipt } = turn
  // Throws while points are still lacking, before the story is created or the receipt changed.
  requirePoints(creation, chat.ownerId, writingNeed(clientRequestId))
  const { creationTask } = beginStory(creation, chat, clientRequestId)
  // Turn and chat state are both updated, so neither goes on asking for points once the task
  // exists.
  turn.receipt = { ...receipt, billingRequired: null, creationTask }
  chat.state = { ...chat.state, billingRequired: null, creationTask }
  return success({})
}

/** A creation task as a chat tells it. */
const chatTaskOf = ({
  assetId,
  productStage,
  ...task
}: ReturnType<typeof describeTask> & { productStage?: string }) => ({
  ...task,
  stage: productStage,
  ...(assetId && { novelId: assetId }),
})

/** The chat in which one goes on tells how the story gets along that was begun in the one before. */
export function taskBefore(creation: CreationWorld, { ownerId, continues }: Chat) {
  const isOfIt = ({ creationTask }: Writing): boolean => creationTask?.publicChatId === continues
  // The check of continues comes first: without it, a chat that continues nothing would match
  // writings that have no creation task, as undefined equals undefined.
  const writing = continues && settledWritings(creation, ownerId).find(isOfIt)
  return writing && chatTaskOf(describeTask(writing))
}

export const handoffRoutes: Routes = {
  [`POST ${ROOT}/chats/:chatId/start-after-recharge`]: inChat(startAfterRecharge),
  [`GET ${ROOT}/chats/:chatId/m2`]: inChat(({ creation, chat }) => {
    // Only chats whose state has m2Available show a handoff here; others get a 404.
    if (!chat.state?.m2Available) throw new Refusal(404, 'creation_m2_not_found')
    return success(describeHandoff(creation, chat))
  }),
  [`POST ${ROOT}/chats/:chatId/m2`]: inChat(act),
  [`GET ${ROOT}/chats/:chatId/m1-finish`]: inChat(() => success({ m1Finish: null })),
}

export const startsAsInterview = (creation: CreationWorld): boolean => storiesOf(creation).road === 'interview'
