import { expect, it } from 'vitest'
import type { ReplyItem } from '../api/chat-records'
import type { ChatDisplayMessage } from '../messages/display-message'
import type { PendingTurn } from '../records/pending-turns'
import { mergePendingTurns, type PlacedTurn } from './pending-rows'
import { placeReply, placeTurn } from './reply-rows'
import { keepAnswerNotices, type Rows } from './rows'
import { projectStoryCards } from './story-cards'
import { turnStatusOf, type TurnFacts, type TurnProgress } from './turn-status'

const row = (id: string, changes: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: id.startsWith('u') ? 'user' : 'assistant',
  content: id,
  timestamp: 0,
  ...changes,
})
const ids = (rows: Rows): string => rows.map(({ id }) => id).join(' ')

const turn: PendingTurn = {
  chatId: 'chat',
  clientRequestId: 'r',
  text: 'u-r',
  afterSeq: 4,
  createdAt: 0,
  streamPostAttempted: true,
}
const stored = row('u-event', { seq: 5, inputAttemptId: 'r', userMessageEventId: 'e' })
const storedReply = row('seq-6', { seq: 6, replyToUserMessageEventId: 'e' })
const shown = row('u-r')
const growing = row('ai-r', { seq: 6, showThinking: true })

it.each<[string, Rows, Rows, Partial<PlacedTurn>, string]>([
  ['a turn that the history lacks', [row('seq-4', { seq: 4 }), row('seq-9', { seq: 9 })], [], {}, 'seq-4 u-r seq-9'],
  ['its message, now stored', [stored], [shown], {}, 'u-r'],
  ['a reply that is still growing', [stored], [shown, growing], {}, 'u-r ai-r'],
  [
    'a whole reply in place of a placeholder',
    [stored, storedReply],
    [shown, row('ai-r', { content: '' })],
    {},
    'u-r ai-r',
  ],
  ['a finished reply in its own row', [stored, storedReply], [shown, growing], { isLive: false }, 'u-r ai-r'],
  ['nothing of a turn on an older page', [row('seq-9', { seq: 9 })], [], { isLive: false, messageSeq: 5 }, 'seq-9'],
])('shows %s', (_case, history, previous, changes, expected) => {
  const { rows } = mergePendingTurns(history, previous, [{ turn, isLive: true, ...changes }])
  expect(ids(rows)).toBe(expected)
})

it('says up to where a reply has come out of the history, so that its stream adds nothing twice', () => {
  const { found } = mergePendingTurns([stored, storedReply], [row('ai-r', { content: '' })], [{ turn, isLive: true }])
  expect(found.get('r')).toEqual({ userMessageEventId: 'e', messageSeq: 5, replySeq: 6 })
})

it('moves a message and its reply to the place that the server gives them', () => {
  const rows = [row('seq-1', { seq: 1 }), row('seq-9', { seq: 9 }), row('u-r'), row('ai-r'), row('u-next')]
  expect(ids(placeTurn(rows, 'u-r', 'e', 'ai-r', 5))).toBe('seq-1 u-r ai-r seq-9 u-next')
  expect(ids(placeTurn(rows, 'u-r', 'e', 'ai-r', 12))).toBe('seq-1 seq-9 u-r ai-r u-next')
})

const items: ReplyItem[] = [6, 7, 8].map((seq) => ({ role: 'assistant', text: `${seq}`, seq, createdAt: '' }))
const toRows = ({ seq, text }: ReplyItem): ChatDisplayMessage[] => [row(`seq-${seq}`, { seq, content: text })]

it('makes a row of each part of a reply, with the cards at the last', () => {
  const storyCards = [{ storyId: 's' }]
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
  const projected = projectStoryCards(rows, [{ storyId: 't' }, { storyId: 's', revision: 2 }])
  expect(projected.map(({ storyCards }) => storyCards)).toEqual([[{ storyId: 's', revision: 3 }], [{ storyId: 't' }]])
  expect(projectStoryCards(projected, []).every((one, index) => one === projected[index])).toBe(true)
})

it.each<[Partial<PendingTurn>, Partial<TurnFacts>, TurnProgress, string]>([
  [{}, {}, { canReload: true, isPaused: true }, 'waiting 暂未获取最新回复状态 reload'],
  [{}, {}, { isObserving: true }, 'waiting 正在确认回复状态'],
  [{ streamPostAccepted: true }, {}, { isObserving: true }, 'waiting 已收到，等待回复'],
  [{}, {}, { canReload: true, isChecking: true }, 'waiting 正在更新回复状态… reload'],
  [{}, {}, { canReload: true }, 'unavailable 暂未获取最新回复状态 reload'],
  [{}, {}, { errorCode: 'insufficient_available' }, 'failed 积分不足，内容已保留'],
  [{}, {}, { errorCode: 'creation_chat_empty_reply' }, 'failed 暂时没有收到回复'],
  [{}, {}, { errorCode: 'creation_chat_turn_failed' }, 'failed 回复未完成，内容已保留'],
  [{ state: 'not_sent' }, {}, {}, 'not-sent 未发送，内容已保留 resend'],
  [{ state: 'not_sent', retryBlockedReason: 'x' }, {}, {}, 'not-sent 这条内容尚未发送，原文已保留，请重新输入'],
  [{ state: 'not_sent', inputScopeChanged: true }, {}, {}, 'not-sent 当前问题已变化，原文已保留，请按当前问题重新输入'],
  [{ inputScopeChanged: true }, {}, { canReload: true }, 'unavailable 会话状态已变化，内容已保留，请更新状态 reload'],
  [{}, { isOnlyReserved: true }, {}, 'failed 未查到发送记录，内容已保留，可重新发送 resend'],
])('tells the state of a turn: %j %j %j', (changes, facts, progress, expected) => {
  const known = { replyRowId: 'ai-r', hasReply: false, isStored: false, isAcknowledged: false, isOnlyReserved: false }
  const { kind, label, action } = turnStatusOf({ turn: { ...turn, ...changes }, ...known, ...facts }, progress)
  expect([kind, label, action].filter(Boolean).join(' ')).toBe(expected)
})
