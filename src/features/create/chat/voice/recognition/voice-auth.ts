/*
 * Builds the addresses of the voice endpoints and takes a snapshot of token, user and scope, so
 * that a caller can later hold the account of that moment against it.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl, captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'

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
  // A missing identity and a blank id both become null, so that isSameVoiceUser treats the two
  // alike.
  const userId = getConsumerLoginIdentity()?.userId.trim() || null
  return { accessToken, userId, scope: captureConsumerScope() }
}

export function isSameVoiceUser(userId: string | null, auth: VoiceAuth | null): boolean {
  return auth !== null && auth.userId === userId
}
