/*
 * Checks the asset library port against a stubbed fetch that records what was asked and gives a
 * prepared answer. The port remembers the project context and the versions it has listed, and
 * later requests depend on them, so most tests list a page before they get an asset. Failures are
 * compared as one string of code and message. The tests cover paging, malformed replies, refusals,
 * a change of project, and calls that are overtaken or outlive the port.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApiAssetLibraryPort } from './api-port'
import type { AssetLibraryPort } from './asset-library-port'

const CONTEXT = 'a'.repeat(64)

/**
 * A reply that the port accepts, even with a field it doesn't know. The engine's assetRef repeats
 * the assetId, and a test that sets them apart expects a refusal.
 */
const asset = (assetId: string, changes: object = {}, engine: object = {}) => ({
  assetId,
  revision: 3,
  kind: 'prop',
  mode: 'unknown',
  readOnly: true,
  name: '红伞',
  description: '旧了',
  createdAt: '',
  updatedAt: '',
  previewMessage: '',
  unheardOf: 1,
  result: { mediaId: 'm1', mimeType: 'image/png', origin: 'managed', byteCount: 3, url: 'data:image/png;base64,AAA=' },
  engineRef: {
    projectRef: 'p1',
    subjectRef: 's1',
    assetRef: assetId,
    assetVersionRef: 'v1',
    contentDigest: 'b'.repeat(64),
    catalogRevision: 0,
    ...engine,
  },
  ...changes,
})
const page = (changes: object = {}) => ({
  items: [asset('umbrella')],
  nextCursor: null,
  contextRef: CONTEXT,
  ...changes,
})

let port: AssetLibraryPort
let asked: string[]
let answer: (path: string) => Response | Promise<Response>

// A new port for each test, as it keeps what it has listed.
beforeEach(() => {
  port = createApiAssetLibraryPort()
  asked = []
  answer = () => Response.json(page())
  vi.stubGlobal('fetch', async (url: string) => {
    const { pathname, search } = new URL(url)
    asked.push(pathname + search)
    // The answer is looked up at the time of the request, so a test can replace it between two
    // calls.
    return answer(pathname)
  })
})
afterEach(() => void vi.unstubAllGlobals())

const props = { kind: 'prop', cursor: null } as const
/**
 * The message is only the code again, so the readable texts that the tests expect can't come from
 * the server.
 */
const refuse = (status: number, code: string) => () => Response.json({ error: { code, message: code } }, { status })
/**
 * Turns either outcome into a string. It also handles a rejection from the start, so a call can be
 * left pending while others are made.
 */
const failure = (call: Promise<unknown>) =>
  call.then(
    () => 'no failure',
    ({ code, message }) => `${code} ${message}`,
  )

it('reads one page after the other, and an asset by the version that was listed', async () => {
  answer = () => Response.json(page({ nextCursor: 'a b' }))
  expect(await port.list(props)).toMatchObject({ nextCursor: 'a b', counts: { prop: null }, items: [{ name: '红伞' }] })
  await port.list({ kind: 'prop', cursor: 'a b' })
  answer = () => Response.json(asset('umbrella'))
  expect(await port.get('umbrella')).toMatchObject({
    assetId: 'umbrella',
    traits: [],
    generation: null,
    readOnly: true,
  })
  // The first request knows no context. The second sends the one that came with the first page,
  // and the asset is asked for with the version v1 from the list.
  expect(asked).toEqual([
    '/api/v1/asset-library?kind=prop',
    `/api/v1/asset-library?kind=prop&cursor=a%20b&contextRef=${CONTEXT}`,
    `/api/v1/asset-library/umbrella?versionRef=v1&contextRef=${CONTEXT}`,
  ])
})

it('asks nothing for characters, nor for an asset that it has not listed', async () => {
  expect(await failure(port.list({ kind: 'character', cursor: null }))).toBe(
    'unavailable 人物时期与引擎造型尚未接通，请切换道具或场景',
  )
  expect(await failure(port.get('umbrella'))).toBe('not_found 请先刷新资产列表')
  // Both calls fail before anything is sent.
  expect(asked).toEqual([])
})

const pictureWith = (changes: object) => page({ items: [asset('a', { result: { ...asset('a').result, ...changes } })] })

