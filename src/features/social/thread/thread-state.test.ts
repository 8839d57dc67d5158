/*
 * Checks the rules of a thread as plain data, with no server and no clock: which step comes next,
 * which pages are taken in, and where a long talk begins. Threads are built by merging small pages
 * of numbered messages, so a result of one merge is the start of the next.
 */
import { expect, it } from 'vitest'
import type { ThreadMessage } from '../inbox/inbox-records'
import {
  createChatThreadState,
  mergeMessagePage,
  mergeOlderPage,
  nextThreadStep,
  skipToEnd,
  type ThreadFacts,
  type ThreadStep,
} from './thread-state'

/**
 * All that was seen has been told and no read is due, so each row below names only the facts that
 * differ.
 */
const quiet: ThreadFacts = { isShown: true, isReading: false, isReadDue: false, seenSequence: 5, toldSequence: 5 }
it.each<[string, Partial<ThreadFacts>, ThreadStep | null]>([
  ['nothing to do', {}, null],
  ['a read that is due', { isReadDue: true }, 'read'],
  ['one read at a time', { isReadDue: true, isReading: true }, null],
  ['what was seen, though a read is under way', { toldSequence: 3, isReadDue: true, isReading: true }, 'mark'],
  ['nothing for nobody', { isReadDue: true, toldSequence: 3, isShown: false }, null],
])('knows what a thread does next: %s', (_name, facts, step) => {
  expect(nextThreadStep({ ...quiet, ...facts })).toBe(step)
})

const message = (sequence: number, more: object = {}) =>
  ({
    messageId: `m${sequence}`,
    conversationId: 'c',
    sequence,
    senderId: 'you',
    createdAt: '2026-12-24T12:00:00Z',
    kind: 'text',
    text: '下雨了',
    mediaId: null,
    resourceRef: null,
    inviteCapabilityId: null,
    ...more,
  }) as ThreadMessage
const merge = (state = createChatThreadState('c'), ...items: ThreadMessage[]) =>
  mergeMessagePage(state, { items, nextCursor: null })

it('takes a page whole or not at all, since nothing that was said changes', () => {
  const first = merge(undefined, message(1), message(2))
  if (!first.ok) throw new Error(first.message)
  expect(merge(first.data, message(2), message(3))).toMatchObject({ data: { lastSequence: 3, items: [{}, {}, {}] } })
  const nothingNew = merge(first.data)
  // An empty page with the cursor that is already known gives back the very same object, not an
  // equal copy.
  expect(nothingNew.ok && nothingNew.data).toBe(first.data)
  // Message 3 would be welcome, but the changed message 2 behind it spoils the page.
  expect(merge(first.data, message(3), message(2, { text: '天晴了' }))).toMatchObject({
    message: '重复消息内容发生变化',
  })
  expect(merge(first.data, message(2, { messageId: 'other' }))).toMatchObject({ message: '消息序号冲突' })
  expect(merge(first.data, message(3, { conversationId: 'd' }))).toMatchObject({ message: '补拉消息属于其他会话' })
})

it('begins a long talk near its end, and puts what was said before above it', () => {
  const short = { ...createChatThreadState('c'), lastSequence: 40 }
  // 90 - 40 is 50, just one page, so nothing is skipped. 91 - 40 is 51, and the thread begins anew
  // after 91 - 50 = 41.
  expect(skipToEnd(short, 90)).toBe(short)
  const begun = merge(skipToEnd(short, 91), message(42), message(43))
  if (!begun.ok) throw new Error(begun.message)
  expect(begun.data).toMatchObject({ beginsAfter: 41, lastSequence: 43 })
  // The page ends at 41, where the thread begins, so 40 - 1 = 39 are still missing. Its own cursor
  // is ignored: the thread keeps the one for newer messages.
  const older = mergeOlderPage(begun.data, { items: [message(40), message(41)], nextCursor: 41 })
  expect(older).toMatchObject({
    data: { beginsAfter: 39, lastSequence: 43, nextCursor: null, items: [{}, {}, {}, {}] },
  })
  // Without message 41 there would be a gap between the page and the thread.
  expect(mergeOlderPage(begun.data, { items: [message(40)], nextCursor: 40 }).ok).toBe(false)
})
