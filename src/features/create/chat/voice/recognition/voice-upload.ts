/*
 * Posts a voice form and sorts what becomes of it into three outcomes. withVoiceAuthRetry takes
 * the token afresh for each send, and lets it count only while scope and user are still those of
 * the start.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { assertConsumerScope, captureConsumerScope } from '@/api/service-runtime'
import { guardedRequest } from '@/api/uploads/guarded-transfer'
import { captureVoiceAuth, isSameVoiceUser, type VoiceAuth } from './voice-auth'

interface VoiceUploadAnswer {
  status: number
  body: string
}

export type VoiceUploadOutcome =
  | { kind: 'unauthorized' }
  | { kind: 'network' }
  | ({ kind: 'response' } & VoiceUploadAnswer)

export async function uploadVoiceForm(
  url: string,
  form: FormData,
  headers: Record<string, string>,
): Promise<VoiceUploadAnswer> {
  const { status, bytes } = await guardedRequest({ url, method: 'POST', headers, body: form })
  return { status, body: new TextDecoder().decode(bytes) }
}

/** Sends in the name of the speaker. A token that has run out is renewed once. */
export async function withVoiceAuthRetry(
  start: VoiceAuth,
  send: (accessToken: string) => Promise<VoiceUploadAnswer>,
): Promise<VoiceUploadOutcome> {
  const currentToken = (): string | undefined => {
    const auth = captureConsumerScope() === start.scope ? captureVoiceAuth() : null
    return isSameVoiceUser(start.userId, auth) ? auth?.accessToken : undefined
  }
  const sendOnce = async (token: string): Promise<VoiceUploadOutcome> => {
    try {
      const answer = await send(token)
      // Stands inside the try so that a throw here ends as 'network', just as one from send does,
      // and the answer isn't handed out.
      assertConsumerScope(start.scope)
      return { kind: 'response', ...answer }
    } catch {
      return { kind: 'network' }
    }
  }

  const token = currentToken()
  if (!token) return { kind: 'unauthorized' }
  const outcome = await sendOnce(token)
  if (outcome.kind !== 'response' || outcome.status !== 401) return outcome

  const held = currentToken()
  // If the token has been replaced during the send, the new one is used without another refresh. A
  // failed refresh is swallowed, because the comparison below then finds no new token.
  if (held === token)
    await getConsumerApiClient()
      .refreshSession()
      .catch(() => undefined)
  const fresh = held && currentToken()
  // With no different token the first 401 stands, and it becomes 'unauthorized' without a second
  // send.
  const second = fresh && fresh !== token ? await sendOnce(fresh) : outcome
  return second.kind === 'response' && second.status === 401 ? { kind: 'unauthorized' } : second
}
