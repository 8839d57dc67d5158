/*
 * Lists what bubbleStandingOf gives for a bubble and its place. Each case lays a few fields over a
 * ready bubble and a place where everything is allowed, and toMatchObject compares only the fields
 * that the case names.
 */
import { expect, it } from 'vitest'
import type { VoiceBubble } from '../../../chat/messages/voice-bubble'
import { bubbleStandingOf, type BubblePlace, type BubbleStanding } from './bubble-standing'

/**
 * Both failures can be discarded, but they differ in the way on: this one can be sent again, while
 * SILENT needs a new recording.
 */
const NOT_SENT = { state: 'failed', failureCode: 'creation_voice_not_sent' } as const
const SILENT = { state: 'failed', failureCode: 'creation_voice_transcript_missing' } as const
const READ_ONLY = { isReadOnly: true }
const MOVED = { isFeedbackMoved: true }

// Status and buttons take turns: NOT_SENT has an empty status while it can be retried, and says
// 未发送 once READ_ONLY takes the buttons away. In the second case the mediaId makes the bubble
// playable while it is still being sent, and the transcript turns 识别中… into 发送中….
it.each<[Partial<VoiceBubble>, Partial<BubblePlace>, Partial<BubbleStanding>]>([
  [{ state: 'sending' }, {}, { status: '识别中…', isBusy: true, canPlay: false }],
  [{ state: 'sending', transcript: '外婆', mediaId: 'm' }, {}, { status: '发送中…', canPlay: true }],
  [{ state: 'sending', agentProcessing: true }, {}, { status: '', isBusy: false }],
  [{ archiveState: 'pending' }, {}, { status: '', canPlay: false }],

  [{ state: 'sending', recoveryPending: true }, {}, { needsUpdate: true, status: '', isBusy: false }],
  [{ state: 'sending', recoveryPending: true }, READ_ONLY, { needsUpdate: false, status: '待确认' }],
  // The reply shows the button then.
  [{ replyReadFailed: true }, MOVED, { needsUpdate: false, status: '' }],

  [NOT_SENT, {}, { canRetry: true, canDiscard: true, canRecordAgain: false, status: '' }],
  [NOT_SENT, READ_ONLY, { canRetry: false, canDiscard: false, status: '未发送' }],
  [SILENT, {}, { canRecordAgain: true, canRetry: false, canDiscard: true, status: '' }],
  // The server holds on to it.
  [{ ...SILENT, canDiscard: false }, {}, { canRecordAgain: false, canDiscard: false, status: '未发送' }],
  [{ ...NOT_SENT, inAgentConversation: true }, {}, { canRetry: false, canDiscard: false, status: '回复未完成' }],
])('%j offers and says what helps (%j)', (bubble, place, expected) => {
  const whole: VoiceBubble = { voiceMessageId: 'v', durationMs: 1000, state: 'ready', ...bubble }
  expect(bubbleStandingOf(whole, { isReadOnly: false, isFeedbackMoved: false, ...place })).toMatchObject(expected)
})
