/*
 * Makes reservePremiere meet rejected requests and mismatched answers, and looks at the result
 * that comes back instead of a thrown error. The stubs sit on `request` of the client that
 * getConsumerApiClient returns, so they take effect only because the code under test is handed the
 * same client.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { reservePremiere } from './reserve-premiere'

afterEach(() => void vi.restoreAllMocks())

it.each([
  [
    'a film that runs',
    new ApiClientError('conflict', '', { status: 409, serverCode: 'slot_started' }),
    '首映已开始，不能再预约',
  ],
  ['a session that is over', new ApiClientError('unauthorized', '', { status: 401 }), '登录状态已失效，请重新登录'],
  ['no answer', new ApiClientError('timeout', ''), '网络异常，请稍后重试'],
])('tells of %s in words', async (_, error, message) => {
  vi.spyOn(getConsumerApiClient(), 'request').mockRejectedValue(error)
  expect(await reservePremiere('rain')).toMatchObject({ ok: false, message })
})

it('takes only the reservation that it asked for', async () => {
  // The extra `more` does no harm, since v.object drops keys it doesn't know. Between the two
  // calls below only the premiere asked for differs.
  const data = { reservationId: 'r', premiereId: 'snow', participantId: 'p', reservationCount: 1, revision: 1, more: 1 }
  const answer = { data, status: 200, requestId: '1', headers: new Headers() }
  vi.spyOn(getConsumerApiClient(), 'request').mockResolvedValue(answer)
  expect(await reservePremiere('rain')).toMatchObject({ ok: false, kind: 'decode' })
  expect(await reservePremiere('snow')).toMatchObject({ ok: true })
})
