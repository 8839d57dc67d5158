/*
 * Ties an abort signal to requests of the consumer API; the tied signal overrides one in the
 * options.
 */
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-types'

export const requestWithSignal =
  (signal: AbortSignal) =>
  async (path: string, options?: ApiRequestOptions): Promise<ApiResponse> =>
    (await loadConsumerApiClient()).request(path, { ...options, signal })
