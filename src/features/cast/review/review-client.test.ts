/*
 * Drives the review client against a small fake server under fake timers. Tests change `server` to
 * decide what the next request returns, then look at `state`, which the client replaces through
 * its `changed` callback, and at `sent`, which logs the requests. The account is faked by `scope`,
 * which a test may switch halfway. All of these are shared variables, so they are set anew before
 * each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import { createCastReviewClient, INITIAL_CAST_REVIEW, type CastReviewState } from './review-client'

const NOW = Date.parse('2026-03-05T12:00:00Z')
const MINUTE_MS = 60_000
const after = (ms: number): string => new Date(NOW + ms).toISOString()

/**
 * By default an invitation that can be decided upon: accepted, authorized, with material and still
 * pending. Tests override just the field they are about.
 */
const record = (changes: object = {}) => ({
  invitationId: 'i1',
  assetId: 'film',
  roleId: '外婆',
  state: 'accepted',
  authorizationVersion: 1,
  mediaId: 'photo',
  materialRevision: 1,
  reviewRevision: 1,
  subjectId: 'guest',
  creatorReviewState: 'pending',
  ...changes,
})
/**
 * Matches the default record in media id and both revisions, as the client drops a preview that
 * differs in one of them. It lasts five minutes from `NOW`.
 */
const preview = (changes: object = {}) => ({
  kind: 'image',
  mimeType: 'image/jpeg',
  url: 'https://media.tavlo.test/photo',
  expiresAt: after(5 * MINUTE_MS),
  mediaId: 'photo',
  materialRevision: 1,
  reviewRevision: 1,
  ...changes,
})

let state: CastReviewState
let scope: string
let server: { record: object; preview: object; review(): void }
const sent = vi.fn()

/**
 * Logs the last part of the path with the decoded body, so a decision shows up as 'review'. The
 * `review` hook runs before the data is picked, so it can change the record that is read back, or
 * throw to lose the answer.
 */
const answer = async (path: string, options?: { body?: unknown }) => {
  sent(path.split('/').at(-1), options?.body && JSON.parse(String(options.body)))
  if (path.endsWith('/review')) server.review()
  const data = path.endsWith('/material-preview') ? server.preview : { items: [server.record] }
  return { data }
}
const openClient = (request = answer) => {
  const changed = (next: CastReviewState): void => void (state = next)
  return createCastReviewClient({ assetId: 'film', invitationId: 'i1', changed, request, scope: () => scope })
}
/**
 * Reports the picture as loaded with the token from the state, without which the client stays in
 * 'preparing' and refuses decisions.
 */
async function openReady() {
  const client = openClient()
  await client.load()
  client.previewReady(state.preview?.token ?? '')
  return client
}

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  state = INITIAL_CAST_REVIEW
  scope = 'author|1'
  server = { record: record(), preview: preview(), review: () => undefined }
  sent.mockClear()
})
// The server time noted by a test lives outside the client and would shift the expiry in the tests
// after it.
afterEach(() => {
  forgetServerTime()
  vi.useRealTimers()
})

it('lets nobody decide before they see what was sent', async () => {
  const client = openClient()
  await client.load()
  expect(state).toMatchObject({ previewStatus: 'preparing', previewMessage: '正在加载照片…' })
  await client.submit('accept')
  // The first read names its preview 'preview-1', so this token belongs to no preview and must not
  // unlock the decision.
  client.previewReady('preview-0')
  await client.submit('accept')
  expect(sent).not.toHaveBeenCalledWith('review', expect.anything())
  client.previewReady(state.preview?.token ?? '')
  server.review = () => void (server.record = record({ creatorReviewState: 'accepted', reviewRevision: 2 }))
  await client.submit('accept', '很好')
  // The remark '很好' was passed in, but accepting sends no reason.
  expect(sent).toHaveBeenCalledWith('review', { action: 'accept', expectedRevision: 1 })
  expect(state).toMatchObject({ busy: false, message: '已重新读取最新参演状态。' })
})

it('asks for a reason before it refuses, and sends it without its blanks', async () => {
  const client = await openReady()
  await client.submit('decline', ' ')
  expect(state).toMatchObject({ message: '请填写处理原因。', isReasonMissing: true })
  await client.load()
  expect(state).toMatchObject({ message: '', isReasonMissing: false })
  // Loading again brought a new preview with a new token, so it has to be reported as seen once
  // more.
  client.previewReady(state.preview?.token ?? '')
  await client.submit('request_reupload', ' 太暗了 ')
  expect(sent).toHaveBeenCalledWith('review', { action: 'request_reupload', expectedRevision: 1, reason: '太暗了' })
})

it('reads the record again when the answer to a decision is lost, and warns when that fails too', async () => {
  const client = await openReady()
  server.review = () => {
    // With another id the invitation can't be found any more, so reading it back fails as well.
    server.record = record({ invitationId: 'other' })
    throw new Error('lost')
  }
  // Also told to an author who looks at another page by now.
  expect(await client.submit('accept')).toBe('操作结果待确认，请重新进入核对')
  expect(state).toMatchObject({ item: null, blocked: true, message: '操作结果待确认，请重新读取；请勿重复审核。' })
})

