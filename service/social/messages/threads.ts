/*
 * Keeps conversations between two people: a thread is found or opened for a pair, messages are
 * appended to it, and each member's reading mark is kept beside them. Threads live in
 * world.threads under an id made from both user ids. Message sequences, reading marks and unread
 * counts all rest on the position in the messages array. say and markRead check nothing about the
 * person, so requireThread and requireOpenDoor are separate steps for the caller, and both throw a
 * Refusal.
 */
import type { ThreadMessage } from '@/features/social/inbox/inbox-records'
import { mayWriteTo } from '../../own-account/privacy'
import { areFriends, isBlocked, isFollowing } from '../../relationships'
import { Refusal } from '../../replies'
import type { World } from '../../world'
import { hasTrait } from '../neighbourhood'
import type { Thread } from './kept-thread'

export type Words = Pick<ThreadMessage, 'kind' | 'text' | 'mediaId' | 'inviteCapabilityId'>
export const textOf = (text: string): Words =>
  ({ kind: 'text', text, mediaId: null, inviteCapabilityId: null }) as Words

export function findThread(world: World, one: string, other: string): Thread {
  // Sorting makes the id the same whichever side asks: 'b' with 'a' and 'a' with 'b' both give
  // chat-a.b. Without it a pair could end up with two threads.
  const [first = one, second = other] = [one, other].sort()
  const conversationId = `chat-${first}.${second}`
  const known = world.threads.get(conversationId)
  if (known) return known
  const thread: Thread = {
    conversationId,
    participantIds: [first, second],
    messages: [],
    readThrough: new Map(),
    sent: new Map(),
  }
  world.threads.set(conversationId, thread)
  return thread
}

export function requireThread(world: World, userId: string, conversationId: unknown): Thread {
  const thread = world.threads.get(String(conversationId))
  if (!thread) throw new Refusal(404, 'conversation_not_found')
  if (!thread.participantIds.includes(userId)) throw new Refusal(403, 'not_conversation_member')
  return thread
}

export const otherOf = ({ participantIds: [one, other] }: Thread, userId: string): string =>
  one === userId ? other : one

/** Messages of somebody who is neither a friend nor followed wait in a folder. */
export const isFolded = (world: World, userId: string, otherId: string): boolean =>
  !areFriends(world, userId, otherId) && !isFollowing(world, userId, otherId)

export function say(thread: Thread, senderId: string, words: Words, atMs = Date.now()): ThreadMessage {
  // Sequences start at 1 and have no gaps, so message n sits at index n - 1. Taking a message out
  // of the array would make the next one repeat an existing messageId.
  const sequence = thread.messages.length + 1
  const { inviteCapabilityId } = words
  const message = {
    ...words,
    messageId: `${thread.conversationId}:${sequence}`,
    conversationId: thread.conversationId,
    sequence,
    senderId,
    resourceRef: words.kind === 'watch_party_invite' ? `watch_party_invite:${inviteCapabilityId}` : null,
    createdAt: new Date(atMs).toISOString(),
  } as ThreadMessage
  thread.messages.push(message)
  return message
}

/** The mark never goes back. */
export function markRead(thread: Thread, userId: string, throughSequence: number): number {
  // With 5 messages and a mark at 3, a request for 9 stores 5 and a request for 2 leaves 3.
  const mark = Math.max(thread.readThrough.get(userId) ?? 0, Math.min(throughSequence, thread.messages.length))
  thread.readThrough.set(userId, mark)
  return mark
}

export function countUnread({ messages, readThrough }: Thread, userId: string): number {
  const mark = readThrough.get(userId) ?? 0
  // The mark is a sequence and serves as an index here: mark 3 skips sequences 1 to 3. One's own
  // messages don't count.
  return messages.slice(mark).filter(({ senderId }) => senderId !== userId).length
}

export function requireOpenDoor(world: World, senderId: string, otherId: string): void {
  // Blocking comes first, so a blocked pair is told 'blocked' even where the other person takes no
  // messages at all.
  if (isBlocked(world, senderId, otherId)) throw new Refusal(403, 'blocked', '该操作受拉黑限制')
  const isOpen = !hasTrait(otherId, 'takes-no-messages') && mayWriteTo(world, senderId, otherId)
  if (!isOpen) throw new Refusal(403, 'dm_forbidden', '对方暂不接收私信')
}