// Each case spoils one thing in a page that would otherwise pass. A single bad asset is enough to
// lose the whole page, and the message is the same for all. The last size is one byte above 8 MiB,
// which is 8,388,608.
it.each<[string, object]>([
  ['13 assets', page({ items: Array.from({ length: 13 }, (_, index) => asset(`a${index}`)) })],
  ['assets of two projects', page({ items: [asset('a'), asset('b', {}, { projectRef: 'p2' })] })],
  ['an asset of another kind', page({ items: [asset('a', { kind: 'scene' })] })],
  ['an empty cursor', page({ nextCursor: '' })],
  ['a project without a name', page({ contextRef: 'A'.repeat(64) })],
  ['an asset under two names', page({ items: [asset('a', {}, { assetRef: 'b' })] })],
  ['an asset that says nothing of its picture', page({ items: [asset('a', { result: undefined })] })],
  ['a picture from elsewhere', pictureWith({ url: 'https://example.com/a.png' })],
  ['a picture of another type than it says', pictureWith({ mimeType: 'image/webp' })],
  ['a picture that is no base64', pictureWith({ url: 'data:image/png;base64,AA=A' })],
  ['a picture that is too large', pictureWith({ byteCount: 8_388_609 })],
])('refuses the whole page for %s', async (_case, reply) => {
  answer = () => Response.json(reply)
  expect(await failure(port.list(props))).toBe('invalid 资产服务返回的数据不符合约定')
})

it('refuses an asset that is no longer what was listed', async () => {
  await port.list(props)
  // Same id and version, but another digest than the one listed, so the reply isn't taken for the
  // listed asset.
  answer = () => Response.json(asset('umbrella', {}, { contentDigest: 'c'.repeat(64) }))
  expect(await failure(port.get('umbrella'))).toBe('invalid 资产服务返回的数据不符合约定')
})

it.each<[number, string, string]>([
  [403, 'whatever', 'forbidden 资产访问权限不可用，请重新加载或联系管理员'],
  [503, 'asset_library_unavailable', 'forbidden 资产访问权限不可用，请重新加载或联系管理员'],
  [404, 'asset_library_not_found', 'not_found 资产或对应引擎接口不可用'],
  [400, 'asset_library_invalid_query', 'invalid 查询已失效，请刷新资产列表'],
  [500, 'broken', 'unavailable 资产读取失败，请重试或联系管理员检查项目接入权限'],
])('explains a refusal with %i %s', async (status, code, told) => {
  await port.list(props)
  answer = refuse(status, code)
  expect(await failure(port.get('umbrella'))).toBe(told)
  answer = () => Response.json(asset('umbrella'))
  // A forbidden answer also wipes what was listed, so the next call fails although the server
  // would now answer. After the other refusals the listing is kept, and the same call succeeds.
  const isForgotten = told.startsWith('forbidden')
  expect(await failure(port.get('umbrella'))).toBe(isForgotten ? 'not_found 请先刷新资产列表' : 'no failure')
})

it('drops everything read so far when the project has changed', async () => {
  await port.list(props)
  let release: (response: Response) => void = () => undefined
  answer = () => new Promise((resolve) => (release = resolve))
  const early = failure(port.get('umbrella'))
  // Waits until the asset's request is on its way. Were the answer replaced earlier, that request
  // would get the list's page and not the pending promise.
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  answer = () => Response.json(page({ contextRef: 'd'.repeat(64) }))
  expect(await failure(port.list(props))).toBe('forbidden 当前项目范围已变更，请重新加载资产')
  // The reply itself is well formed, but it belongs to a request from before the change and is
  // refused for that.
  release(Response.json(asset('umbrella')))
  expect(await early).toBe('forbidden 资产范围已变更，请重新加载')
  expect(await failure(port.get('umbrella'))).toBe('not_found 请先刷新资产列表')
  // The page that was refused as a change is accepted now, since the old context is gone and this
  // one is the first again.
  expect(await failure(port.list(props))).toBe('no failure')
})

it('answers only the newest list, and nobody after its end', async () => {
  const older = failure(port.list(props))
  const newer = failure(port.list({ kind: 'prop', cursor: '12' }))
  // The second list overtakes the first, which fails even though its own reply arrives.
  expect([await older, await newer]).toEqual(['unknown 已切换查询，请重试', 'no failure'])
  const late = failure(port.list(props))
  // Disposed while a list is still pending: that call fails, and so does one made afterwards.
  port.dispose()
  expect([await late, await failure(port.get('umbrella'))]).toEqual([
    'unavailable 会话已变更，请重新打开资产库',
    'unavailable 会话已变更，请重新打开资产库',
  ])
})
