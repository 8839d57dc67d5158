/*
 * Runs the cover modules against a stubbed fetch, from the price question through drawing,
 * deciding and uploading to the recovery of a generation whose outcome is unclear. Generation goes
 * through the same steps as in the app: quote, consent, note in storage, request. The recovery
 * tests then lose or refuse that request and watch what settlePendingCover makes of the note. The
 * app and the server are built anew before each test, and tests steer the server by setting its
 * fields between calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { connectConsumerAuth, getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import { storage } from '@/platform/storage'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { clearCoverPending, coverPendingKey, readCoverPending, saveCoverPending } from './cover-pending'
import { checkCoverPending, retryCoverPending, settlePendingCover } from './cover-recovery'
import { generateWorkCover } from './generate-work-cover'
import { confirmWorkCover, discardWorkCover, uploadWorkCover } from './work-cover'

/**
 * A noted request counts as repeatable only if its fingerprint is 64 lowercase hex digits, so a
 * shorter value here would turn the retry tests into "can't be repeated" ones.
 */
const FINGERPRINT = 'a'.repeat(64)
/**
 * The account has to be the one that beforeEach logs in. Otherwise recovery answers "unknown"
 * without asking the server.
 */
const scope = { accountId: 'lin', realm: 'novel', assetId: 'a1' } as const
const owner = { realm: 'novel', assetId: 'a1' } as const

/**
 * With "before" the key is never recorded, so a later status check says not_found. With "after" it
 * is recorded and only the answer is missing, so the check says succeeded.
 */
type Loss = 'before' | 'after' | undefined

/** Draws covers: one key, one cover. A connection may be lost before a request arrives, or before its answer does. */
function openServer() {
  // Loss, refusal and status stay in force until a test changes them. A refusal is one Response,
  // whose body can be read only once, so it serves a single call.
  const server = {
    drawn: new Set<string>(),
    sent: [] as string[],
    loss: undefined as Loss,
    refusal: undefined as Response | undefined,
    status: undefined as object | undefined,
  }
  // Quotes and status checks are answered before refusal and loss are looked at, so those two
  // affect only the remaining calls, such as generating, deciding and uploading.
  vi.stubGlobal('fetch', async (address: string, { method, headers }: RequestInit) => {
    const url = new URL(address)
    server.sent.push(`${method ?? 'GET'} ${url.pathname.replace('/api/v1', '')}`)
    if (url.pathname.endsWith('/model-quote')) {
      const acknowledgement = {
        policyVersion: 3,
        reservedPoints: 30,
        generationScene: 'story.cover',
        routeFingerprint: FINGERPRINT,
      }
      return Response.json({ data: { executable: true, reservedPoints: 30, acknowledgement } })
    }
    if (url.pathname.endsWith('/cover-generation-status')) {
      const requestKey = url.searchParams.get('requestKey') ?? ''
      const state = server.drawn.has(requestKey) ? 'succeeded' : 'not_found'
      // The test's own status is spread last, so it can replace the state and even the request key
      // that is echoed.
      return Response.json({ data: { requestKey, state, ...server.status } })
    }
    // Returned before the key is recorded: a refused generation is still not_found when its status
    // is asked.
    if (server.refusal) return server.refusal
    if (server.loss === 'before') throw new TypeError('Failed to fetch')
    // Has to stand between the two losses, as this line is what tells them apart. Sending the same
    // key twice leaves the set as it was.
    server.drawn.add(new Headers(headers).get('Idempotency-Key') ?? '')
    if (server.loss === 'after') throw new TypeError('Failed to fetch')
    return Response.json({ data: { mediaId: 'm2', coverUrl: 'https://media.test/m2.jpg', candidate: true } })
  })
  return server
}

let app: AccountApp
let server: ReturnType<typeof openServer>

beforeEach(() => {
  app = openAccountApp()
  server = openServer()
  signInAs('lin')
  getAccountState().login('lin')
  messages.setDrawn(true)
})
afterEach(() => {
  messages.setDrawn(false)
  // Takes away the guard that the consent test installs, which would otherwise stop requests in
  // later tests.
  connectConsumerAuth({ guardRequest: undefined })
  app.close()
})

/**
 * The question appears only after a status check has been answered, hence the waiting. Exactly one
 * modal may be open, which also shows that two taps at once don't ask twice.
 */
async function answerQuestion(title: string, answer: 'confirmed' | 'cancelled' = 'confirmed') {
  await vi.waitFor(() => expect(messages.state.modals[0]?.title).toBe(title))
  expect(messages.state.modals).toHaveLength(1)
  messages.state.modals[0]?.answer(answer)
}

