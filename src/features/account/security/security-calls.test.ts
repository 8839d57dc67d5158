/*
 * Checks how the security calls read the service's answers, with the request itself replaced. A
 * test puts into answer what the service gives: an Error is thrown, anything else comes back as
 * data. The body of the last request is kept in sent, already parsed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { listDeviceSessions } from './device-sessions'
import { changePhoneNumber, sendCurrentPhoneCode, verifyCurrentPhoneForChange } from './phone-change'

let answer: unknown
let sent: unknown
beforeEach(() => {
  // listDeviceSessions asks for a session before it sends anything, so there has to be a token.
  vi.spyOn(getConsumerSession(), 'getAccessToken').mockReturnValue('token')
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (_path, options) => {
    // A request without a body leaves undefined here, not the body of an earlier one.
    sent = options?.body && JSON.parse(String(options.body))
    if (answer instanceof Error) throw answer
    return { data: answer, status: 200, requestId: '1', headers: new Headers() }
  })
})
// Takes the spies away but leaves answer as it was, so each test sets its own.
afterEach(() => vi.restoreAllMocks())
const refusal = (status: number, serverCode = 'no'): Error =>
  new ApiClientError('validation_error', 'no', { status, serverCode })

/**
 * The spaces in phone and code are deliberate: they must be gone from what is sent, where 139 0000
 * 1234 becomes +8613900001234.
 */
const change = {
  phone: '139 0000 1234',
  code: ' 123456 ',
  currentPhoneProof: 'proof',
  newPhoneChallengeId: 'challenge',
}
const receipt = { changed: true, userId: 'lin', sessionsRevoked: 1, newPhoneMasked: '139****1234' }

it('sends the new number as the service writes it', async () => {
  answer = receipt
  expect(await changePhoneNumber(change)).toEqual({ ok: true, data: { maskedPhone: '139****1234', userId: 'lin' } })
  expect(sent).toMatchObject({ newPhoneE164: '+8613900001234', newCode: '123456' })
})

// The first row is a success whose masked number is empty, which fails the receipt schema. In the
// others status and server code together decide the kind: 400 means a wrong code unless the server
// code names the proof.
it.each<[name: string, answer: unknown, kind: string, message: string]>([
  ['half a receipt', { ...receipt, newPhoneMasked: '' }, 'network', '手机号已更换，但未获得可核验回执'],
  ['a wrong code', refusal(400, 'invalid_code'), 'invalid_credentials', '验证码不正确'],
  [
    'a proof that has run out',
    refusal(400, 'phone_change_proof_stale'),
    'missing_token',
    '当前手机号验证已失效，请重新验证',
  ],
  ['a number of somebody else', refusal(409, 'phone_taken'), 'phone_taken', '新手机号已被占用'],
  ['a service that is down', refusal(503), 'network', '网络异常，请稍后重试'],
])('tells what became of a change of number: %s', async (_name, reply, kind, message) => {
  answer = reply
  expect(await changePhoneNumber(change)).toMatchObject({ ok: false, kind, message })
})

it('tells a wrong code for the current number from a broken line', async () => {
  // Only the status differs between the two: 400 is a refusal of the code, 500 says nothing about
  // it.
  answer = refusal(400)
  expect(await verifyCurrentPhoneForChange('123456', 'c')).toMatchObject({ kind: 'invalid_credentials' })
  answer = refusal(500)
  expect(await verifyCurrentPhoneForChange('123456', 'c')).toMatchObject({ kind: 'network' })
})

it('says how long to wait when codes are asked for too often', async () => {
  // The 40 seconds stand only in the Retry-After header, so the result proves that it was read.
  answer = new ApiClientError('rate_limited', 'no', {
    status: 429,
    serverCode: 'cooldown_active',
    responseHeaders: new Headers({ 'Retry-After': '40' }),
  })
  expect(await sendCurrentPhoneCode()).toMatchObject({ kind: 'cooldown', retryAfterSeconds: 40 })
})

const device = { sessionId: 's', lastSeenAt: '2026-03-07T09:05:00Z', current: false }
it('names the phones that somebody is signed in on', async () => {
  // The blank label trims to nothing and gets the placeholder, which makes the entry incomplete
  // although its platform, once trimmed, is known.
  answer = [
    { ...device, deviceLabel: '  ', platform: ' harmony ' },
    { ...device, deviceLabel: '我的手机', platform: 'ios' },
  ]
  expect(await listDeviceSessions()).toMatchObject({
    data: [
      { deviceLabel: '未识别设备', platform: 'HarmonyOS', metadataComplete: false },
      { deviceLabel: '我的手机', platform: 'iOS', metadataComplete: true },
    ],
  })
})

// A day that does not exist, a second 60, and a time without T and zone. The first device in the
// answer is valid, yet one bad entry fails the whole list.
it.each(['2026-02-30T09:05:00Z', '2026-03-07T09:05:60Z', '2026-03-07 09:05:00'])(
  'lists no phone when it cannot read one of them: %s',
  async (lastSeenAt) => {
    answer = [device, { ...device, lastSeenAt }]
    expect(await listDeviceSessions()).toMatchObject({ ok: false, message: '登录设备数据无效，请刷新重试' })
  },
)
