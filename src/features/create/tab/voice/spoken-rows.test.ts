/*
 * Runs lists of one spoken message, with or without its reply, through `createSpokenReplies`, and
 * checks which rows come out, under which id, and whether unchanged rows stay the same records.
 */
import { expect, it } from 'vitest'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { VoiceBubble } from '../../chat/messages/voice-bubble'
import { voiceRow } from '../../chat/messages/voice-rows'
import { createSpokenReplies } from './spoken-rows'

const told = (more: Partial<VoiceBubble> = {}): ChatDisplayMessage =>
  voiceRow(
    { voiceMessageId: 'v', durationMs: 1000, state: 'sending', ...more },
    { timestamp: 1, userMessageEventId: 'e' },
  )
/**
 * Event 'e' is also the event of the message that `told` makes; this link alone pairs the two, not
 * their order or their times.
 */
const reply = (content: string): ChatDisplayMessage => ({
  id: 'seq-5',
  role: 'assistant',
  content,
  timestamp: 2,
  replyToUserMessageEventId: 'e',
})

it('lets the interviewer think in the row that becomes the reply', () => {
  const show = createSpokenReplies()
  const awaited = told({ agentProcessing: true })
  expect(show([awaited])).toEqual([awaited, expect.objectContaining({ id: 'voice-reply-v', showThinking: true })])
  const answer = reply('后来呢？')
  // The bubble still says that the interviewer is thinking, but the reply has words, so the flag
  // is cleared and the reply takes the id of the thinking row.
  const [spoken, answered] = show([told({ agentProcessing: true, state: 'ready' }), answer])
  expect(spoken?.voice?.agentProcessing).toBe(false)
  expect(answered).toEqual({ ...answer, id: 'voice-reply-v' })
  // Only what has changed is drawn again.
  expect(show([awaited, answer])[1]).toBe(answered)
})

it.each<[string, Partial<VoiceBubble>]>([
  ['was not sent', { state: 'failed', agentProcessing: true }],
  // The bubble offers to look again.
  ['has a reply that could not be read', { agentProcessing: true, replyReadFailed: true }],
])('lets nobody think about a message that %s', (_case, voice) => {
  const rows = createSpokenReplies()([told(voice)])
  expect(rows).toHaveLength(1)
})
