/*
 * Drives the in-memory port through its public methods on a clock that moves only by hand. Time
 * counts twice there: a drawing is finished by the first call made 1600 ms or more after its
 * start, and lists are sorted by the time of the last change. Each test starts with a new port
 * that holds just the samples.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createAssetDraft, type AssetDraft } from './asset-draft'
import type { AssetLibraryPort } from './asset-library-port'
import { createLocalPreviewAssetPort } from './preview-port'

let port: AssetLibraryPort

beforeEach(() => {
  // Later than the days of the samples, so whatever a test makes is listed before them.
  vi.useFakeTimers({ now: Date.parse('2026-12-24T08:00:00Z') })
  port = createLocalPreviewAssetPort()
})
afterEach(() => void vi.useRealTimers())

/**
 * The spaces around the name are there to show that it is stored trimmed.
 */
const umbrella: AssetDraft = {
  ...createAssetDraft('prop'),
  mode: 'ai',
  name: ' 红伞 ',
  description: '旧了',
  year: '1998',
}
/**
 * Gives code and message as one text. A call that succeeds gives "no failure", so an expected
 * error that never comes fails the comparison.
 */
const failure = (call: Promise<unknown>) =>
  call.then(
    () => 'no failure',
    ({ code, message }) => `${code} ${message}`,
  )

it('makes an asset once, however often it is asked to', async () => {
  const made = await port.create(umbrella, 'k1')
  // A copy of the draft, so it is the content that counts and not the object.
  expect(await port.create({ ...umbrella }, 'k1')).toEqual(made)
  expect(await failure(port.create({ ...umbrella, name: '蓝伞' }, 'k1'))).toBe('conflict 同一操作的内容已改变')
  expect(await failure(port.create({ ...umbrella, name: '' }, 'k2'))).toBe('invalid 请填写 1 至 30 字的资产名称')
  const { items, counts } = await port.list({ kind: 'prop', cursor: null })
  expect(items.map(({ name }) => name)).toEqual(['红伞', '码头的红灯笼'])
  // The counts cover every kind, although only props were asked for.
  expect(counts).toEqual({ character: 1, prop: 2, scene: 1 })
})

it('draws one picture at a time, and shows it to whoever looks later', async () => {
  const { assetId, revision } = await port.create(umbrella, 'k1')
  const order = { expectedRevision: revision, operationKey: 'g1' }
  const started = await port.generate(assetId, order)
  expect(started).toMatchObject({ generation: { state: 'running', operationKey: 'g1' }, result: null })
  // The order still names revision 1 while the asset is at 2. A known key is answered before the
  // revision is looked at.
  expect(await port.generate(assetId, order)).toEqual(started)
  // The revision is out of date here too, but a drawing under way is reported first.
  expect(await failure(port.generate(assetId, { ...order, operationKey: 'g2' }))).toBe('conflict 正在生成，请稍候')
  // Exactly 1600 ms is enough, since a drawing is held back only while the time is before its end.
  vi.advanceTimersByTime(1600)
  const drawn = await port.get(assetId)
  expect(drawn).toMatchObject({ generation: { state: 'completed' }, result: { origin: 'local-preview' } })
  // Starting and finishing each add one: made at 1, started at 2, drawn at 3.
  expect(drawn.revision).toBe(started.revision + 1)
  expect(await failure(port.generate(assetId, { ...order, operationKey: 'g2' }))).toBe(
    'conflict 资产已更新，请刷新后再操作',
  )
})

it('draws a character at one age, or at all that were asked for', async () => {
  const draft = { ...createAssetDraft('character'), mode: 'ai', name: '阿雨', traits: ['短发'] } as const
  const made = await port.create({ ...draft, periods: ['teen', 'elderly'] }, 'k1')
  await port.generate(made.assetId, { expectedRevision: made.revision, operationKey: 'g1' })
  vi.advanceTimersByTime(1600)
  const drawn = await port.get(made.assetId)
  expect(Object.keys(drawn.variants)).toEqual(['teen', 'elderly'])
  // One named age is added to the pictures already there and does not replace them.
  await port.generate(made.assetId, { expectedRevision: drawn.revision, operationKey: 'g2', period: 'child' })
  vi.advanceTimersByTime(1600)
  expect(Object.keys((await port.get(made.assetId)).variants)).toEqual(['teen', 'elderly', 'child'])
})

it('keeps voices for characters, and deletes what nobody has changed since', async () => {
  const voice = await port.prepareMedia({ filePath: 'blob:v', byteCount: 9 }, 'audio', 'm1')
  expect(await port.saveVoice('sample-character', voice, 1)).toMatchObject({ voice: { url: 'blob:v' }, revision: 2 })
  // The revision is right, so it is the kind that is refused.
  expect(await failure(port.saveVoice('sample-prop', voice, 1))).toBe('invalid 只有人物资产可以保存声音')
  expect(await failure(port.remove('sample-character', 1))).toBe('conflict 资产已更新，请刷新后再操作')
  await port.remove('sample-character', 2)
  expect(await failure(port.get('sample-character'))).toBe('not_found 资产不存在或已删除')
})

it.each([
  ['image', 10_485_760],
  ['audio', 20_971_520],
] as const)('takes an %s of at most %i bytes', async (kind, longest) => {
  // The size doubles as the operation key, so a new size is not taken for a repeat with changed
  // content.
  const prepare = (byteCount: number) => failure(port.prepareMedia({ filePath: 'a', byteCount }, kind, `${byteCount}`))
  expect(await prepare(longest)).toBe('no failure')
  expect([await prepare(longest + 1), await prepare(0)]).toEqual(Array(2).fill('invalid 文件过大或无法读取'))
})

it('lists 20 at a time, the newest first, and nothing after its end', async () => {
  for (let index = 0; index < 20; index += 1) {
    // Gives each asset its own time. With equal times the random ids would decide the order.
    vi.advanceTimersByTime(1000)
    await port.create({ ...umbrella, name: `伞 ${index}` }, `k${index}`)
  }
  const first = await port.list({ kind: 'prop', cursor: null })
  // 20 new props and one sample make 21, so one is left for the page that starts at "20".
  expect([first.items.length, first.items[0]?.name, first.nextCursor]).toEqual([20, '伞 19', '20'])
  const last = await port.list({ kind: 'prop', cursor: '20' })
  expect([last.items.map(({ name }) => name), last.nextCursor]).toEqual([['码头的红灯笼'], null])
  port.dispose()
  expect(await failure(port.get('sample-prop'))).toBe('unavailable 预览已结束')
})
