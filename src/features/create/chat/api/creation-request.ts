import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-client'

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

/** A path whose values are encoded: creationPath`/chats/${chatId}`. */
export function creationPath(texts: TemplateStringsArray, ...values: string[]): string {
  return texts.map((text, index) => text + encodeURIComponent(values[index] ?? '')).join('')
}