/** As the editors do it: the request is noted right before it leaves. */
async function generate(isAgreed = true) {
  // A fixed key lets tests look for the same request in the note, in the status check and among
  // the drawn covers.
  const idempotencyKey = 'cover-1'
  return generateWorkCover({
    ...owner,
    askForPoints: () => Promise.resolve(isAgreed),
    idempotencyKey,
    // Generating never clears this note, not even after a success. That is left to a later check,
    // so a test that calls generate() starts its recovery with an open note.
    beforeRequest: (request) =>
      saveCoverPending(scope, { idempotencyKey, baselineCandidateId: '', baselineMediaId: 'm1', request }),
  })
}

const settle = (forCover = false) => settlePendingCover(scope, { forCover, isCurrent: () => true })

it('draws a candidate for the price that was agreed to', async () => {
  expect(await generate()).toMatchObject({ ok: true, data: { candidateMediaId: 'm2', currentCoverMediaId: null } })
  expect(server.drawn).toEqual(new Set(['cover-1']))
})

// Both refusals come before beforeRequest is called, so no note is written. The missing consent
// stops even the quote, which is why the list of sent calls is emptied in between and has to stay
// empty.
it('leaves nothing behind when the price is declined, or AI was never agreed to', async () => {
  expect(await generate(false)).toMatchObject({ serverCode: 'cover_generation_cancelled', message: '' })
  connectConsumerAuth({
    guardRequest: () => {
      throw new Error('ai_consent_required')
    },
  })
  server.sent = []
  await expect(generateWorkCover({ ...owner, askForPoints: () => Promise.resolve(true) })).rejects.toThrow(
    'ai_consent_required',
  )
  expect(server.sent).toEqual([])
  expect([server.drawn.size, readCoverPending(scope)]).toEqual([0, null])
})

// An answer with status 200 that holds no cover is as open as a lost one. A 503 blocks covers
// altogether only when it carries no code; with a code it is an ordinary failure.
it.each([
  ['[]', 200, { serverCode: 'decode', message: '本次生成结果暂未确认，请稍后再次点击 AI 推荐重试' }],
  ['{"error":{"message":"服务未配置"}}', 503, { blocked: true }],
  ['{"error":{"code":"ai_cover_provider_unavailable","message":"busy"}}', 503, { blocked: false, status: 503 }],
  ['{"error":{"code":"odd","message":"odd"}}', 422, { message: 'AI 封面生成失败（HTTP 422）', serverCode: 'odd' }],
])('takes %s with status %s for no cover', async (body, status, failure) => {
  server.refusal = new Response(body, { status })
  expect(await generate()).toMatchObject({ ok: false, ...failure })
})

it('decides on a candidate', async () => {
  expect(await confirmWorkCover({ ...owner, candidateMediaId: 'm2' })).toMatchObject({
    ok: true,
    data: { mediaId: 'm2' },
  })
  expect(await discardWorkCover(owner)).toEqual({ ok: true })
  server.loss = 'after'
  expect(await discardWorkCover(owner)).toMatchObject({ message: '放弃封面候选失败，请检查网络' })
})

it('decides with a new token when the old one has ended while the candidate was looked at', async () => {
  // Keeps the stub from beforeEach under another name, as the new one passes requests with a fresh
  // token on to it.
  const serve = fetch
  const oldToken = getConsumerSession().getAccessToken()
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const isOld = new Headers(init.headers).get('Authorization') === `Bearer ${oldToken}`
    if (address.endsWith('/auth/refresh')) return Response.json({ data: { accessToken: 'new', refreshToken: 'r2' } })
    return isOld ? Response.json({ error: { code: 'token_expired' } }, { status: 401 }) : serve(address, init)
  })
  expect(await confirmWorkCover({ ...owner, candidateMediaId: 'm2' })).toMatchObject({ ok: true })
})

// In the first row the server names no address, so the media id fills in for coverUrl.
it.each([
  ['{"data":{"mediaId":"m3"}}', 200, { ok: true, data: { mediaId: 'm3', coverUrl: 'm3' } }],
  ['{"error":{"code":"invalid_image"}}', 422, { message: '视频封面无法识别，请重新选择有效的图片。' }],
  ['{}', 503, { blocked: true, message: '封面图存储当前不可用（服务端未就绪）' }],
  ['<html>', 503, { blocked: false, message: '封面上传结果无效' }],
  ['{"data":{}}', 200, { message: '封面上传结果无效' }],
])('reads the answer %s (%s) to an upload', async (body, status, result) => {
  // The upload reads the picked file through the shell, so a reader that returns one byte is
  // enough.
  Object.assign(window.tavloShell?.modules ?? {}, { files: { read: async () => new Uint8Array([1]) } })
  server.refusal = new Response(body, { status })
  const upload = { realm: 'drama', assetId: 'd1', filePath: '/picked.png' } as const
  expect(await uploadWorkCover(upload)).toMatchObject(result)
  expect(server.sent).toEqual(['POST /dramas/d1/cover'])
})

