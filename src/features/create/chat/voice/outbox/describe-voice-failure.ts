/*
 * Turns a failure report into a stage, a text and two permissions. The stage is settled first,
 * because the text may fall back on it. The permissions don't depend on the stage: they follow
 * from the code, from the report's own `retryable` and from whether the message was heard.
 */
import { voiceFailureMessage } from './voice-failures'

/** The server has the message, but no reply came of it. */
export const HEARD_WITHOUT_REPLY = 'creation_voice_delivery_terminal_failure'

type VoiceStage = 'record' | 'save' | 'upload' | 'recognize' | 'deliver' | 'discard'

/**
 * Consulted only if the report names no valid stage. A code listed here gets its stage and with it
 * a default text; whether it can be retried is decided by other lists.
 */
const STAGE_CODES: Readonly<Record<VoiceStage, readonly string[]>> = {
  record: [
    'creation_voice_empty',
    'creation_voice_too_long',
    'creation_voice_format_invalid',
    'creation_voice_probe_invalid',
    'creation_voice_decode_failed',
    'creation_voice_media_invalid',
  ],
  save: ['not_persisted'],
  upload: [
    'creation_voice_upload_failed',
    'creation_voice_upload_expired',
    'creation_voice_upload_unavailable',
    'creation_voice_archive_failed',
    'creation_voice_input_timeout',
    'creation_voice_object_invalid',
    'creation_voice_media_not_ready',
  ],
  recognize: [
    'voice_recognize_failed',
    'voice_recognize_unavailable',
    'voice_recognize_format',
    'voice_recognize_too_large',
    'voice_recognize_empty',
    'creation_voice_asr_unavailable',
    'creation_voice_transcript_invalid',
    'creation_voice_transcript_missing',
    'insufficient_available',
    'model_provider_disabled',
    'creation_voice_model_disabled',
    'creation_voice_billing_unavailable',
    'model_quote_stale',
  ],
  // Codes that aren't listed count as this stage.
  deliver: [],
  discard: ['creation_voice_discarded'],
}

const STAGE_MESSAGES: Readonly<Record<VoiceStage, string>> = {
  record: '这段讲述没能保存，请重新讲一次',
  save: '这段讲述没能存到本机，请重新讲一次',
  upload: '讲述上传失败，可以重试',
  recognize: '这段讲述没能转成文字，可以重试',
  deliver: '这条讲述没能送达创作助手，可以重试',
  discard: '这条讲述已放弃',
}

/**
 * These go before the text of the stage. `creation_voice_input_timeout`, for instance, is listed
 * under `upload` but has words of its own.
 */
const CODE_MESSAGES: Readonly<Record<string, string>> = {
  creation_points_required: '积分不足，充值后可继续发送这条讲述',
  [HEARD_WITHOUT_REPLY]: '这轮回复未完成，可以继续讲述',
  creation_voice_input_timeout: '录音暂未就绪，请恢复上传后重试',
}

/** The server may still be at work on these. */
const NEVER_RETRY_CODES: readonly string[] = [
  'creation_voice_retry_in_progress',
  'creation_voice_retry_pending',
  'creation_voice_delivery_unknown',
  'creation_voice_delivery_pending',
  'creation_voice_processing',
]

/**
 * Serves both to validate a reported stage and to search the codes. The search follows the order
 * of `STAGE_CODES`, so the first stage that lists a code wins.
 */
const STAGES = Object.keys(STAGE_CODES) as VoiceStage[]

export interface VoiceFailureReport {
  code?: string | null
  /**
   * Any text is accepted; a name that isn't a known stage is ignored.
   */
  stage?: string | null
  /** The interviewer has heard it: only the reply is missing. */
  inAgentConversation?: boolean
  /**
   * Only false has an effect. True can't permit a retry that the code rules out.
   */
  retryable?: boolean
}

export interface VoiceFailureDescription {
  stage: VoiceStage
  message: string
  retryable: boolean
  discardable: boolean
}

/** Where a spoken message got stuck, what its bubble says, and what can be done about it. */
export function describeVoiceFailure(report: VoiceFailureReport): VoiceFailureDescription {
  // A missing code becomes an empty text, which no list contains.
  const code = report.code?.trim() ?? ''
  const stage = stageOf(report, code)
  const isHeard = report.inAgentConversation === true
  // Once this holds, neither a retry nor a discard is offered.
  const isOver = isHeard || code === HEARD_WITHOUT_REPLY
  // Asks the function rather than `VOICE_RERECORD_CODES`, because a missing transcript also needs
  // a new recording but isn't in that list.
  const needsRecording = voiceFailureMessage(code) !== null
  return {
    stage,
    message: messageOf(report, code, stage),
    retryable: !isOver && !needsRecording && report.retryable !== false && !NEVER_RETRY_CODES.includes(code),
    discardable: !isOver,
  }
}

function stageOf({ stage, inAgentConversation }: VoiceFailureReport, code: string): VoiceStage {
  // Has to come first, or a stage in the report would win over the message having been heard.
  if (inAgentConversation) return 'deliver'
  const isOfCode = (candidate: VoiceStage): boolean => STAGE_CODES[candidate].includes(code)
  return STAGES.find((candidate) => candidate === stage) ?? STAGES.find(isOfCode) ?? 'deliver'
}

function messageOf({ retryable }: VoiceFailureReport, code: string, stage: VoiceStage): string {
  const known = voiceFailureMessage(code) ?? CODE_MESSAGES[code]
  if (known) return known
  // The usual text for `deliver` invites a retry, which would be wrong when the report forbids
  // one.
  return retryable === false && stage === 'deliver' ? '这条讲述未能完成，可以继续讲述' : STAGE_MESSAGES[stage]
}
