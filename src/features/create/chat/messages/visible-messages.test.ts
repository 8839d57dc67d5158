/*
 * Checks what a chat shows and reads aloud: which rows stay visible, when a time is written and in
 * what words, which spoken messages count as answered, and under what key a row is read. The rows
 * come from one helper, whose default is an assistant reply with its id as content, so each case
 * names only what differs. Results are compared as ids, labels or keys.
 */
import { expect, it } from 'vitest'
import { recentTimeLabel } from '@/lib/date-time'
import type { ChatDisplayMessage } from './display-message'
import { readAloudTargetKey, resolveReadAloudRef } from './read-aloud-ref'
import { answeredVoiceEventIds, showsChatTime, visibleChatMessages } from './visible-messages'

const row = (id: string, changes: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: 'assistant',
  content: id,
  timestamp: 0,
  ...changes,
})

it('shows no empty reply, unless it is being written or carries a card', () => {
  const notice = { noticeId: 'n', storyId: 's', stage: 'outline', label: '查看' }
  const rows = [
    row('reply'),
    row('empty', { content: ' ' }),
    row('coming', { content: '', showThinking: true }),
    row('card', { content: '', storyCards: [{ storyId: 's' }] }),
    row('mine', { role: 'user', content: '' }),
    row('creation-review:1'),
    row('notice', { assetNotice: notice }),
  ]
  const ids = (shown: ChatDisplayMessage[]): string => shown.map(({ id }) => id).join(' ')
  expect(ids(visibleChatMessages(rows))).toBe('reply coming card mine notice')
  // With both flags set only the notice goes as well. The creation-review row is missing from both
  // lists although it has content.
  expect(ids(visibleChatMessages(rows, true, true))).toBe('reply coming card mine')
})

/**
 * Months count from 0, so this is 1 March, 09:05, and 28 February is yesterday across the end of a
 * month.
 */
const NOW = new Date(2026, 2, 1, 9, 5).getTime()

it.each<[Date, string]>([
  [new Date(2026, 2, 1, 0, 0), '00:00'],
  [new Date(2026, 1, 28, 23, 59), '昨天 23:59'],
  [new Date(2026, 1, 27, 8, 0), '2月27日 08:00'],
])('writes the time of %s', (date, label) => expect(recentTimeLabel(date.getTime(), NOW)).toBe(label))

it('writes the time again after five minutes, and on a new day', () => {
  // Five minutes are 300,000 milliseconds: one less writes no time, the exact distance does.
  // Across midnight a single millisecond is enough.
  expect(showsChatTime({ timestamp: NOW }, { timestamp: NOW - 299_999 })).toBe(false)
  expect(showsChatTime({ timestamp: NOW }, { timestamp: NOW - 300_000 })).toBe(true)
  const midnight = new Date(2026, 2, 1).getTime()
  expect(showsChatTime({ timestamp: midnight }, { timestamp: midnight - 1 })).toBe(true)
})

it('knows which spoken messages have been answered', () => {
  const voice = { voiceMessageId: 'v', durationMs: 1, state: 'ready' } as const
  const spoken = row('a', { role: 'user', userMessageEventId: 'a', voice })
  const rows = [spoken, { ...spoken, id: 'b', userMessageEventId: 'b' }, row('r', { replyToUserMessageEventId: 'a' })]
  expect([...answeredVoiceEventIds(rows)]).toEqual(['a'])
})

// A turn reference counts only in an assistant row, so the user row falls back to its number. A
// welcome row with a blank id gives null and does not fall back to 7. The chat id is encoded,
// which turns its slash into %2F.
it.each<[Partial<ChatDisplayMessage>, string | null]>([
  [{ seq: 7 }, 'message:7'],
  [{ seq: 7, content: ' ' }, null],
  [{ seq: 7, readAloudRef: { kind: 'turn', seq: 9 } }, 'turn:9'],
  [{ seq: 7, role: 'user', readAloudRef: { kind: 'turn', seq: 9 } }, 'message:7'],
  [{ kind: 'welcome', seq: 7, readAloudRef: { kind: 'welcome', welcomeId: ' ' } }, null],
  [{ readAloudRef: { kind: 'message', seq: 3, chatId: 'a/b' } }, 'chat:a%2Fb:message:3'],
])('reads a row with %j aloud by %s', (changes, key) => {
  const ref = resolveReadAloudRef(row('x', changes))
  expect(ref && readAloudTargetKey(ref)).toBe(key)
})
