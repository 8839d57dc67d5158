import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl } from '@/api/service-runtime'
import { guardedUploadFile } from '@/api/uploads/guarded-transfer'

interface PhotoUpload {
  path: string
  filePath: string
  formData: Readonly<Record<string, string>>
  /** Whether the same person is still signed in to the same service. */
  isCurrent(): boolean
}

/** Sends it once, and a second time only when the server wants a new token. Throws when nobody knows what became of it. */
export async function uploadPhoto({ path, filePath, formData, isCurrent }: PhotoUpload) {
  function requireCurrent(): void {
    if (!isCurrent()) throw new Error('red_carpet_session_changed')
  }
  async function send() {
    requireCurrent()
    const headers = { Authorization: `Bearer ${getConsumerSession().getAccessToken()}` }
    const url = apiBaseUrl().replace(/\/$/, '') + path
    const answer = await guardedUploadFile({ url, filePath, name: 'image', formData, headers })
    requireCurrent()
    return answer
  }

  const first = await send()
  if (first.status !== 401) return first
  await getConsumerApiClient().refreshSession()
  const second = await send()
  if (second.status === 401) throw new Error('red_carpet_unauthorized')
  return second
}
