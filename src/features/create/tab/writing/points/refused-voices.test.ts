/*
 * Runs retryVoice against the outbox records, with a retry that merely rewrites the stored entry,
 * and checks which end it reports. The entry is looked up by its request id before and after the
 * retry. The two tests keep their recordings under different owners, so neither finds the other's.
 */
import { computed, shallowRef } from 'vue'
import { expect, it, vi } from 'vitest'
import type { VoiceOutboxEntry } from '../../../chat/voice/outbox/voice-outbox-entry'
import {
  moveVoiceEntry,
  putVoiceOutboxEntry,
  updateVoiceOutboxRecord,
} from '../../../chat/voice/outbox/voice-outbox-records'
import { findRefusedVoices } from './refused-voices'

const refused: VoiceOutboxEntry = {
  clientRequestId: 'r1',
  voiceMessageId: 'v1',
  chatId: 'first',
  stage: 'failed',
  failureCode: 'creation_points_required',
  filePath: '/told.m4a',
  filename: 'told.m4a',
  mimeType: 'audio/mp4',
  durationMs: 2000,
  recordedAt: 1,
  updatedAt: 1,
  attempts: 1,
}

it('lets a recording wait for points that was refused again in the next chat of its talk', async () => {
  putVoiceOutboxEntry('teller', refused)
  let sent = 0
  const retry = vi.fn<(voiceMessageId: string) => Promise<void>>(async () => {
    sent += 1
    // The request id stays r1 while the message becomes v2. updatedAt grows from 1 to 2, as an
    // unchanged one would end in 'unheard' instead of 'refused'.
    moveVoiceEntry('teller', { ...refused, updatedAt: 1 + sent }, { chatId: 'next', voiceMessageId: `v${1 + sent}` })
  })
  const conversation = { principalUserId: shallowRef('teller'), isInTalk: () => true }
  const voices = findRefusedVoices({ conversation } as never, { turns: computed(() => []) }, retry)
  expect(await voices.retryVoice({ requestId: 'r1' })).toBe('refused')
  expect(await voices.retryVoice({ requestId: 'r1' })).toBe('refused')
  expect(retry.mock.calls).toEqual([['v1'], ['v2']])
})

// The second and third field of a change decide together: dispatchAttempted false ends in 'done'
// with chat_archived, but not with creation_voice_not_sent, which isRefusedOtherwise excepts.
it.each<[end: string, how: string, change: Partial<VoiceOutboxEntry>]>([
  ['done', 'refused for another reason', { failureCode: 'chat_archived', dispatchAttempted: false }],
  ['done', 'failed at the server for good', { failureCode: 'voice_too_short', failureConfirmed: true }],
  ['unheard', 'that never left', { failureCode: 'creation_voice_not_sent', dispatchAttempted: false }],
  ['unheard', 'whose upload broke off', { failureCode: 'network_error' }],
])('is %s with a recording %s', async (end, _how, change) => {
  putVoiceOutboxEntry('speaker', refused)
  const retry = async () => updateVoiceOutboxRecord('speaker', 'r1', change, 2)
  const conversation = { principalUserId: shallowRef('speaker'), isInTalk: () => true }
  const voices = findRefusedVoices({ conversation } as never, { turns: computed(() => []) }, retry)
  expect(await voices.retryVoice({ requestId: 'r1' })).toBe(end)
})
