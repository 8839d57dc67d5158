/*
 * Runs the creations store against stubbed loaders and fake timers, so that polling, overlapping
 * loads and changes of session happen in a fixed order. Each store test opens its own store, then
 * changes the stubs or the session between calls and reads the list from a snapshot. The last test
 * needs no store and gives a state straight to the merge of productions and videos.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { createPromoCreationsStore, type PromoCreationsOptions } from './create-creations-store'
import { emptyPromoCreations, mergePromoProductions } from './creations-state'
import type { PromoProductionRow, PromoProgress } from './production-row'
import { productionRow as row } from './test-productions'

// The tests step over waits of 15 and 60 seconds by advancing the clock; real timers would make
// them last that long.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Starts as a finished video that can be played, so a test names only what differs. The cast
 * allows the remaining fields of a list item to be left out.
 */
const asset = (more: Partial<PromoVideoListItem> = {}) =>
  ({
    assetId: 'video',
    finalCutState: 'confirmed',
    finalCutMediaId: 'film',
    vodState: 'ready',
    reviewStatus: 'draft',
    ...more,
  }) as PromoVideoListItem

/**
 * The store reads the same session object that is returned here, so a test can change the account
 * or generation while a load is running. Options in `more` win over the defaults; a test that
 * passes its own readProgress must watch that one, as the returned mock is then never called.
 */
function open(rows: PromoProductionRow[], more: Partial<PromoCreationsOptions> = {}) {
  const session = { accountId: 'owner' as string | null, generation: 1 }
  const loadProductions = vi.fn(() => Promise.resolve({ ok: true as const, data: rows }))
  const readProgress = vi.fn((_id: string): Promise<PromoProgress> => Promise.resolve({ stage: 'generating' }))
  const notify = vi.fn()
  const options = { readSession: () => session, loadProductions, readProgress, onChange: vi.fn(), notify, ...more }
  const store = createPromoCreationsStore(options)
  return { store, session, loadProductions, readProgress, notify, list: () => store.snapshot().productions.items }
}

it('follows what is being made, three at once, until it is done', async () => {
  const rows = ['a', 'b', 'c', 'd'].map((id) => row(id, 'unknown'))
  // `running` counts the open requests and `most` keeps their highest number, which proves the
  // limit of three.
  let running = 0
  let most = 0
  const stages: PromoProgress['stage'][] = ['generating', 'generating', 'generating', 'failed']
  const readProgress = vi.fn(async (id: string): Promise<PromoProgress> => {
    most = Math.max(most, (running += 1))
    // Holding each request open for 10 ms makes them overlap. With three at once, a, b and c end
    // at 10 ms and d at 20, within the 30 ms advanced below; one after another would take 40.
    await new Promise((resolve) => setTimeout(resolve, 10))
    running -= 1
    return { stage: stages['abcd'.indexOf(id)] ?? 'unknown' }
  })
  const { store, list } = open(rows, { readProgress })
  const loading = store.load()
  await vi.advanceTimersByTimeAsync(30)
  expect(await loading).toBe(true)
  expect([most, readProgress.mock.calls.length]).toEqual([3, 4])
  expect(list()[3]).toMatchObject({ state: 'failed', canContinue: false, statusLabel: '生成失败' })
  await vi.advanceTimersByTimeAsync(15_000)
  // The first four calls are the initial round. The next round leaves out d, which has failed.
  expect(readProgress.mock.calls.slice(4).map(([id]) => id)).toEqual(['a', 'b', 'c'])
  // The reloaded row for d says 'unknown' again, yet the failure learned earlier has to survive
  // the refresh.
  const again = store.load({ refresh: true })
  await vi.advanceTimersByTimeAsync(30)
  await again
  expect(list()[3]).toMatchObject({ state: 'failed', canContinue: false, statusLabel: '生成失败' })
  store.pause()
  await vi.advanceTimersByTimeAsync(60_000)
  // Four calls at first, three after the wait and three with the refresh make ten; the minute
  // after the pause adds none.
  expect(readProgress).toHaveBeenCalledTimes(10)
})

