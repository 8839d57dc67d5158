import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { findSamplePerson } from '../people'
import { Refusal, success } from '../replies'
import type { Routes } from '../router'
import { setEverybodysPoints } from '../wallet/points-account'
import { creationOf, TURN_FAULTS, type Chat, type CreationWorld } from './creation-world'
import { coversOf } from './covers/drawings'
import { interviewsOf } from './interviews/interview-world'
import { addSampleChats } from './sample-chats'
import { addSampleWritings } from './stories/sample-writings'
import { ROADS, storiesOf } from './stories/story-world'
import { statusOf } from './stories/writings'
import { startTurn } from './turns'

const orderSchema = v.strictObject({
  /** 1: as fast as a person writes; 0: at once. */
  pace: v.optional(v.pipe(v.number(), v.minValue(0))),
  /** How many points everybody has: with too few, work is refused. */
  points: v.optional(v.pipe(v.number(), v.safeInteger())),
  /** What goes wrong with the next turns, one after the other. */
  faults: v.optional(v.array(v.picklist(TURN_FAULTS))),
  /** In how many pieces the next reply comes. */
  replyItems: v.optional(v.number()),
  /** How new chats lead to a finished story. */
  road: v.optional(v.picklist(ROADS)),
  /** The next direction isn't proposed before a question was answered. */
  loopAsks: v.optional(v.boolean()),
  /** The next story that is written comes to nothing. */
  writingFails: v.optional(v.boolean()),
  /** The next cover that AI draws comes to nothing. */
  coverFails: v.optional(v.boolean()),
  /** Fills the inbox of 林晚 with as many finished stories, and with work that goes on, has failed, or waits for points. */
  sampleStories: v.optional(v.number()),
  /** A message as if it came from another phone of its owner. */
  write: v.optional(v.strictObject({ chatId: v.string(), text: v.string() })),
})

function writeFromOtherPhone(creation: CreationWorld, chat: Chat, text: string): void {
  const attemptId = `other-phone-${randomUUID()}`
  chat.intents.push({ attemptId, logicalMessageId: attemptId, medium: 'text', draftText: text, state: 'reserved' })
  startTurn(creation, chat, { clientRequestId: attemptId, text })
}

export const interviewerTools: Routes = {
  'GET /dev/interviewer': ({ world }) => {
    const creation = creationOf(world, addSampleChats)
    const { chats, pace, faults } = creation
    const told = [...chats.values()].map(({ chatId, title, messages, intents }) => ({
      chatId,
      title,
      messages,
      intents,
    }))
    const writings = storiesOf(creation).writings.map((writing) => ({
      storyId: writing.story.storyId,
      status: statusOf(writing),
    }))
    const invites = interviewsOf(world).invites.map(({ inviteId, interviewId }) => ({ inviteId, interviewId }))
    return success({ pace, faults, chats: told, writings, invites })
  },
  'POST /dev/interviewer': ({ world, body }) => {
    const order = v.safeParse(orderSchema, body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    const { pace, points, faults = [], replyItems, road, loopAsks, sampleStories, write } = order.output
    const { writingFails, coverFails } = order.output
    const creation = creationOf(world, addSampleChats)
    creation.pace = pace ?? creation.pace
    if (points !== undefined) setEverybodysPoints(creation.points, points)
    creation.replyItemsToCome = replyItems ?? creation.replyItemsToCome
    creation.faults.push(...faults)
    const stories = storiesOf(creation)
    stories.road = road ?? stories.road
    stories.nextLoopAsks = loopAsks ?? stories.nextLoopAsks
    stories.nextWritingFails = writingFails ?? stories.nextWritingFails
    const covers = coversOf(creation)
    covers.nextDrawingFails = coverFails ?? covers.nextDrawingFails
    if (sampleStories) addSampleWritings(creation, findSamplePerson('linwan')?.userId ?? '', sampleStories)
    const chat = write && creation.chats.get(write.chatId)
    if (chat) writeFromOtherPhone(creation, chat, write.text)
    return success({})
  },
}
