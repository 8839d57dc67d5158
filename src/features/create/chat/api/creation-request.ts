import { isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-client'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { pause } from '@/lib/pause'

export interface CreationRequest extends Pick<
  ApiRequestOptions,
  'method' | 'headers' | 'timeoutMs' | 'signal' | 'requestId'
> {
  body?: object
}

/** For what a model has to think about first. */
export const THINKING_TIMEOUT_MS = 120_000

/** Gives the reply's data, not decoded yet. The path stands below "/api/v1/creation". */
export async function requestCreation(path: string, { body, ...options }: CreationRequest = {}): Promise<unknown> {
  const text = body && JSON.stringify(body)
  const { data } = await getConsumerApiClient().request(`/api/v1/creation${path}`, { ...options, body: text })
  return data
}

export const postCreation = (path: string, body?: object, options?: CreationRequest): Promise<unknown> =>
  requestCreation(path, { ...options, method: 'POST', body })

/** For what every visit asks anew. When the answer gets lost, it is asked once more, so that nobody has to come back for it. */
export async function postPatiently(...post: Parameters<typeof postCreation>): Promise<unknown> {
  const isSamePerson = captureSessionCurrency()
  try {
    return await postCreation(...post)
  } catch (error) {
    if (!isOutcomeUnknown(error)) throw error
    await pause(1000)
    if (!isSamePerson()) throw error
    return postCreation(...post)
  }
}

/** A path whose values are encoded: creationPath`/chats/${chatId}`. */
export function creationPath(texts: TemplateStringsArray, ...values: string[]): string {
  return texts.map((text, index) => text + encodeURIComponent(values[index] ?? '')).join('')
}
