/*
 * Serves the inbox: listing and opening conversations, paging through messages, sending them and
 * marking them read. Threads are kept in the world, and a message's sequence is its place in the
 * thread counted from 1, so cursors, read marks and the thread's length can be compared directly.
 * Sending a new message also plans a reaction from the other person, either a chat answer or an
 * arrival at a watch party.
 */
import type { ConversationSummary } from '@/features/social/inbox/inbox-records'
import { isBlocked } from '../../relationships'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import type { World } from '../../world'
import { requirePerson } from '../people-routes'
import { inTime, planAct } from '../plans'
import { planArrival } from '../watch/party-routes'
import type { Thread } from './kept-thread'
import { writeSampleThreads } from './sample-threads'
import { nextAnswer } from './small-talk'
import {
  countUnread,
  findThread,
  isFolded,
  markRead,
  otherOf,
  requireOpenDoor,
  requireThread,
  say,
  textOf,
  type Words,
} from './threads'

const MOST_PREVIEW_CHARACTERS = 120

/**
 * Sums up a thread as one participant sees it: the other person, the folding and the unread count
 * all depend on userId.
 */
function describe(world: World, thread: Thread, userId: string): ConversationSummary {
  const { conversationId, participantIds, messages, peer } = thread
  const other = world.accounts.get(otherOf(thread, userId))
  const last = messages.at(-1)
  // Array.from splits by code point, so the cut at 120 can't leave half of an emoji's surrogate
  // pair. Messages of another kind have no preview text.
  const text = last?.kind === 'text' ? Array.from(last.text).slice(0, MOST_PREVIEW_CHARACTERS).join('') : null
  return {
    conversationId,
    participantIds: [...participantIds],
    folded: isFolded(world, userId, otherOf(thread, userId)),
    lastSequence: messages.length,
    readThroughSequence: Math.min(thread.readThrough.get(userId) ?? 0, messages.length),
    unreadCount: countUnread(thread, userId),
    latestMessage: last ? ({ kind: last.kind, text } as ConversationSummary['latestMessage']) : null,
    ...(peer !== 'missing' && {
      peer:
        other && !peer ? { userId: other.userId, displayName: other.name, avatarUrl: other.avatarUrl ?? null } : null,
    }),
    lastMessageAt: last?.createdAt ?? null,
  }
}

/** Friends answer within seconds, unless they are here by themselves. */
function planAnswer(world: World, thread: Thread, fromId: string): void {
  const friendId = otherOf(thread, fromId)
  // The arguments are turned round on purpose: what counts is whether the friend has the sender
  // folded away.
  if (isFolded(world, friendId, fromId)) return
  planAct(world, friendId, 3000, () => {
    // Asked again when the act runs, as a block may have come after the message was sent.
    if (!isBlocked(world, friendId, fromId)) say(thread, friendId, textOf(nextAnswer()))
  })
}

export const messageRoutes: Routes = {
  'GET /api/v1/conversations': inTime(({ world, account: { userId } }) => {
    // Must come before the rows are gathered, or the first look at the inbox would miss the sample
    // threads.
    writeSampleThreads(world, userId)
    // Opening a conversation makes a thread without messages; it stays out of the list until
    // something is said.
    const rows = [...world.threads.values()]
      .filter((thread) => thread.participantIds.includes(userId) && thread.messages.length > 0)
      .filter((thread) => !isBlocked(world, userId, otherOf(thread, userId)))
      .map((thread) => describe(world, thread, userId))
      .sort((one, other) => (other.lastMessageAt ?? '').localeCompare(one.lastMessageAt ?? ''))
    // Both parts are taken from the sorted rows, so the folder is newest first as well.
    const folded = rows.filter((row) => row.folded)
    const strangerFolder = { count: folded.length, items: folded }
    return success({ items: rows.filter((row) => !row.folded), strangerFolder })
  }),

  'POST /api/v1/conversations': inTime(({ world, account, body }) => {
    const [otherId, ...more] = Array.isArray(body.participantIds) ? body.participantIds : []
    // A thread has exactly two participants, so one other id is allowed and it can't be the
    // caller's own.
    if (otherId === account.userId || more.length > 0) throw new Refusal(400, 'invalid_participants')
    const { userId } = requirePerson(world, account.userId, otherId)
    requireOpenDoor(world, account.userId, userId)
    writeSampleThreads(world, account.userId)
    const { conversationId } = findThread(world, account.userId, userId)
    return success({ conversationId, folded: isFolded(world, account.userId, userId) })
  }),

  'GET /api/v1/conversations/:id/messages': inTime(({ world, account, params, url }) => {
    const { messages } = requireThread(world, account.userId, params.id)
    // The cursor is the number of messages already fetched. With 600 messages, afterCursor=550 and
    // limit=100, the slice holds 50, last becomes 600 and nextCursor is null. Missing or
    // unreadable numbers, and a limit of 0, fall back to the defaults.
    const after = Number(url.searchParams.get('afterCursor')) || 0
    const limit = Number(url.searchParams.get('limit')) || 50
    const items = messages.slice(after, after + limit)
    const last = after + items.length
    return success({ items, nextCursor: last < messages.length ? last : null })
  }),

  /** A known id is answered as before, also if things have changed since. */
  'POST /api/v1/messages': inTime(({ world, account: { userId }, body }) => {
    const thread = requireThread(world, userId, body.conversationId)
    const { clientMessageId, kind, text = null, mediaId = null, inviteCapabilityId = null } = body
    if (typeof clientMessageId !== 'string' || !clientMessageId) throw new Refusal(400, 'client_message_id_required')
    // The sender is part of the key because two phones may choose the same id in one thread.
    const key = `${userId} ${clientMessageId}`
    const known = thread.sent.get(key)
    // An id may be repeated with the same content only; otherwise the sender would take the old
    // receipt for the new text.
    if (known && (known.kind !== kind || known.text !== text || known.mediaId !== mediaId)) {
      throw new Refusal(409, 'message_idempotency_conflict')
    }
    if (!known) {
      // Only new messages are checked, so a retry still gets its receipt after the door has
      // closed.
      requireOpenDoor(world, userId, otherOf(thread, userId))
      if (typeof text === 'string' && text.includes('不通过')) throw new Refusal(422, 'invalid_text')
    }
    const message = known ?? say(thread, userId, { kind, text, mediaId, inviteCapabilityId } as Words)
    thread.sent.set(key, message)
    // A repeated id plans nothing, or each retry would bring another answer or arrival.
    if (!known && kind === 'watch_party_invite') planArrival(world, message.inviteCapabilityId, otherOf(thread, userId))
    else if (!known) planAnswer(world, thread, userId)
    const { messageId, conversationId, sequence, createdAt } = message
    return success({ messageId, conversationId, clientMessageId, sequence, createdAt })
  }),

  'POST /api/v1/messages/read': inTime(({ world, account: { userId }, body }) => {
    const thread = requireThread(world, userId, body.conversationId)
    // The answer carries the mark that now holds, which can be higher than the one asked for.
    const throughSequence = markRead(thread, userId, Number(body.throughSequence))
    const { conversationId } = thread
    return success({ conversationId, throughSequence, unreadCount: countUnread(thread, userId) })
  }),
}