// Each row replaces part of the server's answer before a single load. The expected part is
// compared as a subset, so a row names just the fields that matter to it.
it.each([
  ['belongs to another film', { record: record({ assetId: 'other' }) }, { item: null, previewStatus: 'none' }],
  ['has no revision', { record: record({ reviewRevision: -1 }) }, { item: null }],
  ['has nothing to see yet', { record: record({ mediaId: null }) }, { previewStatus: 'none', blocked: false }],
  ['shows an older photo', { preview: preview({ materialRevision: 0 }) }, { preview: null, previewStatus: 'failed' }],
  ['shows what seems to be over', { preview: preview({ expiresAt: after(0) }) }, { previewStatus: 'preparing' }],
  ['shows a video', { preview: preview({ mimeType: 'video/mp4' }) }, { previewStatus: 'failed' }],
])('an invitation that %s', async (_name, changes, expected) => {
  Object.assign(server, changes)
  await openClient().load()
  expect(state).toMatchObject(expected)
})

it('ends a preview when its time is over, and not before, however far that is', async () => {
  await openReady()
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS)
  expect(state).toMatchObject({ preview: null, previewStatus: 'expired' })
  // Forty days exceed the longest timer of about 24.8 days, so the client has to wait in two
  // stretches. After 39 days the preview must still be there, and a day later it must be gone.
  server.preview = preview({ expiresAt: after(40 * 24 * 60 * MINUTE_MS) })
  await openReady()
  await vi.advanceTimersByTimeAsync(39 * 24 * 60 * MINUTE_MS)
  expect(state.previewStatus).toBe('ready')
  await vi.advanceTimersByTimeAsync(24 * 60 * MINUTE_MS)
  expect(state.previewStatus).toBe('expired')
})

it.each([
  ['an hour fast', -60 * MINUTE_MS],
  ['an hour slow', 60 * MINUTE_MS],
])('shows a preview for as long as it lasts on a phone whose clock is %s', async (_name, lag) => {
  // Server time is moved instead of the phone's. With a lag of minus an hour the server says 11:00
  // while the phone says 12:00, and the preview ends at 11:05 server time, five minutes from now
  // on either clock.
  noteServerTime(NOW + lag, monotonicNowMs())
  server.preview = preview({ expiresAt: after(lag + 5 * MINUTE_MS) })
  await openReady()
  await vi.advanceTimersByTimeAsync(4 * MINUTE_MS)
  expect(state.previewStatus).toBe('ready')
  await vi.advanceTimersByTimeAsync(MINUTE_MS)
  expect(state.previewStatus).toBe('expired')
})

it('shows a preview no longer because it was slow to arrive', async () => {
  // The reply is made at once but handed over a minute later, as on a slow line. The preview still
  // has to end five minutes after the start, not five minutes after it arrived.
  const client = openClient(async (path) => {
    const reply = await answer(path)
    if (path.endsWith('/material-preview')) await new Promise((arrive) => setTimeout(arrive, MINUTE_MS))
    return reply
  })
  void client.load()
  await vi.advanceTimersByTimeAsync(4 * MINUTE_MS)
  expect(state.previewStatus).toBe('preparing')
  await vi.advanceTimersByTimeAsync(MINUTE_MS)
  expect(state.previewStatus).toBe('expired')
})

it('shows nothing of it to the next account', async () => {
  const client = await openReady()
  // The account changes after the record was shown. Submitting has to notice that before it sends
  // anything.
  scope = 'friend|2'
  await client.submit('accept')
  expect(state).toMatchObject({ item: null, preview: null, message: '账号已变化，请重新读取。' })
  expect(sent).not.toHaveBeenCalledWith('review', expect.anything())
})

it('goes on when the page was left and shown again while the decision was read back', async () => {
  // Every request takes 10 ms, which makes the overlap below predictable.
  const pause = () => new Promise((resolve) => setTimeout(resolve, 10))
  const client = openClient((path, options) => pause().then(() => answer(path, options)))
  void client.load()
  await vi.advanceTimersByTimeAsync(100)
  client.previewReady(state.preview?.token ?? '')
  server.review = () => void (server.record = record({ creatorReviewState: 'accepted' }))
  void client.submit('accept')
  // The decision is sent at 100 ms and answered at 110, and the record would be back at 120. At
  // 115 the page is hidden and shown again, in the middle of that read.
  await vi.advanceTimersByTimeAsync(15)
  client.clearMaterialPreview()
  // This load is refused because the client is still busy, but it marks the page as shown. The
  // client has to read again by itself once the decision is through.
  void client.load()
  await vi.advanceTimersByTimeAsync(100)
  expect(state).toMatchObject({ busy: false, blocked: false, item: { creatorReviewState: 'accepted' } })
})
