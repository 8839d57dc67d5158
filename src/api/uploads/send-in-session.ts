import { getConsumerApiClient, getConsumerSession } from '../consumer-auth'
import { renewEndingToken } from '../renew-ending-token'
import { joinApiUrl } from '../send-request'
import { apiBaseUrl } from '../service-runtime'
import { guardedUploadFile, type GuardedUpload } from './guarded-transfer'

interface SessionUpload extends Omit<GuardedUpload, 'url'> {
  path: string
}

/** Sends a file in the name of the user. Any status but 401 is an answer at once. */
export const uploadInSession = ({
  path,
  headers,
  ...upload
}: SessionUpload): Promise<{ status: number; body: string }> =>
  sendInSession((authorization) =>
    guardedUploadFile({
      ...upload,
      url: joinApiUrl(apiBaseUrl(), path),
      headers: { ...headers, ...authorization },
    }),
  )

/**
 * For what doesn't pass through the request client. A token that has ended is renewed before anything is sent. When the server
 * refuses it all the same, the call is sent once more with a new one.
 */
export async function sendInSession<Answer extends { status: number }>(
  send: (authorization: { Authorization: string }) => Promise<Answer>,
): Promise<Answer> {
  const session = getConsumerSession()
  const lease = session.captureSession()
  // The client renews the token with any call that needs one, and tells a browser's other windows.
  const renew = () => getConsumerApiClient().request('/api/v1/auth/me')

  function sendOnce(): Promise<Answer> {
    if (!lease.isCurrent()) throw new Error('consumer_session_changed')
    return send({ Authorization: `Bearer ${session.getAccessToken()}` })
  }

  await renewEndingToken()
  const answer = await sendOnce()
  if (answer.status !== 401) return answer
  await renew()
  return sendOnce()
}
