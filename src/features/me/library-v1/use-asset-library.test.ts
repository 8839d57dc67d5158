/*
 * Drives useAssetLibrary the way a page would, with fake timers and the local preview port, and
 * checks what is shown after answers that are slow, refused or lost. beforeEach builds a new port
 * that also counts reads, and a test swaps single methods on it, even after the library was
 * opened, since the calls go through that same object. open mounts the library and waits for its
 * first list. Time moves only through pass, so a test decides what is still under way when it
 * acts.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hideToast } from '@/platform/messages'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { createAssetDraft } from './asset-draft'
import { AssetLibraryPortError, type AssetLibraryPort } from './asset-library-port'
import type { AssetLibraryRecord } from './asset-records'
import { createLocalPreviewAssetPort } from './preview-port'
import { useAssetLibrary } from './use-asset-library'

/** Everything works as in the preview, unless a test says otherwise. */
let port: AssetLibraryPort
/**
 * Reset in place rather than replaced, since it is a constant that the counting port and the tests
 * share.
 */
const calls = { list: 0, get: 0 }
const leave = vi.fn()

beforeEach(() => {
  vi.useFakeTimers()
  const real = createLocalPreviewAssetPort()
  Object.assign(calls, { list: 0, get: 0 })
  leave.mockClear()
  port = {
    ...real,
    // Counts when the question is asked, not when it is answered. A test that puts its own list
    // here loses the count.
    list: (query) => ((calls.list += 1), real.list(query)),
    get: (assetId) => ((calls.get += 1), real.get(assetId)),
  }
})
afterEach(() => {
  // The pages close while the clock is still fake, so that their timers are cleared on the clock
  // that made them.
  closePageSetups()
  hideToast()
  vi.useRealTimers()
})

/**
 * The async form lets promises settle between timers. The usual 10 ms are far below the 650 ms
 * after which a drawing is looked at again, so no such look slips in.
 */
const pass = (ms = 10) => vi.advanceTimersByTimeAsync(ms)

async function open() {
  const { result: library } = openPageSetup(() => useAssetLibrary(port, leave))
  await pass()
  const names = () => library.lists.state.value.items.map(({ name }) => name)
  const openFirst = async () => {
    const [first] = library.lists.state.value.items
    if (first) library.open(first)
    await pass()
  }
  return { library, names, openFirst, generation: () => library.detail.asset.value?.generation }
}
type Library = Awaited<ReturnType<typeof open>>['library']

/**
 * Gives back a function, so the rejected promise comes into being only when the port is called. It
 * can therefore stand in for any method of the port, whatever its arguments.
 */
const fail =
  (code: ConstructorParameters<typeof AssetLibraryPortError>[1], message = '没有成功') =>
  () =>
    Promise.reject(new AssetLibraryPortError(message, code))

async function make(library: Library): Promise<void> {
  library.create()
  library.creation.change({
    ...createAssetDraft('character'),
    mode: 'ai',
    name: '阿雨',
    traits: ['短发'],
    periods: ['teen'],
  })
  // submit and pass run side by side: if the port waits on a timer, submit alone would never end
  // under the fake clock.
  await Promise.all([library.creation.submit(), pass()])
}

it('follows a new asset until its picture is there, and then asks no more', async () => {
  const { library, names } = await open()
  await make(library)
  expect([library.room.view.value, names()]).toEqual(['list', ['阿雨', '林知遥']])
  // Room for up to three looks, 650 ms apart.
  await pass(2000)
  expect(library.lists.state.value.items[0]?.variants.teen).toBeDefined()
  const { list } = calls
  // Seven more looks would fit into 5000 ms, so an unchanged count shows that the timer has really
  // ended.
  await pass(5000)
  expect(calls.list).toBe(list)
})

it('asks only for the drawing again once the asset exists', async () => {
  const { generate } = port
  const keys: string[] = []
  // Notes the key before failing. The second generate below does the same, so both attempts land
  // in one array.
  port.generate = (_assetId, { operationKey }) => (keys.push(operationKey), fail('unavailable')())
  const { library, names } = await open()
  await make(library)
  expect(library.creation.error.value).toBe('没有成功。资料已保存，可重试生成或返回资产库。')
  // The asset was saved by the first attempt. If the retry created it again, the list would show
  // this other name.
  library.creation.change({ name: '别人' })
  port.generate = (assetId, order) => (keys.push(order.operationKey), generate(assetId, order))
  await Promise.all([library.creation.submit(), pass()])
  // Two calls with one distinct key: the retry repeats the first order under its own key instead
  // of placing a new one.
  expect([new Set(keys).size, keys.length, names()]).toEqual([1, 2, ['阿雨', '林知遥']])
})

