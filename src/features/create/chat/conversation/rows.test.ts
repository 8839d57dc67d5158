/*
 * Checks how replies, answer notices and story cards become an ordered list of rows. Each test
 * builds small rows with the helpers below, calls the row functions directly and compares ids,
 * contents or cards, so no server or conversation state is involved.
 */
import { expect, it } from 'vitest'
import type { ReplyItem } from '../api/chat-records'
import type { ChatDisplayMessage } from '../messages/display-message'
import type { Rows } from '../messages/row-list'
import { placeReply, placeTurn } from './reply-rows'
import { keepAnswerNotices } from './rows'
import { projectStoryCards } from './story-cards'

/**
 * The id decides the role: one that starts with "u" is the user's, every other one the
 * assistant's. `changes` is spread last and can override each default.
 */
const row = (id: string, changes: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: id.startsWith('u') ? 'user' : 'assistant',
  content: id,
  timestamp: 0,
  ...changes,
})
const ids = (rows: Rows): string => rows.map(({ id }) => id).join(' ')

it('moves a message and its reply to the place that the server gives them', () => {
  const rows = [row('seq-1', { seq: 1 }), row('seq-9', { seq: 9 }), row('u-r'), row('ai-r'), row('u-next')]
  // Seq 5 falls between 1 and 9, so both rows of the turn move up together. With 12 they stand
  // after seq-9, yet still before u-next, which has no seq.
  expect(ids(placeTurn(rows, 'u-r', 'e', 'ai-r', 5))).toBe('seq-1 u-r ai-r seq-9 u-next')
  expect(ids(placeTurn(rows, 'u-r', 'e', 'ai-r', 12))).toBe('seq-1 seq-9 u-r ai-r u-next')
})

const items: ReplyItem[] = [6, 7, 8].map((seq) => ({ role: 'assistant', text: `${seq}`, seq, createdAt: '' }))
const toRows = ({ seq, text }: ReplyItem): ChatDisplayMessage[] => [row(`seq-${seq}`, { seq, content: text })]

it('makes a row of each part of a reply, with the cards at the last', () => {
  const storyCards = [{ storyId: 's' }]
  // The row "copy" has the seq of the second item, so it must give way to seq-7 instead of showing
  // that part twice.
  const before = [row('u-r'), row('ai-r', { content: '' }), row('copy', { seq: 7 })]
  const { rows } = placeReply(before, 'ai-r', { content: '8', replyItems: items, storyCards }, toRows)
  expect(ids(rows)).toBe('u-r seq-6 seq-7 seq-8')
  expect(rows.map((one) => one.storyCards?.length ?? 0)).toEqual([0, 0, 0, 1])
})

it('shows what became of an answer when there is no reply', () => {
  const changes = { content: '已确认', replyItems: [], creationAnswerNoticeRequestId: 'r' }
  const { rows } = placeReply([row('ai-r', { content: '' })], 'ai-r', changes, toRows)
  expect(rows).toMatchObject([{ id: 'ai-r', content: '已确认' }])
  expect(ids(keepAnswerNotices([row('seq-1', { seq: 1 })], rows))).toBe('seq-1 ai-r')
})

it('shows each story once, in its newest revision', () => {
  const old = { storyId: 's', revision: 1 }
  const rows = [row('seq-1', { storyCards: [old] }), row('seq-2', { storyCards: [{ storyId: 's', revision: 3 }] })]
  // Story s stays at seq-1, where it appears first, but shows revision 3 from seq-2; the extra
  // revision 2 loses. Story t has no row and goes to the last reply.
  const projected = projectStoryCards(rows, [{ storyId: 't' }, { storyId: 's', revision: 2 }])
  expect(projected.map(({ storyCards }) => storyCards)).toEqual([[{ storyId: 's', revision: 3 }], [{ storyId: 't' }]])
  // Projecting again must return the same row objects, not equal copies.
  expect(projectStoryCards(projected, []).every((one, index) => one === projected[index])).toBe(true)
})
