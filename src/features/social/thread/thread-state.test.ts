import { expect, it } from 'vitest'
import type { ThreadMessage } from '../inbox/inbox-records'
import {
  applyReadMark,
  createChatThreadState,
  mergeMessagePage,
  nextThreadStep,
  type ThreadFacts,
  type ThreadStep,
} from './thread-state'

const quiet: ThreadFacts = {
  underWay: null,
  isMessageReady: false,
  isShown: true,
  isReadDue: false,
  lastSequence: 5,
  toldSequence: 5,
}
it.each<[string, Partial<ThreadFacts>, ThreadStep | null]>([
  ['nothing to do', {}, null],
  ['a message before everything else', { isMessageReady: true, isReadDue: true }, 'send'],
  ['a message that overtakes a read', { isMessageReady: true, isReadDue: true, underWay: 'read' }, 'send'],
  ['a message on its way', { isReadDue: true, underWay: 'send' }, null],
  ['a read before the mark', { isReadDue: true, toldSequence: 3 }, 'read'],
  ['a read that overtakes a mark', { isReadDue: true, toldSequence: 3, underWay: 'mark' }, 'read'],
  ['a mark once all is read', { toldSequence: 3 }, 'mark'],
  ['nothing is read for nobody', { isReadDue: true, toldSequence: 3, isShown: false }, null],
  ['a message of somebody who has left', { isMessageReady: true, isShown: false }, 'send'],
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
  expect(nothingNew.ok && nothingNew.data).toBe(first.data)
  expect(merge(first.data, message(3), message(2, { text: '天晴了' }))).toMatchObject({
    message: '重复消息内容发生变化',
  })
  expect(merge(first.data, message(2, { messageId: 'other' }))).toMatchObject({ message: '消息序号冲突' })
  expect(merge(first.data, message(3, { conversationId: 'd' }))).toMatchObject({ message: '补拉消息属于其他会话' })
})

it('never counts as read what it has not, though another phone has read on', () => {
  const state = { ...createChatThreadState('c'), lastSequence: 4, readThroughSequence: 2 }
  expect([9, 3, 1].map((mark) => applyReadMark(state, mark).readThroughSequence)).toEqual([4, 3, 2])
})
