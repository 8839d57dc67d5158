/*
 * Turns the status and body of a speech recognition reply into text or into a failure that can be
 * shown to the user. The body is unpacked first, then status and error are searched for a failure,
 * and only when there is none is the text read. Unreadable JSON counts as an empty envelope, so
 * the status still decides what the user is told.
 */
import { isObjectRecord } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'
import { voiceProblem, type VoiceFailure, type VoiceRecognition } from '../capture/voice-capture-types'
import { finiteNumberOrUndefined, trimmedText } from '../outbox/voice-readers'

export const VOICE_FORMAT_ERROR_MESSAGE = '录音格式异常，请重试'
export const VOICE_UPLOAD_FAILED_MESSAGE = '录音上传失败，请检查网络后重试'
export const VOICE_SERVICE_BAD_RESPONSE_MESSAGE = '语音服务响应异常，请稍后重试'
export const VOICE_SERVICE_UNAVAILABLE_MESSAGE = '语音识别服务暂不可用，请稍后重试'

const BILLING_BROKEN = '语音服务计费配置异常，请联系管理员'
/**
 * Keys are the server's error codes. A code that is missing here falls through to the message for
 * its status.
 */
const MESSAGES: Readonly<Record<string, string>> = {
  pricing_free: BILLING_BROKEN,
  model_billing_unavailable: BILLING_BROKEN,
  model_policy_missing: BILLING_BROKEN,
  model_quote_stale: '语音报价已更新，请重新录音',
  points_consumption_locked: '积分消费暂受限制，请前往积分页面查看',
  model_provider_disabled: '语音识别服务暂未开放',
  voice_recognize_unavailable: VOICE_SERVICE_UNAVAILABLE_MESSAGE,
  voice_recognize_failed: '语音识别服务异常，请稍后重试',
  voice_recognize_too_large: '录音文件过大，请分段录音',
  voice_recognize_empty: '录音文件为空，请重新录音',
  voice_recognize_invalid: VOICE_FORMAT_ERROR_MESSAGE,
}

export const voiceFailure = (message = '语音识别失败'): VoiceFailure => voiceProblem('failed', message)
export const voiceSignInFailure = (): VoiceFailure => voiceProblem('unauthorized', '请先登录')

/** The `data` and `error` of a reply; neither when it can't be read. */
export function readVoiceEnvelope(body: string): { data?: unknown; error?: unknown } {
  const envelope = parseJson(body)
  return isObjectRecord(envelope) ? envelope : {}
}

export function parseVoiceRecognizePayload(status: number, body: string): VoiceRecognition {
  const { data, error } = readVoiceEnvelope(body)
  const failure = failureOf(status, isObjectRecord(error) ? error : {})
  if (failure) return failure
  // Reached only with status 200 and no known error code, so a missing `data` means a malformed
  // reply.
  if (!isObjectRecord(data)) return voiceFailure(VOICE_SERVICE_BAD_RESPONSE_MESSAGE)
  const text = trimmedText(data.text)
  if (!text) return voiceProblem('empty', '没有听清你说的话，请靠近麦克风再说一次')
  const duration = finiteNumberOrUndefined(data.duration)
  // `duration` is left out altogether when the server gives no finite number.
  return { ok: true, text, ...(duration !== undefined && { duration }) }
}

/** What the server names says more than the status does. */
function failureOf(status: number, error: Record<string, unknown>): VoiceFailure | undefined {
  const code = trimmedText(error.code)
  const message = trimmedText(error.message)
  if (status === 401) return voiceSignInFailure()
  if (status === 422 && code === 'insufficient_available') {
    return voiceProblem('points-insufficient', '积分不足，请充值后重试')
  }
  // The converter's complaint may come only as message text, under some other code, and is still a
  // matter of format.
  const isOfFormat = /FFmpeg|Error opening input|voice_recognize_format/.test(message)
  if (code === 'voice_recognize_format' || isOfFormat) return voiceProblem('format', VOICE_FORMAT_ERROR_MESSAGE)
  // `Object.hasOwn` keeps a code such as `constructor` from finding an inherited member instead of
  // a message.
  if (Object.hasOwn(MESSAGES, code)) return voiceFailure(MESSAGES[code])
  if (status === 408 || status === 504) return voiceFailure('语音识别超时，请稍后重试')
  if (status === 429) return voiceFailure('语音请求过于频繁，请稍后重试')
  if (status >= 500) return voiceFailure(VOICE_SERVICE_UNAVAILABLE_MESSAGE)
  // Only 200 passes. Another success status such as 204 counts as refused, and a 200 that carries
  // a known error code has already failed above.
  return status === 200 ? undefined : voiceFailure('语音请求被拒绝，请稍后重试')
}
