/*
 * Exercises the workbench from outside, against answers set up by method name: single
 * confirmations, whole batches, prepared views and their pictures, and the reading of the entry.
 * `openWorkbench` gives a `phone` that, passed to a second call, carries the stored state over as
 * after a restart. `sentTo` lists what a method was called with. Several tests change the
 * `answers` object halfway, so the same workbench meets a different server.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { digest, medium, useView, version, workspace } from '../records/test-records'
import { decodePromoUseView } from '../records/asset-use'
import { decodePromoWorkspace } from '../records/promo-workspace'
import { assetUse, completedUse, openWorkbench, refusalError, stagedProp } from './test-workbench'

// The reuse of a view depends on the time, which the tests move forward by hand.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Without this capability `confirmAsset` would turn down both props.
 */
const automatic = workspace({ capabilities: { generated_asset_auto_use: true } })
const viewOf = (requirementId: string) =>
  decodePromoUseView(useView({ requirement_id: requirementId, view_ref: `view-${requirementId}` }))

it('confirms one prop after the other, while the first is still on its way, also after a restart', async () => {
  const answers: Record<string, unknown> = {
    // The requirement is cut out of the view's name: `view-` has five characters, so
    // `view-station` gives `station`.
    confirmUse: ({ operation_key: key, view_ref: viewRef }: { operation_key: string; view_ref: string }) =>
      assetUse({ operation_key: key, view_ref: viewRef, requirement_id: viewRef.slice(5) }),
  }
  const { workbench, phone } = openWorkbench(answers)
  workbench.observeWorkspace(automatic)
  await workbench.confirmAsset(viewOf('umbrella'))
  await workbench.confirmAsset(viewOf('station'))
  // The entry for the umbrella is still open, which blocks a second confirmation of it but not the
  // one for the station.
  await expect(workbench.confirmAsset(viewOf('umbrella'))).rejects.toThrow('该项资产正在确认中')
  // The keys were handed out in order, so `key-1` is the umbrella and `key-2` the station. Each
  // reply must fit its entry, or `apply` rejects it.
  answers.use = (key: string) =>
    completedUse({
      operation_key: key,
      ...(key === 'key-1' ? { view_ref: 'view-umbrella' } : { view_ref: 'view-station', requirement_id: 'station' }),
    })
  const restarted = openWorkbench(answers, phone).workbench
  const states: number[] = []
  restarted.subscribeRecovery(({ assetUses }) => states.push(assetUses.length))
  await restarted.checkCardUse('umbrella')
  await restarted.checkCardUse('station')
  // Both entries survive the restart, which gives 2. Each check then finds its use completed and
  // removes one entry: 1, then 0.
  expect(states).toEqual([2, 1, 0])
})

it('sends a lost confirmation again under its own key, and drops one that is refused', async () => {
  const answers: Record<string, unknown> = {}
  const { workbench, sentTo } = openWorkbench(answers)
  workbench.observeWorkspace(automatic)
  // No answer is set up yet, so the submission fails. Its error is ignored here, but the entry
  // stays in the journal.
  await workbench.confirmAsset(viewOf('umbrella')).catch(() => undefined)
  // The 404 makes the retry submit again, and the refusal of that second submission removes the
  // entry.
  Object.assign(answers, { use: refusalError(404), confirmUse: refusalError(422, 'promo_workbench_not_admitted') })
  await expect(workbench.checkCardUse('umbrella', true)).rejects.toMatchObject({ status: 422 })
  const [first, second] = sentTo('confirmUse')
  // Equal commands mean that the same operation key was used twice. The null shows that no entry
  // is left.
  expect([second, await workbench.checkCardUse('umbrella')]).toEqual([first, null])
})

it('confirms another picture although the answer about the former one is still on its way', async () => {
  // Holds back the replies, so that the test decides when each of them arrives.
  const arrived: ((use: object) => void)[] = []
  const answers = {
    confirmUse: () => new Promise((resolve) => arrived.push(resolve)),
    uses: { items: [completedUse({ operation_key: 'key-1', view_ref: 'view-umbrella' })] },
  }
  const { workbench, sentTo } = openWorkbench(answers)
  workbench.observeWorkspace(automatic)
  const first = workbench.confirmAsset(viewOf('umbrella'))
  // The list reports `key-1` as completed, which removes its entry. Without this the next
  // confirmation would be refused as still under way.
  await workbench.syncAssetUses()
  const second = workbench.confirmAsset({ ...viewOf('umbrella'), view_ref: 'view-next' })
  // This late reply belongs to `key-1`, while the entry is now that of `key-2`. It is returned to
  // its caller and leaves the newer entry alone.
  arrived[0]?.(completedUse({ operation_key: 'key-1', view_ref: 'view-umbrella' }))
  await first
  arrived[1]?.(completedUse({ operation_key: 'key-2', view_ref: 'view-next' }))
  expect([(await second).view_ref, sentTo('confirmUse').length]).toEqual(['view-next', 2])
})

