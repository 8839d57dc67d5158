/*
 * Checks that a delivered message, placed as a turn, puts an interviewer's row last in the list: a
 * thinking one while the reply is empty, and one with the words once there are some.
 */
import { expect, it } from 'vitest'
import type { VoiceSent } from '../../chat/voice/sending/voice-send-types'
import { turnOfSent } from './sent-turn'
import { createSpokenTurns } from './spoken-turns'

it.each([
  ['', '', true],
  ['后来呢？', '后来呢？', undefined],
])('lets the interviewer think until there is a reply: "%s"', (reply, content, showThinking) => {
  const voiceMessage = {
    chatId: 'c',
    voiceMessageId: 'v',
    state: 'delivered',
    durationMs: 2000,
    transcript: '那年冬天',
  }
  const chat = { reply, replySeq: reply ? 2 : null, messageSeq: 1, userMessageEventId: 'e' }
  const sent = { ok: true, clientRequestId: 'r', result: { voiceMessage, chat } } as unknown as VoiceSent
  const spoken = createSpokenTurns()
  spoken.place(turnOfSent('teller', sent))
  // The history gives no rows here, so all that is shown comes from the turn. In the second case
  // `showThinking` is undefined and spreads to nothing, so it isn't compared.
  expect(spoken.addRows([]).at(-1)).toMatchObject({ role: 'assistant', content, ...(showThinking && { showThinking }) })
})