it('sends a generation that never arrived once more under its own key', async () => {
  server.loss = 'before'
  expect(await generate()).toMatchObject({ serverCode: 'network_error' })
  server.loss = undefined
  // The creator's other work goes on meanwhile.
  expect(await settle()).toMatchObject({ mayGoOn: true, recovery: { state: 'not_found' } })
  // Not awaited yet: it can't settle before the question is answered. Declining keeps the note,
  // because the recovery still says that a retry is possible.
  const declined = settle(true)
  await answerQuestion('重试原请求', 'cancelled')
  expect(await declined).toMatchObject({ mayGoOn: false, recovery: { cancelled: true } })
  // The first call marks the work as running before it first waits, so the second finds the mark
  // and returns at once, without a question of its own.
  const [first, second] = [settle(true), settle(true)]
  expect((await second).recovery.message).toBe('正在核对原请求，请稍候')
  await answerQuestion('重试原请求')
  expect(await first).toMatchObject({ mayGoOn: false, recovery: { state: 'succeeded' } })
  expect(server.drawn).toEqual(new Set(['cover-1']))
  expect(await settle(true)).toMatchObject({ mayGoOn: true, recovery: { state: 'none' } })
})

// The status check finds the key among the drawn covers and clears the note, so there is nothing
// to ask. The tap still may not go on, since only the state "none" lets a request for a cover
// through.
it('finds the cover whose answer was lost, without another question', async () => {
  server.loss = 'after'
  await generate()
  expect(await settle(true)).toMatchObject({ mayGoOn: false, recovery: { state: 'succeeded' } })
  expect(readCoverPending(scope)).toBeNull()
})

// The repeated request gets quote_expired, which maps to a known outcome. The recovery then comes
// back without canRetry, settlePendingCover drops the note, and the next tap finds none.
it('starts anew after a request that the server refuses to take again', async () => {
  server.loss = 'before'
  await generate()
  server.refusal = Response.json({ error: { code: 'quote_expired', message: 'expired' } }, { status: 409 })
  const settled = settle(true)
  await answerQuestion('重试原请求')
  const message = '封面报价暂未获取，本次未开始生成封面，请稍后重试'
  expect(await settled).toMatchObject({ mayGoOn: false, recovery: { message } })
  expect(await settle(true)).toMatchObject({ mayGoOn: true })
})

// The first note fails to decode at all. The others are readable, but their request is missing,
// has a header that the strict schema doesn't know, or names a scene that a story request can't
// have.
it.each<[string, object | string]>([
  ['can’t be read', 'plain text'],
  ['names no request', {}],
  ['has a price of its own', { request: { kind: 'legacy', billingHeaders: { 'X-Price': '1' } } }],
  [
    'mixes up a story and a video',
    {
      request: {
        kind: 'story',
        revision: 1,
        billingHeaders: { 'X-Model-Billing-Policy-Version': '3', 'X-Model-Billing-Generation-Scene': 'drama.cover' },
      },
    },
  ],
])('holds up only one tap for AI when the note %s', async (_what, note) => {
  const record = { idempotencyKey: 'k1', baselineCandidateId: '', baselineMediaId: '' }
  // A string replaces the whole note, while an object only adds to a sound record.
  storage.set(coverPendingKey(scope), typeof note === 'string' ? note : { ...record, ...note })
  expect(await settle()).toMatchObject({ mayGoOn: true })
  const message = '原请求参数不完整，请复制问题信息反馈核对'
  expect(await settle(true)).toMatchObject({ mayGoOn: false, recovery: { message, canRetry: false } })
  expect(await settle(true)).toMatchObject({ mayGoOn: true })
})

// An answer about another key says nothing about this one, so even "failed" doesn't clear the note
// there.
it.each<[string, object, string]>([
  ['is still being drawn', { state: 'processing' }, 'processing'],
  ['is another one', { requestKey: 'other', state: 'failed' }, 'unknown'],
])('lets nothing go on while the cover %s', async (_what, status, state) => {
  server.loss = 'before'
  await generate()
  server.status = status
  for (const forCover of [false, true]) {
    expect(await settle(forCover)).toMatchObject({ mayGoOn: false, recovery: { state } })
  }
  expect(readCoverPending(scope)).not.toBeNull()
})

// Once another account is signed in, each recovery call returns before it reads the note or asks
// the server, so nothing has been sent by the end.
it('keeps one note for each work, and leaves those of others alone', async () => {
  const note = { idempotencyKey: 'k1', baselineCandidateId: '', baselineMediaId: '' }
  saveCoverPending(scope, note)
  expect(() => saveCoverPending(scope, { ...note, idempotencyKey: 'k2' })).toThrow('cover_result_unknown')
  clearCoverPending(scope, 'k2')
  expect(readCoverPending(scope)).toEqual(note)
  signInAs('mei')
  getAccountState().login('mei')
  expect(await settle()).toMatchObject({ mayGoOn: false })
  expect((await checkCoverPending(scope)).state).toBe('unknown')
  expect((await retryCoverPending(scope)).state).toBe('unknown')
  expect(server.sent).toEqual([])
})