it('shares one list of uses for a refresh of the screen, until something changes', async () => {
  const { workbench, sentTo } = openWorkbench({
    uses: { items: [assetUse()] },
    confirmUse: assetUse({ operation_key: 'key-1', view_ref: 'view-umbrella' }),
  })
  workbench.observeWorkspace(automatic)
  const round = workbench.beginReadRound()
  await Promise.all([workbench.uses(round), workbench.uses(round)])
  expect(sentTo('uses')).toHaveLength(1)
  // A list that came from somewhere else takes the place of the one read, so the next reading
  // gives the empty list.
  expect(workbench.seedUses(round, [])).toBe(true)
  expect(await workbench.uses(round)).toEqual([])
  await workbench.confirmAsset(viewOf('umbrella'))
  // The confirmation has changed the journal, so the seeded empty list no longer counts: the
  // reading gives the one item from the server, and the round can be seeded anew.
  expect([(await workbench.uses(round)).length, workbench.seedUses(round, [])]).toEqual([1, true])
})

/**
 * A new batch can't be built without the scope.
 */
const scoped = () => decodePromoWorkspace(workspace({ asset_confirmation_scope: digest('f') }))
/**
 * The key is fixed to `key-1`, the first that a fresh workbench gives out, and the item keys
 * follow those of `stagedProp`, such as `confirm-station`. A reply with other keys would be
 * rejected.
 */
const batchReply = (state: string, ...items: [string, string][]) => ({
  operation_key: 'key-1',
  state,
  handoff: version('handoff'),
  items: items.map(([requirementId, itemState]) => ({
    operation_key: `confirm-${requirementId}`,
    kind: 'asset',
    target_id: requirementId,
    state: itemState,
  })),
})

it('sends the same batch until it has ended, and keeps what is to be looked at again', async () => {
  const answers: Record<string, unknown> = { confirmAssetSnapshot: refusalError(500) }
  const { workbench, phone } = openWorkbench(answers)
  workbench.updateLocalConfirmation(stagedProp('umbrella') as never)
  workbench.updateLocalConfirmation(stagedProp('station') as never)
  await expect(workbench.confirmAssetSnapshot(scoped())).rejects.toMatchObject({ status: 500 })
  // As long as a batch is kept, the choices in it can't be changed.
  expect(() => workbench.updateLocalConfirmation(stagedProp('umbrella') as never)).toThrow('请先继续上一次的整套确认')
  answers.confirmAssetSnapshot = batchReply(
    'review_required',
    ['umbrella', 'completed'],
    ['station', 'review_required'],
  )
  const { workbench: restarted, sentTo } = openWorkbench(answers, phone)
  // This workspace has no scope, so building a new batch would throw. That it works shows that the
  // kept one was sent.
  const reply = await restarted.confirmAssetSnapshot(decodePromoWorkspace(workspace()))
  expect(sentTo('confirmAssetSnapshot')).toMatchObject([{ operation_key: 'key-1', choices: [{}, {}] }])
  restarted.finishAssetSnapshot(reply)
  // The umbrella was completed and is let go of; the station still needs a look and stays chosen.
  expect(restarted.localConfirmations().map(({ operationKey }) => operationKey)).toEqual(['confirm-station'])
})

it('sends one batch, however often it is asked for at the same moment', async () => {
  const { workbench, sentTo } = openWorkbench({ confirmAssetSnapshot: refusalError(500) })
  workbench.updateLocalConfirmation(stagedProp('umbrella') as never)
  // Both calls start before a batch is kept. The first to go on keeps its own, and the second
  // finds that one and sends it instead of a batch with another key.
  await Promise.allSettled([workbench.confirmAssetSnapshot(scoped()), workbench.confirmAssetSnapshot(scoped())])
  const [first, second] = sentTo('confirmAssetSnapshot')
  expect(second).toEqual(first)
})

