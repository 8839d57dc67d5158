import { getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl, captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'

export const VOICE_FORMAT_ERROR_MESSAGE = '录音格式异常，请重试'
export const VOICE_UPLOAD_FAILED_MESSAGE = '录音上传失败，请检查网络后重试'
export const VOICE_SERVICE_BAD_RESPONSE_MESSAGE = '语音服务响应异常，请稍后重试'
export const VOICE_SERVICE_UNAVAILABLE_MESSAGE = '语音识别服务暂不可用，请稍后重试'

/** Under whom a recording is recognised. */
export interface VoiceAuth {
  accessToken: string
  userId: string | null
  scope: ReturnType<typeof captureConsumerScope>
}

const voiceUrl = (operation: string): string => `${apiBaseUrl().replace(/\/$/, '')}/api/v1/voice/${operation}`

export const voiceRecognizeUrl = (): string => voiceUrl('recognize')
export const voiceQuoteUrl = (): string => voiceUrl('quote')

export function captureVoiceAuth(): VoiceAuth | null {
  const accessToken = getConsumerSession().getAccessToken()
  if (!accessToken) return null
  const userId = getConsumerLoginIdentity()?.userId.trim() || null
  return { accessToken, userId, scope: captureConsumerScope() }
}

export function isSameVoiceUser(userId: string | null, auth: VoiceAuth | null): boolean {
  return auth !== null && auth.userId === userId
}
