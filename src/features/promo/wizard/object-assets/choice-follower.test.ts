/*
 * Follows choices whose outcome isn't known yet, both those the server makes by itself and those a
 * person confirmed. Each test opens the assets with prepared server answers and moves fake time
 * forward to let the polling run. Answers can be swapped midway through `server`, and `observe`
 * hands in a changed workspace. `sentTo` shows the requests made, and `asked` what the page was
 * asked for.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { assetUse, completedUse, refusalError } from '../../workbench/controller/test-workbench'
import { digest, version } from '../../workbench/records/test-records'
import { operation } from '../../workbench/tiles/test-stage'
import { ShownPicture } from '../preparation/test-preparation'
import { openAssets } from './test-assets'

/**
 * Does nothing until a page was opened, so the clean-up also works when opening fails.
 */
let stop = (): void => {}
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('Image', ShownPicture)
})
// The page is stopped while the fake timers are still in place, since its own timers were made
// with them.
afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const capabilities = { generated_asset_auto_use: true, confirm_new_and_save: true }
const used = (candidates: string[], more: object = {}) =>
  operation('draw', candidates, { use_on_success: true, ...more })

async function open(answers: object, more: object = {}) {
  // `more` is spread last, so a test that passes `capabilities: {}` replaces the whole set and has
  // no use by itself.
  const opened = await openAssets({ uses: { items: [] }, ...answers }, { more: { capabilities, ...more } })
  stop = opened.stop
  return opened
}

// A single finished candidate shows a state, two show none, as it would be unclear which is meant.
// "completed" still shows as pending here, where the list of uses is empty.
it.each([
  ['pending', ['a'], { use_state: 'pending' }],
  ['pending', ['a'], { use_state: 'completed' }],
  [null, ['a', 'b'], { use_state: 'completed' }],
  ['blocked', ['a'], { use_state: 'blocked' }],
  [null, ['a'], { use_state: 'unbound' }],
  [null, [], {}],
  [null, ['a'], { state: 'running' }],
])('shows "%s" for a picture that is chosen by itself: %j %j', async (state, candidates, more) => {
  const { assets, observe, page } = await open({}, { operations: [used(candidates, more)] })
  expect([assets.cardState, assets.hasCardWork]).toEqual([state, state !== null])
  // The same operation no longer counts once the capability is gone.
  observe({ ...page.workspace, capabilities: { ...page.workspace.capabilities, generated_asset_auto_use: false } })
  expect(assets.cardState).toBeNull()
})

it('asks the server ever less often while it fails, until it knows what became of the choice', async () => {
  const { assets, server, page, observe, asked, sentTo } = await open(
    { uses: refusalError(500) },
    { operations: [used(['a'], { use_state: 'pending' })] },
  )
  // The waits double: requests fall at 3, 9, 21 and 45 seconds, which makes four. A steady wait of
  // 3 seconds would make fifteen.
  await vi.advanceTimersByTimeAsync(3000 + 6000 + 12_000 + 24_000)
  expect(sentTo('uses')).toHaveLength(4)
  server.uses = { items: [completedUse({ operation_key: 'draw', binding_revision: 2 })] }
  // Another doubling would mean 48 seconds, yet the answer must be in after 30, so the wait has an
  // upper limit.
  await vi.advanceTimersByTimeAsync(30_000)
  expect(assets.confirmed).toMatchObject({ key: 'result-draw-set-draw-a', selection: { binding_revision: 2 } })
  expect(asked).toEqual(['confirmed', 'progress'])

  const { coverage } = page.workspace
  const [umbrella, lamp] = coverage.items
  if (!umbrella || !lamp) throw new Error('no coverage')
  // The choice was noted with revision 2. Coverage at 3 says the server has moved on, so it no
  // longer counts as confirmed.
  observe({ ...page.workspace, coverage: { ...coverage, items: [{ ...umbrella, binding_revision: 3 }, lamp] } })
  expect(assets.confirmed).toBeNull()
})

