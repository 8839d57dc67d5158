import type { VoiceDeliveryResult } from '../delivery/voice-message-records'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import type { VoiceNotSent, VoiceSent } from './voice-send-types'

type Ids = Pick<VoiceOutboxEntry, 'clientRequestId' | 'voiceMessageId'>

export const NOT_STORED = '这次讲述没能存到本机，请再讲一次'
export const TRY_LATER = '这次讲述没能发出去，请稍后重试'

const NO_IDS: Ids = { clientRequestId: '', voiceMessageId: '' }
const idsOf = ({ clientRequestId, voiceMessageId }: Ids): Ids => ({ clientRequestId, voiceMessageId })

/** Nobody knows yet what becomes of it. The recovery goes on, and the user needn't be told. */
export const stillSending = (
  entry: Ids,
  more: Pick<VoiceNotSent, 'attemptId' | 'pendingState'> = {},
): VoiceNotSent => ({
  ok: false,
  pending: true,
  ...idsOf(entry),
  ...more,
  reason: 'voice-message-failed',
  message: '这段讲述还在发送中，稍后会自动继续',
})

/** A step couldn't be written down, so it wasn't taken. */
export const notStored = (entry: Ids): VoiceNotSent => ({
  ok: false,
  pending: true,
  ...idsOf(entry),
  reason: 'not-persisted',
  message: NOT_STORED,
})

/** It has failed for certain, and the user is told. */
export const notSent = (
  reason: VoiceNotSent['reason'],
  message: string,
  entry: Ids = NO_IDS,
  attemptId?: string,
): VoiceNotSent => ({ ok: false, pending: false, ...idsOf(entry), ...(attemptId && { attemptId }), reason, message })

export const sent = (entry: Ids, result: VoiceDeliveryResult, attemptId?: string): VoiceSent => ({
  ok: true,
  ...idsOf(entry),
  result,
  ...(attemptId && { attemptId }),
})
