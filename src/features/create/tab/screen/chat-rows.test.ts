/*
 * Checks how messages become rows: the mark beside a sent text, the place where trouble with a
 * reply is told, and which row records are used again. `said` makes a message of the assistant,
 * and `sent` turns it into one of the user, with a status only when one is given.
 */
import { expect, it } from 'vitest'
import type { ChatDisplayMessage, TurnStatus } from '../../chat/messages/display-message'
import { createChatRowBuilder, outgoingIndicatorFor } from './chat-rows'

const said = (id: string, more: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: 'assistant',
  content: id,
  timestamp: 0,
  ...more,
})
/**
 * A given status starts as `failed`, so a case below that names no `kind` is a failed one.
 */
const sent = (id: string, status?: Partial<TurnStatus>, more: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage =>
  said(id, {
    role: 'user',
    ...(status && { status: { kind: 'failed', label: '', requestId: id, ...status } }),
    ...more,
  })

// The order of the checks decides: `busy` gives `retrying` even with the action `resend`, and
// `unavailable` gives `details` even with that action.
it.each<[Partial<TurnStatus>, Partial<ChatDisplayMessage>, string]>([
  [{ busy: true, action: 'resend' }, {}, 'retrying'],
  [{ kind: 'sending' }, {}, 'sending'],
  [{ kind: 'waiting' }, {}, 'sending'],
  [{ action: 'reload', unconfirmedSend: true }, {}, 'check'],
  // The server has it, so nothing needs to be looked up.
  [{ action: 'reload', unconfirmedSend: true }, { seq: 4 }, 'reload'],
  [{ action: 'resend' }, {}, 'resend'],
  [{ kind: 'unavailable', action: 'resend' }, {}, 'details'],
  [{ kind: 'unavailable' }, {}, 'details'],
])('shows beside a text with the status %o and %o: %s', (status, more, indicator) => {
  expect(outgoingIndicatorFor(sent('a', status, more))).toBe(indicator)
})

it('says with the reply that it was not read to its end, also when there is none yet', () => {
  // Beside the text this status would show `reload`. The rows below have null there because it is
  // told with the reply.
  const unread = { kind: 'waiting', action: 'reload', replyMessageId: 'reply' } as const
  const build = createChatRowBuilder()
  const shown = (messages: ChatDisplayMessage[]) =>
    build(messages, false, 0).map(({ message, indicator, feedback }) => [message.id, indicator, Boolean(feedback)])
  const asked = sent('asked', unread, { userMessageEventId: 'event' })
  // No row is called `reply` and none answers `event`, so an empty row with that id is put right
  // after the question.
  expect(shown([asked, said('next')])).toEqual([
    ['asked', null, false],
    ['reply', null, true],
    ['next', null, false],
  ])
  // The reply has got another name since.
  expect(shown([asked, said('seq:9', { replyToUserMessageEventId: 'event' })])).toEqual([
    ['asked', null, false],
    ['seq:9', null, true],
  ])
})

it('gives the same row for what says the same as before, and a new one when a time appears above it', () => {
  const build = createChatRowBuilder()
  const [first, second] = [said('a', { timestamp: 600_000 }), said('b', { timestamp: 800_000 })]
  const before = build([first, second], false, 0)
  // The builder remembers rows by message object, the time of the message before and `now`. A
  // third message at the end changes none of these for the first two.
  const after = build([first, second, said('c')], false, 0)
  expect([after[0] === before[0], after[1] === before[1]]).toEqual([true, true])
  // `b` comes first now, so the time before it went from 600000 to undefined. The remembered row
  // no longer fits, and the new one has a time label.
  expect(build([second], false, 0)[0]?.timeLabel).not.toBe('')
})
