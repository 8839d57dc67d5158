import { computed, shallowRef } from 'vue'
import { expect, it, vi } from 'vitest'
import type { VoiceOutboxEntry } from '../../../chat/voice/outbox/voice-outbox-entry'
import { moveVoiceEntry, putVoiceOutboxEntry } from '../../../chat/voice/outbox/voice-outbox-records'
import { findRefusedVoices } from './refused-voices'

it('lets a recording wait for points that was refused again in the next chat of its talk', async () => {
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
  putVoiceOutboxEntry('teller', refused)
  let sent = 0
  const retry = vi.fn<(voiceMessageId: string) => Promise<void>>(async () => {
    sent += 1
    moveVoiceEntry('teller', { ...refused, updatedAt: 1 + sent }, { chatId: 'next', voiceMessageId: `v${1 + sent}` })
  })
  const conversation = { principalUserId: shallowRef('teller'), isInTalk: () => true }
  const voices = findRefusedVoices({ conversation } as never, { turns: computed(() => []) }, retry)
  expect(await voices.retryVoice({ requestId: 'r1' })).toBe('refused')
  expect(await voices.retryVoice({ requestId: 'r1' })).toBe('refused')
  expect(retry.mock.calls).toEqual([['v1'], ['v2']])
})
