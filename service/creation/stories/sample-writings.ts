import { randomUUID } from 'node:crypto'
import type { CreationWorld } from '../creation-world'
import { createChat } from '../sample-chats'
import { createStory } from './create-story'
import type { Writing } from './story-world'
import { titleOf } from './telling'
import { settledWritings, startWriting } from './writings'

const PEOPLE = ['外婆', '爷爷', '姑姑', '老何', '王婶', '小舅', '母亲', '老师']
const THINGS = ['红伞', '旧手表', '搪瓷杯', '自行车', '收音机']
/** Older than any other talk, so that none of these opens by itself. */
const TOLD_AT = '2026-01-01T12:00:00.000Z'

function addWriting(creation: CreationWorld, ownerId: string, index: number, hasTask: boolean): Writing {
  const chat = createChat({ chatId: `sample-${randomUUID()}`, ownerId, createdAt: TOLD_AT })
  const who = PEOPLE[index % PEOPLE.length] ?? ''
  const thing = THINGS[index % THINGS.length] ?? ''
  const quotes = [`我想讲讲${who}`, `那${thing}一直留着`]
  const telling = { who, thing, where: '灯笼巷', when: '小时候', quotes }
  const story = Object.assign(createStory(creation, chat), { telling, title: titleOf(telling) })
  if (hasTask) creation.chats.set(chat.chatId, Object.assign(chat, { title: story.title }))
  const task = { id: randomUUID(), startRequestId: randomUUID(), publicChatId: chat.chatId }
  return startWriting(creation, story, hasTask ? task : undefined)
}

/**
 * Fills an inbox: finished stories, every third one adopted, one that is being written, one that came to nothing long ago,
 * and one that waits for points.
 */
export function addSampleWritings(creation: CreationWorld, ownerId: string, finishedStories: number): void {
  for (let index = 0; index < finishedStories; index += 1) {
    addWriting(creation, ownerId, index, index % 2 === 0).dueAtMs = Date.now() - (finishedStories - index) * 60_000
  }
  for (const [index, { manuscript }] of settledWritings(creation, ownerId).entries()) {
    if (manuscript && index % 3 === 1) manuscript.confirmedAt ??= manuscript.finishedAt
  }
  addWriting(creation, ownerId, finishedStories, true)
  Object.assign(addWriting(creation, ownerId, finishedStories + 1, false), { isDoomed: true, dueAtMs: Date.now() })
  addWriting(creation, ownerId, finishedStories + 2, true).isWaitingForPoints = true
}
