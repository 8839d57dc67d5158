/*
 * Runs the object that createStoryInboxApi makes and checks both ends: the path, headers and body
 * it sends, and the result it makes of an answer. openApi takes the client's place with one fixed
 * answer. Uploads don't go through that client, so the last test opens an account app, signs in
 * and replaces the global fetch. Failures are compared as returned values, because these methods
 * resolve with them and don't reject.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { ApiRequestOptions } from '@/api/request-client'
import { openAccountApp, signInAs } from '../../../../../tests/support/account-app'
import { inboxOf, taskOf } from '../../../../../tests/support/story-inbox'
import { createStoryInboxApi } from './story-inbox-api'

const confirmation = { assetId: 'a1', state: 'confirmed', metadataRevision: 2 }

/** A server that gives one answer to everything. */
function openApi(answer: unknown) {
  const request = vi.fn(async (_path: string, _options?: ApiRequestOptions) => {
    // An Error is thrown, as by a client whose request fails; anything else comes back as the data
    // of a 200.
    if (answer instanceof Error) throw answer
    return { data: answer, status: 200, requestId: 'r', headers: new Headers() }
  })
  return { api: createStoryInboxApi({ request }), request }
}

/**
 * Left out, the message repeats the code. The invalid_tags row relies on that: its result must
 * show a readable text and not the bare code.
 */
const refusal = (serverCode: string, status = 422, message = serverCode) =>
  new ApiClientError('validation_error', message, { serverCode, status })

it('asks for the next page, and makes a new key in place of a blank one', async () => {
  const inbox = openApi(inboxOf())
  await inbox.api.getInbox({ cursor: 'a b' })
  expect(inbox.request.mock.lastCall?.[0]).toBe('/api/v1/creation/story-inbox?limit=20&cursor=a%20b')
  const { api, request } = openApi(confirmation)
  const order = { assetId: 'a1', expectedDraftSequence: 3 }
  // Three spaces trim to an empty string, which counts as no key, so the header below must hold a
  // new one.
  expect(await api.confirm({ ...order, idempotencyKey: '   ' })).toMatchObject({ ok: true, data: confirmation })
  expect(request.mock.lastCall?.[1]).toMatchObject({
    headers: { 'Idempotency-Key': expect.stringMatching(/^story-confirm-[\da-f]{24}$/) },
    body: '{"expectedDraftSequence":3}',
  })
})

it.each<[what: string, error: Error, failure: object]>([
  ['a lost answer', new ApiClientError('network_error', 'Network request failed'), { outcomeUnknown: true }],
  ['a service that is down', refusal('internal', 503), { status: 503, outcomeUnknown: true }],
  ['a refused tag', refusal('invalid_tags'), { code: 'invalid_tags', message: '故事状态暂不可用' }],
  ['the server’s own words', refusal('odd', 400, '标签太长'), { message: '标签太长' }],
  ['an older draft', refusal('version_conflict', 409), { kind: 'conflict' }],
  ['no session', refusal('unauthenticated', 401), { kind: 'unauthenticated', message: '请先登录后查看我的故事' }],
])('tells %s apart from the rest', async (_what, error, failure) => {
  const result = await openApi(error).api.getConfirmation('a1')
  // The default comes first, so a flag in the result wins over it. A row that doesn't mention
  // outcomeUnknown thereby fails if the result sets it to true.
  expect({ outcomeUnknown: false, ...result }).toMatchObject({ ok: false, outcomeUnknown: false, ...failure })
})

it('tells how many points a task waits for', async () => {
  const points = { requiredPoints: 30, availablePoints: 12, comparison: 'gte', mode: 'resume' }
  const error = new ApiClientError('validation_error', 'x', {
    serverCode: 'creation_points_required',
    status: 422,
    fieldErrors: [{ field: 'points', ...points }],
  })
  const result = await openApi(error).api.resumeCreationTask('t1', 4, 'r1')
  expect(result).toMatchObject({ kind: 'conflict', message: '积分不足，请充值后继续', billingRequired: points })
  // This code has a text of its own among the resume messages, while creation_points_required
  // above keeps the text its failure came with.
  const locked = await openApi(refusal('insufficient_available')).api.resumeCreationTask('t1', 4, 'r1')
  expect(locked).toMatchObject({ message: '积分不足，补充积分后再继续' })
})

it('asks nothing without an id', async () => {
  const { api, request } = openApi(taskOf('t1'))
  expect(await api.readCreationTask(' ')).toMatchObject({ message: '创作任务标识无效' })
  expect(await api.getConfirmation('')).toMatchObject({ code: 'asset_not_found' })
  expect(request).not.toHaveBeenCalled()
})

it.each<[answer: () => Response, result: object]>([
  [
    () => Response.json({ data: { mediaId: 'm1', metadataRevision: 3 } }),
    { ok: true, data: { candidateMediaId: 'm1', metadataRevision: 3 } },
  ],
  [
    () => Response.json({ error: { code: 'version_conflict' } }, { status: 409 }),
    { kind: 'conflict', message: '资料已在其他位置更新，请刷新后重试' },
  ],
  [
    () => Response.json({ error: { code: 'odd', message: 'odd' } }, { status: 422 }),
    { message: '候选封面上传失败', status: 422 },
  ],
  [() => new Response('<html>'), { code: 'decode', message: '候选封面结果无效' }],
  [() => Response.error(), { code: 'network', outcomeUnknown: true }],
])('uploads a cover of one’s own, case %#', async (answer, expected) => {
  const app = openAccountApp()
  onTestFinished(app.close)
  const order = { assetId: 'a1', expectedRevision: 2, filePath: '/picked/cover.png' }
  const { api } = openApi({})
  // Nobody is signed in yet, so this call ends before the file or the network is touched.
  expect(await api.uploadCandidate(order)).toMatchObject({ kind: 'unauthenticated' })
  signInAs('lin')
  // The picked file has two bytes, hence the size of 2 expected in the form below.
  Object.assign(window.tavloShell?.modules ?? {}, { files: { read: async () => new Uint8Array([1, 2]) } })
  const fetch = vi.fn(async (_url: string, _init: { body: FormData; headers: Record<string, string> }) => {
    const response = answer()
    // A real fetch rejects when the network fails. Response.error() serves here as the sign to do
    // the same.
    if (response.type === 'error') throw new TypeError('Failed to fetch')
    return response
  })
  vi.stubGlobal('fetch', fetch)
  expect({ outcomeUnknown: false, ...(await api.uploadCandidate(order)) }).toMatchObject({
    outcomeUnknown: false,
    ...expected,
  })
  expect(fetch).toHaveBeenCalledOnce()
  // The defaults are there for the types; the check before this has already made sure that there
  // was one call.
  const [[url, { body, headers }] = ['', { body: new FormData(), headers: {} }]] = fetch.mock.calls
  expect(url).toMatch(/\/api\/v1\/novels\/a1\/story-info\/cover-candidates\/upload$/)
  expect(headers).toMatchObject({ 'X-Story-Info-Revision': '2', Authorization: expect.stringContaining('Bearer ') })
  expect(body.get('file')).toMatchObject({ name: 'cover.png', size: 2 })
})