it('has the first picture used by itself where nothing was chosen before, and says so to the server', async () => {
  const running = operation('key-1', [], { use_on_success: true, state: 'running' })
  // Revision 0 with a missing candidate stands for an asset that never had a choice.
  const item = (id: string) => ({ requirement_id: id, required: true, binding_revision: 0, state: 'missing_candidate' })
  const coverage = { state: 'incomplete', handoff_revision: 0, handoff: null, items: ['umbrella', 'lamp'].map(item) }
  const { assets, sentTo } = await open({ generate: running, generation: running }, { coverage })
  expect(assets.useOnCreate).toBe(true)
  const form = { draft: {}, current: () => true, useOnSuccess: true }
  // Not awaited, because the operation stays "running" and fake time has to be moved by hand.
  void assets.generate('一把旧伞', { input: form })
  await vi.advanceTimersByTimeAsync(100)
  expect(sentTo('generate')).toMatchObject([{ use_on_success: true, expected_binding_revision: 0 }])
  expect(assets.useOnCreate).toBe(false)
  assets.dismissGeneration(form.draft)
  await vi.advanceTimersByTimeAsync(0)
  // The new form still asks for use on success, but `useOnCreate` has turned false meanwhile. It
  // is refused before anything is sent, so the count of requests stays at one.
  expect(await assets.generate('红伞', { input: { ...form, draft: {} } })).toBe(false)
  expect([assets.error, sentTo('generate').length]).toEqual(['该项资产已变化，请重新核对后创建', 1])
})

const useCommand = { operation_key: 'use', view_ref: 'view-1', view_digest: digest('c') }

it('reads the page anew after it has settled an earlier choice, and not before', async () => {
  const { assets, server, workbench, asked } = await open({}, { capabilities: {} })
  // The rejection is swallowed on purpose: the choice must stay pending with its outcome unknown.
  // Only after `checkPending` has looked for it may it be asked for again.
  await workbench.confirmUse(useCommand).catch(() => undefined)
  expect([assets.pending, assets.retryUnverifiedUse]).toEqual([true, false])
  await assets.checkPending()
  expect([assets.pending, assets.retryUnverifiedUse]).toEqual([true, true])

  server.use = completedUse({ library_version: version('lib') })
  await assets.recover()
  expect([assets.pending, assets.retryUnverifiedUse, assets.confirmationState]).toEqual([false, false, 'completed'])
  expect(asked).toEqual(['confirmed', 'changed'])
})

it('says when a choice takes long, or waits for something', async () => {
  const { assets, workbench } = await open({ confirmUse: assetUse({ state: 'blocked' }) }, { capabilities: {} })
  await workbench.confirmUse(useCommand)
  // A blocked choice pauses the recovery at once, but counts as slow only after a while, here by 8
  // seconds.
  expect([assets.recoveryPaused, assets.confirmationSlow]).toEqual([true, false])
  await vi.advanceTimersByTimeAsync(8000)
  expect(assets.confirmationSlow).toBe(true)
})

it('goes on with a view that an earlier visit has prepared', async () => {
  const command = { operation_key: 'look', requirement_id: 'umbrella', expected_binding_revision: 1 }
  const { assets, server, workbench } = await open({}, { capabilities: {} })
  await workbench.prepareUseView({ ...command, library_version: version('lib') }).catch(() => undefined)
  // The first attempt failed and left its command pending. `recover` takes it up again, and this
  // time the answer is a view, whose reference "view-9" becomes part of the restored tile's key.
  server.prepareUseView = () => (server.useView as (ref: string) => unknown)('view-9')
  await assets.recover()
  expect(assets.preview).toMatchObject({ phase: 'ready', tile: { key: 'view-view-9', origin: 'restored' } })
  const [image] = assets.preview?.images ?? []
  expect(image).toMatchObject({ label: '图片', url: expect.stringContaining('data:') as string })
})