// With 413 the batch is dropped straight away and the message replaced. With 409 the server is
// asked which batch counts; it has none, so the batch goes as well, but the original error is
// passed on.
it.each([
  [413, { snapshot: null }, '这批选择超过提交容量，草稿已保留'],
  [409, { snapshot: null }, 'refused'],
])('lets go of a batch that is refused with %i, and keeps the choices', async (status, current, message) => {
  const { workbench } = openWorkbench({ confirmAssetSnapshot: refusalError(status), currentAssetSnapshot: current })
  workbench.updateLocalConfirmation(stagedProp('umbrella') as never)
  await expect(workbench.confirmAssetSnapshot(scoped())).rejects.toThrow(message)
  expect([workbench.pendingAssetSnapshot(), workbench.localConfirmations().length]).toEqual([undefined, 1])
})

it('refuses to confirm what has changed since it was seen, and a reply that leaves something out', async () => {
  const { workbench } = openWorkbench({ confirmAssetSnapshot: batchReply('completed') })
  // Seen at revision 1, while the workspace has another number for the umbrella, so the batch is
  // not even built.
  workbench.updateLocalConfirmation(stagedProp('umbrella', { bindingRevisions: { umbrella: 1 } }) as never)
  await expect(workbench.confirmAssetSnapshot(scoped())).rejects.toThrow('「旧伞」已变化，请重新查看后确认')
  workbench.updateLocalConfirmation(stagedProp('umbrella') as never)
  // The reply claims to be completed but has no item for the one choice that was sent.
  await expect(workbench.confirmAssetSnapshot(scoped())).rejects.toMatchObject({ kind: 'invalid' })
})

const query = { requirement_id: 'umbrella', expected_binding_revision: 0, library_version: version('lib') }

it('prepares a view once in half a minute', async () => {
  const { workbench, sentTo } = openWorkbench({ prepareUseView: useView() })
  await workbench.prepareUseView({ ...query, operation_key: 'one' })
  // Another operation key does not matter: the view for the same query is used again.
  await workbench.prepareUseView({ ...query, operation_key: 'two' })
  expect(sentTo('prepareUseView')).toHaveLength(1)
  expect(workbench.inputDraft('umbrella').view?.view_ref).toBe('view-1')
  // At exactly 30 seconds the view is already too old, and the next call asks the server.
  vi.advanceTimersByTime(30_000)
  await workbench.prepareUseView({ ...query, operation_key: 'three' })
  expect(sentTo('prepareUseView')).toHaveLength(2)
})

it('shows a smaller picture, or the whole one, where the server cannot make the right one', async () => {
  const image = medium('main')
  const whole = { url: 'data:image/webp;base64,AAAA', mime_type: 'image/webp', sha256: image.sha256, byte_count: 1200 }
  const { workbench, sentTo } = openWorkbench({
    // Without a size the whole picture is given. `preview` is refused as unsupported, and any
    // other size with a 422 that has no such code.
    useViewImage: (_view: string, _role: string, size?: string) =>
      size === 'preview' ? refusalError(422, 'promo_preview_unsupported') : size ? refusalError(422) : whole,
  })
  const view = decodePromoUseView(useView())
  expect(await workbench.useViewImage(view, image, true)).toBe(whole.url)
  expect(await workbench.useViewImage(view, image, true)).toBe(whole.url)
  expect(sentTo('useViewImage')).toHaveLength(2)
  // Asked for as a preview, the picture is not replaced by the whole one, although that could be
  // had.
  await expect(workbench.useViewImage(view, image, 'preview')).rejects.toMatchObject({ status: 422 })
})

it('counts only the newest reading of the entry, and one that fits what was asked', async () => {
  const resume = {
    schema_version: 'promo-workbench-resume.v1',
    scope_revision: digest('f'),
    uses: { items: [] },
    resume: {
      coverage: { state: 'ready', handoff: version('handoff'), handoff_revision: 1 },
      video_generation: { state: 'started' },
      capabilities: { confirm_new_and_save: true },
    },
  }
  const { workbench } = openWorkbench({ entry: resume })
  // A reply in the resume form is not accepted unless that form was asked for.
  await expect(workbench.entrySnapshot()).rejects.toMatchObject({ kind: 'invalid' })
  // Both are started before either is awaited, so the second has already overtaken the first when
  // its reply is looked at.
  const [older, newer] = [workbench.entrySnapshot(undefined, 'resume'), workbench.entrySnapshot(undefined, 'resume')]
  await expect(older).rejects.toThrow('资产状态已变化，请重新核对')
  expect(await newer).toMatchObject({ schema_version: 'promo-workbench-resume.v1' })
  // A 404 for the entry is no error, but gives null.
  expect(await openWorkbench({ entry: refusalError(404) }).workbench.entrySnapshot()).toBeNull()
})
