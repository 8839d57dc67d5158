import { getConsumerApiClient, getConsumerSession } from '../consumer-auth'
import { joinApiUrl } from '../send-request'
import { apiBaseUrl } from '../service-runtime'
import { guardedUploadFile, type GuardedUpload } from './guarded-transfer'

interface SessionUpload extends Omit<GuardedUpload, 'url'> {
  path: string
}

/**
 * Sends a file in the name of the user. A token that has ended is renewed before. When the server refuses it all the same, the file
 * is sent once more with a new one. Any other status is an answer.
 */
export async function uploadInSession({
  path,
  headers,
  ...upload
}: SessionUpload): Promise<{ status: number; body: string }> {
  const session = getConsumerSession()
  const lease = session.captureSession()
  // The client renews the token with any call that needs one, and tells a browser's other windows.
  const renew = () => getConsumerApiClient().request('/api/v1/auth/me')

  function send() {
    if (!lease.isCurrent()) throw new Error('consumer_session_changed')
    const Authorization = `Bearer ${session.getAccessToken()}`
    return guardedUploadFile({
      ...upload,
      url: joinApiUrl(apiBaseUrl(), path),
      headers: { ...headers, Authorization },
    })
  }

  if (Date.parse(session.getAccessExpiresAt() ?? '') <= Date.now()) await renew()
  const answer = await send()
  if (answer.status !== 401) return answer
  await renew()
  return send()
}
