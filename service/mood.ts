import { setTimeout as pause } from 'node:timers/promises'
import { createRandom } from './chance'
import type { Chat, ChatMessage } from './creation/creation-world'
import type { Mood } from './fault-orders'
import type { World } from './world'

export const createMood = (seed: number): Mood => ({ seed, calls: new Map() })

const LOST_SHARE = 0.02
const SLOW_SHARE = 0.08
/** For so long a chat's history doesn't have a reply that was announced. */
const REPLY_LAG_MS = 1200

/** The messages of a chat that can be read: a reply comes after its receipt. */
export function shownMessages({ mood }: World, { messages }: Chat): ChatMessage[] {
  const isHeldBack = ({ replyToUserMessageEventId, createdAt }: ChatMessage): boolean =>
    replyToUserMessageEventId !== undefined && Date.now() - Date.parse(createdAt) < REPLY_LAG_MS
  const held = mood ? [...messages].reverse().findIndex((message) => !isHeldBack(message)) : 0
  return messages.slice(0, messages.length - Math.max(held, 0))
}

const ID = /[0-9a-f]{8}-[0-9a-f-]{27}/g

/** What becomes of a call follows from the seed and how often it came. Other calls at the same time change nothing. */
function rollFor(mood: Mood, { method, url }: Request): () => number {
  const call = `${method} ${new URL(url).pathname.replace(ID, '*')}`
  const count = (mood.calls.get(call) ?? 0) + 1
  mood.calls.set(call, count)
  let seed = mood.seed
  for (const letter of `${call} ${count}`) seed = (Math.imul(seed, 31) + letter.charCodeAt(0)) | 0
  return createRandom(seed)
}

/** Answers as a back end far away does: late by chance, and now and then not at all. */
export async function answerInMood(request: Request, world: World, answer: () => Promise<Response>): Promise<Response> {
  const { mood } = world
  if (!mood || !new URL(request.url).pathname.startsWith('/api/')) return answer()
  const roll = rollFor(mood, request)
  const fate = roll()
  if (fate < LOST_SHARE / 2) return Response.error()
  const response = await answer()
  await pause(fate > 1 - SLOW_SHARE ? 1000 + roll() * 2000 : 20 + roll() * 280)
  return fate < LOST_SHARE ? Response.error() : response
}
