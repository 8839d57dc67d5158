/*
 * Feeds canned answers to the shared API client and checks what the eligibility call makes of
 * them. Failures come back as results with a kind, including those that the client throws.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchDramaEligibility } from './drama-eligibility'

afterEach(() => void vi.restoreAllMocks())

const rain = {
  dramaId: 'rain',
  title: '雨夜',
  eligible: false,
  hasActivePremiere: true,
  directPublishScheduled: false,
}

// An answer about "rain" is no answer for "snow", and " rain" is refused rather than trimmed. An
// unknown extra field does no harm. Leaving keeps its own kind, while a conflict counts as
// "network" with its message kept.
it.each([
  ['rain', rain, { ok: true, data: rain }],
  ['snow', rain, { kind: 'decode', message: 'eligibility_decode_failed' }],
  ['rain', { ...rain, more: 1 }, { ok: true, data: rain }],
  [' rain', rain, { kind: 'invalid', message: 'drama_id_invalid' }],
  ['rain', new ApiClientError('aborted', 'left'), { kind: 'aborted', message: 'left' }],
  ['rain', new ApiClientError('conflict', 'busy', { status: 409 }), { kind: 'network', message: 'busy' }],
])('takes only the word on the drama that was asked for: %s', async (dramaId, answer, expected) => {
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async () => {
    if (answer instanceof Error) throw answer
    return { data: answer, status: 200, requestId: '1', headers: new Headers() }
  })
  expect(await fetchDramaEligibility(dramaId)).toMatchObject(expected)
})