it('never lets a video on its way fall back, and forgets a production that was taken away', async () => {
  const { store, readProgress, list } = open([row('a', 'delivering'), row('b', 'generating')])
  await store.load()
  // The progress stub answers 'generating', an earlier stage than 'delivering', and must not
  // replace it.
  expect(list()[0]?.progress?.stage).toBe('delivering')
  // A 404 means the production no longer exists, so its row goes while the other stays.
  readProgress.mockRejectedValue(new ApiClientError('not_found', 'Gone', { status: 404, serverCode: 'not_found' }))
  await store.refreshProgress('b')
  expect(list().map(({ id }) => id)).toEqual(['a'])
})

it('keeps what has ended in its place while only open productions are asked for', async () => {
  const loadAssets = vi.fn(() => Promise.resolve({ ok: true as const, data: [] }))
  const ended = row('ended', undefined, { canContinue: false })
  const { store, loadProductions, list } = open([row('a'), ended, row('gone'), row('b')], { loadAssets })
  await store.load()
  // Two rows are absent from this answer for different reasons. 'ended' cannot continue, so a list
  // of open productions would not contain it and it keeps its place between a and b. 'gone' was
  // open, so its absence removes it.
  loadProductions.mockResolvedValue({ ok: true, data: [row('new'), row('a'), row('b')] })
  await store.load({ activeOnly: true })
  expect(list().map(({ id }) => id)).toEqual(['new', 'a', 'ended', 'b'])
})

it('drops what comes for somebody else, and what came before a pause', async () => {
  const { store, session, loadProductions, list } = open([row('a')])
  // Each call of the loader puts its own resolver here, so `answer` settles only the latest
  // request. It is used right after load() without waiting, which requires load() to call the
  // loader synchronously.
  let answer = (_rows: PromoProductionRow[]): void => undefined
  loadProductions.mockImplementation(() => new Promise((resolve) => (answer = (data) => resolve({ ok: true, data }))))
  const first = store.load()
  // The generation changes while the request is open, so its rows are dropped and the load answers
  // false.
  session.generation = 2
  answer([row('foreign')])
  expect([await first, list()]).toEqual([false, []])
  const second = store.load()
  // The pause cuts off the second load, so the third must send a request of its own instead of
  // joining it.
  store.pause()
  const third = store.load()
  answer([row('own')])
  expect([await third, list().map(({ id }) => id)]).toEqual([true, ['own']])
  // The second request is never answered. Its promise stays pending, and the settled one wins the
  // race although it is listed second.
  await expect(Promise.race([second, Promise.resolve('never joined')])).resolves.toBe('never joined')
})

it('keeps the old list when a new one fails, and says so once to whoever waits', async () => {
  const loadAssets = vi.fn(() => Promise.resolve({ ok: true as const, data: [asset()] }))
  const { store, loadProductions, notify, list } = open([row('a')], { loadAssets })
  await store.load()
  await store.load()
  // A plain load() does not ask again once the list is there.
  expect(loadProductions).toHaveBeenCalledTimes(1)
  loadProductions.mockRejectedValue(new Error('Network request failed'))
  loadAssets.mockRejectedValue(new Error('Network request failed'))
  // Both lists fail for two callers at once, and still there is one notice. The error field stays
  // empty because a list had been loaded before.
  const loads = [store.load({ refresh: true }), store.load({ manual: true })]
  expect(await Promise.all(loads)).toEqual([false, false])
  expect(notify).toHaveBeenCalledTimes(1)
  expect([list().length, store.snapshot().productions.error]).toEqual([1, ''])
})

it('shows either the production or its video', () => {
  const delivered = row('a', 'delivered', { finalAssetId: 'video' })
  const merge = (one: PromoVideoListItem) => {
    const list = { loaded: true, loading: false, error: '' }
    const { assets, productions } = mergePromoProductions({
      ...emptyPromoCreations(),
      assets: { ...list, items: [one] },
      productions: { ...list, items: [delivered] },
    })
    // Gives the number of videos shown and the labels of the productions shown; just one of the
    // two may stand for the film.
    return [assets.items.length, productions.items.map(({ statusLabel }) => statusLabel)]
  }
  expect(merge(asset())).toEqual([1, []])
  expect(merge(asset({ vodState: 'transcoding' }))).toEqual([0, ['正在准备播放']])
  expect(merge(asset({ vodState: 'failed' }))).toEqual([0, ['成片暂不可播放']])
  // A published video stays listed even when its playback state is 'failed', unlike the draft
  // above.
  expect(merge(asset({ vodState: 'failed', reviewStatus: 'published' }))).toEqual([1, []])
})