it('never sends a drawing again of which nobody knows what became, but looks', async () => {
  const { generate } = port
  // The order does go through and only its answer is lost, so the preview goes on drawing while
  // the library holds the result as unknown.
  port.generate = async (...order) => {
    await generate(...order)
    return fail('unknown')()
  }
  const { library, generation } = await open()
  await make(library)
  expect([library.room.view.value, generation()]).toMatchObject(['detail', { state: 'unknown', message: '结果待确认' }])
  // More than seven looks' worth of time without a single get: an unknown result is not followed
  // by the timer.
  await pass(5000)
  expect(calls.get).toBe(0)
  // A second order would throw here, so generate() has to become a mere read.
  port.generate = () => expect.unreachable()
  library.generate()
  await pass()
  expect(generation()).toMatchObject({ state: 'completed' })
})

it('keeps as many rows as were shown when it looks again, and says nothing when that fails', async () => {
  const asset = (await port.list({ kind: 'character', cursor: null })).items[0] as AssetLibraryRecord
  // Copies of one record with the ids a0 to a49, because the lists tell rows apart by assetId.
  const all = Array.from({ length: 50 }, (_, index) => ({ ...asset, assetId: `a${index}` }))
  port.list = async ({ cursor }) => {
    const start = Number(cursor ?? 0)
    const counts = { character: 50, prop: 0, scene: null }
    // Pages of 20: start 0 leads on to '20', start 20 to '40', and start 40 gives the last ten
    // rows and null.
    return { items: all.slice(start, start + 20), nextCursor: start < 30 ? String(start + 20) : null, counts }
  }
  const { library, names } = await open()
  library.loadMore()
  await pass()
  expect(names()).toHaveLength(40)
  library.pause()
  library.resume()
  await pass()
  // Reading only the first page again would leave 20 rows here.
  expect([names().length, library.lists.counts.value?.character]).toEqual([40, 50])
  port.list = fail('unavailable')
  library.resume()
  await pass()
  expect(names()).toHaveLength(40)
})

it('drops everything that was read when the access to it has ended', async () => {
  const { library, names, openFirst } = await open()
  library.selectKind('prop')
  await pass()
  // Swapped only after the list was read, so the card can be opened and the refusal meets the
  // detail.
  port.get = fail('forbidden', '资产范围已变更，请重新加载')
  await openFirst()
  expect([library.detail.asset.value, library.detail.error.value]).toEqual([null, '资产范围已变更，请重新加载'])
  expect([names(), library.lists.counts.value]).toEqual([[], null])
  // There was still a list to go back to, hence true. Going back reads it again, and list has not
  // been refused yet, so the row returns.
  expect(library.back()).toBe(true)
  await pass()
  expect(names()).toEqual(['码头的红灯笼'])
  port.list = fail('forbidden', '资产范围已变更，请重新加载')
  library.resume()
  await pass()
  // Now the list itself is refused: its rows go, but the reason stays with it to be shown.
  expect([names(), library.lists.state.value.failed?.why.message]).toEqual([[], '资产范围已变更，请重新加载'])
})

it('shows nothing of an asset that somebody has turned away from', async () => {
  const { get } = port
  port.get = async (assetId) => {
    await new Promise((resolve) => setTimeout(resolve, 1000))
    return get(assetId)
  }
  const { library, openFirst } = await open()
  // openFirst waits only 10 ms, so the read that takes 1000 ms is still running when back() is
  // called.
  await openFirst()
  library.back()
  await pass(2000)
  expect([library.room.view.value, library.detail.asset.value]).toEqual(['list', null])
  // Already on the list, so this step leaves the library.
  expect(library.back()).toBe(false)
  expect(leave).toHaveBeenCalledOnce()
})

it('deletes an asset, and goes nowhere while it does', async () => {
  const { remove } = port
  port.remove = fail('conflict', '资产已更新，请刷新后再操作')
  const { library, names, openFirst } = await open()
  await openFirst()
  library.detail.askDelete()
  await Promise.all([library.detail.remove(), pass()])
  // A refused deletion keeps the dialog open with the reason in it.
  expect([library.detail.deleteError.value, library.detail.isDeleteOpen.value]).toEqual([
    '资产已更新，请刷新后再操作',
    true,
  ])
  port.remove = async (...asset) => {
    await new Promise((resolve) => setTimeout(resolve, 1000))
    return remove(...asset)
  }
  // Not awaited, as the next steps have to happen while the deletion runs.
  void library.detail.remove()
  await pass()
  library.detail.cancelDelete()
  // back() answers true without moving, and cancelDelete() changes nothing, for the room is busy.
  expect([library.back(), library.detail.isDeleteOpen.value, library.room.view.value]).toEqual([true, true, 'detail'])
  await pass(1000)
  expect([library.detail.isDeleteOpen.value, library.room.view.value, names()]).toEqual([false, 'list', []])
})
