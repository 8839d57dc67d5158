/*
 * Runs the post-event adapter against a scripted transport, and the loader against a scripted
 * fetch. The adapter cases start from one valid answer and change a field or two, so a refusal can
 * be traced to that change. The last case is a single sequence in which each step builds on the
 * state the loader kept from the one before.
 */
import { expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { ApiRequestOptions } from '@/api/request-types'
import { createPostEventHttpAdapter } from './post-event-api'
import { createPostEventLoader } from './post-event-loader'
import { postEventAccessMessage } from './post-event-texts'

const publication = { premiereId: 'rain', revision: 5, publishAt: 'soon', serverConfirmed: true }
/**
 * Leaves out the picture address and the recipient role, which the first case expects back as
 * null, and pads the comment with spaces, which must be trimmed.
 */
const poster = { ...publication, mediaId: 'm-5', dramaTitle: '伞下', topDanmaku: [' 泪目 '], giftCount: 3 }
/**
 * 87.5 and 0 are both valid here: a rate may have a fraction, and no gifts is a real count, not an
 * absent one.
 */
const metrics = { checkInRate: 87.5, gifts: 0, seatDistribution: { 亲友席: 2 } }
const report = { ...publication, dramaTitle: '伞下', metrics }

/**
 * Builds an adapter whose every request gets the same answer, or throws it if it is an Error. The
 * requests are recorded first, so a failed one is counted too.
 */
function open(answer: unknown) {
  const asked: [string, ApiRequestOptions | undefined][] = []
  const adapter = createPostEventHttpAdapter(async (path, options) => {
    asked.push([path, options])
    if (answer instanceof Error) throw answer
    return { data: answer, status: 200, requestId: 'r', headers: new Headers() }
  })
  return { ...adapter, asked }
}

// Optional fields degrade without costing the reader the poster. In the last case one blank
// comment turns the whole list into null, and a count of -1 becomes null as well, yet the result
// is still ok.
it.each([
  ['without a picture', {}, { assetUrl: null, topDanmaku: ['泪目'], recipientRole: null }],
  [
    'by its path',
    { assetUrl: '/api/v1/premieres/rain/poster/asset' },
    { assetUrl: '/api/v1/premieres/rain/poster/asset' },
  ],
  ['at an address', { assetUrl: ' HTTPS://a.example/1 ' }, { assetUrl: 'HTTPS://a.example/1' }],
  ['with what can be read', { topDanmaku: ['好', ' '], giftCount: -1 }, { topDanmaku: null, giftCount: null }],
])('reads a poster %s', async (_, more, expected) => {
  const { fetchPoster, asked } = open({ ...poster, ...more })
  expect(await fetchPoster({ premiereId: ' rain ' })).toMatchObject({ ok: true, data: { poster: expected } })
  // The id was given with spaces around it, so this also shows that it is trimmed before it goes
  // into the path.
  expect(asked[0]?.[0]).toBe('/api/v1/premieres/rain/poster?assetUrlFormat=path')
})

// Identity, confirmation and picture address are not optional: a wrong one fails the whole read as
// a decode error, unlike the odd comments and counts above.
it.each([
  ['a sample', { synthetic: true }],
  ['one that nobody has confirmed', { serverConfirmed: undefined }],
  ['that of another premiere', { premiereId: 'sea' }],
  ['one without a number', { revision: 0 }],
  ['a picture at an open address', { assetUrl: 'http://a.example/1' }],
  ['the picture of another premiere', { assetUrl: '/api/v1/premieres/sea/poster/asset' }],
])('takes no poster that is %s', async (_, more) => {
  const result = await open({ ...poster, ...more }).fetchPoster({ premiereId: 'rain' })
  expect(result).toMatchObject({ kind: 'decode', message: 'poster_decode_failed' })
})

// Required metrics are strict: a rate may not pass 100, gifts may not be null, and seats need a
// name that isn't blank and a whole number.
it.each([
  [{ checkInRate: 100.5 }],
  [{ gifts: null }],
  [{ seatDistribution: { ' ': 1 } }],
  [{ seatDistribution: { 亲友席: 1.5 } }],
])('takes no report with %o', async (more) => {
  const wrong = await open({ ...report, metrics: { ...metrics, ...more } }).fetchReport({ premiereId: 'rain' })
  // The unchanged report is read as well, so the refusal can't come from the shared data. It has
  // no peakOnline, which is accepted and comes back as null.
  const right = await open(report).fetchReport({ premiereId: 'rain' })
  expect([wrong.ok, right]).toMatchObject([false, { data: { report: { ...metrics, peakOnline: null } } }])
})

it('counts a poster as passed on only when the server says so of this very event', async () => {
  const order = { premiereId: 'rain', clientEventId: 'event-1' }
  const receipt = { ...order, eventId: 'e', channel: 'native_share', receiptAccepted: true }
  const { sharePoster, asked } = open(receipt)
  expect(await sharePoster(order)).toEqual({ ok: true, data: receipt })
  expect(asked[0]?.[1]?.body).toBe('{"clientEventId":"event-1","channel":"native_share"}')
  // The transport still answers with the receipt for event-1, so the ids differ and the share
  // isn't counted.
  expect(await sharePoster({ ...order, clientEventId: 'event-2' })).toMatchObject({ kind: 'decode' })
  expect(await sharePoster({ ...order, clientEventId: ' ' })).toMatchObject({ kind: 'invalid' })
})

// The first three have fixed texts that replace the message. "poster_fetch_failed" isn't Chinese
// and gives way to the fallback, while the Chinese message of rate_limited is shown as it is.
it.each([
  [new ApiClientError('forbidden', 'no', { status: 403 }), '当前身份无权读取这张纪念海报'],
  [new ApiClientError('unauthorized', 'no', { status: 401 }), '需要登录后读取会后海报'],
  [new ApiClientError('not_found', 'no', { status: 404 }), '纪念海报尚未发布，请稍后查看'],
  [new ApiClientError('timeout', 'slow'), '请重试'],
  [new ApiClientError('unknown_error', 'poster_fetch_failed', { status: 500 }), '请重试'],
  [new ApiClientError('rate_limited', '操作太频繁', { status: 429 }), '操作太频繁'],
])('explains a failure in words for people: %s', async (error, text) => {
  const result = await open(error).fetchPoster({ premiereId: 'rain' })
  expect(!result.ok && postEventAccessMessage('poster', result, '请重试')).toBe(text)
})

it('keeps the newest copy, whatever order the answers come in and however often it fails', async () => {
  const fetchResource = vi.fn<Parameters<typeof createPostEventLoader<{ revision: number }>>[0]>()
  const loader = createPostEventLoader(fetchResource)
  const answer = (revision: number) => ({ ok: true as const, data: { revision } })
  // Revision 5 is followed by an older 4 and then by a rejection. Neither may displace 5.
  fetchResource
    .mockResolvedValueOnce(answer(5))
    .mockResolvedValueOnce(answer(4))
    .mockRejectedValueOnce(new Error('lost'))
  await loader.load('rain')
  expect(await loader.load('rain')).toMatchObject({ status: 'ready', data: { revision: 5 } })
  // Padded on purpose: the same premiere with spaces around its id must keep the data it already
  // has while loading.
  const failing = loader.load(' rain ')
  expect(loader.snapshot()).toEqual({ status: 'loading', data: { revision: 5 } })
  expect(await failing).toMatchObject({ status: 'ready', data: { revision: 5 } })

  fetchResource.mockResolvedValueOnce({ ok: false, kind: 'forbidden', message: '', status: 403 })
  expect(await loader.load('sea')).toMatchObject({ status: 'unavailable', statusCode: 403 })
  fetchResource.mockResolvedValueOnce(answer(9))
  const late = loader.load('sea')
  // The reset comes while the request is under way, so revision 9 arrives too late and must not
  // bring back the state that was cleared.
  loader.reset()
  expect([await late, loader.snapshot()]).toEqual([{ status: 'idle' }, { status: 'idle' }])
  // Three loads for rain and two for sea make five calls. The blank id is turned down without a
  // sixth.
  expect([await loader.load(' '), fetchResource.mock.calls.length]).toMatchObject([
    { status: 'empty', kind: 'invalid' },
    5,
  ])
})
