/*
 * Plays the way from staged assets through the language stage to the running video, with the real
 * flow parts joined and only the server's answers scripted. A test opens a road, stages choices or
 * starts a video, and then reads the stage, the toast and the requests that were sent. Batches and
 * orders are followed through lost answers, refusals, changes from another phone and a restart.
 * Time is faked, so the waits between repeated requests pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import { createPhone, openWorkbench, refusalError, stagedProp } from '../../workbench/controller/test-workbench'
import { digest, version, workspace } from '../../workbench/records/test-records'
import { decodePromoWorkspace, type PromoWorkspace } from '../../workbench/records/promo-workspace'
import { createFlowAdvance } from './advance'
import { createFlowBatch } from './batch'
import { createFlowCore } from './flow-core'
import { createStagedChoices } from './staged-choices'
import { creation } from '../../creations/test-creation'
import { decodePromoCreation } from '../../creations/creation-record'
import { createVideoStart } from './video-start'

const handoff = version('handoff')
/**
 * A workspace whose assets are not all confirmed yet, on a server that takes confirmations as one
 * snapshot. The scope digest returns in the last test, where a video is ordered before there is a
 * handoff.
 */
const open = () =>
  workspace({ asset_confirmation_scope: digest('e'), capabilities: { asset_confirmation_snapshot: true } })
/**
 * The same workspace after all assets are confirmed: every item is bindable, the handoff exists
 * and no video has been started. What is passed in more replaces whole keys and is not merged, so
 * a test that changes the coverage has to spread the old one, and one that passes capabilities
 * loses the snapshot capability.
 */
const ready = (more: object = {}) => {
  const { coverage, ...rest } = open()
  const items = coverage.items.map((item) => ({ ...item, state: 'registered_bindable' }))
  const video = { state: 'not_started' }
  return { ...rest, coverage: { ...coverage, items, state: 'ready', handoff }, video_generation: video, ...more }
}
const item = (state: string) => ({
  operation_key: 'confirm-umbrella',
  kind: 'asset',
  target_id: 'umbrella',
  state,
})
/**
 * Echoes the operation key of the batch it was sent, so that the answer belongs to that batch
 * whatever key was generated.
 */
const reply =
  (state: string, more: object = {}) =>
  (batch: { operation_key: string }) => ({
    operation_key: batch.operation_key,
    state,
    items: [],
    ...more,
  })
const taken = reply('completed', { items: [item('completed')], handoff })

/** The way from chosen assets to the video, with a server that says what a test lets it say. */
function openRoad(answers: object, phone = createPhone()) {
  // Each road has its own core, so two roads share nothing but the phone that is passed in. That
  // is how a restart is played.
  const core = createFlowCore()
  const { flow } = core
  const { workbench, sentTo } = openWorkbench(answers, phone)
  const [ignore, noteShortage] = [vi.fn(), vi.fn()]
  const applyWorkspace = (next: PromoWorkspace): void => void (flow.workspace = next)
  const noteFailure = ignore
  const staging = createStagedChoices({
    core,
    flow,
    noteFailure,
    restoreTile: async () => null,
    restoreImages: async () => ({}),
  })
  const advance = createFlowAdvance({
    core,
    flow,
    staging,
    applyWorkspace,
    readPersons: ignore,
    noteFailure,
    closeAll: ignore,
    forgetBindings: ignore,
    isAtWork: () => false,
    settled: ignore,
  })
  const { goToVideo, noteReview } = advance
  const batch = createFlowBatch({
    core,
    flow,
    staging,
    applyWorkspace,
    readPersons: ignore,
    noteFailure,
    goToVideo,
    noteReview,
    forgetBindings: ignore,
    mayConfirm: () => true,
    isInSight: () => true,
    readEntry: async () => undefined,
    settled: ignore,
  })
  const video = createVideoStart({
    core,
    flow,
    applyWorkspace,
    noteFailure,
    goToVideo,
    settled: ignore,
    isBlocked: () => false,
    // Asked anew at each start, because the answer depends on the workspace at that moment.
    canStartNow: () => advance.languageFacts().canStartNow,
    reloadWorkspace: async () => true,
    noteShortage,
  })
  // Workspace and production are put in place by hand, since no lifecycle part runs here to load
  // them.
  flow.workbench = workbench as unknown as PromoAssetWorkbenchApi
  flow.workspace = decodePromoWorkspace(open())
  flow.production = decodePromoCreation(creation({ requirements: { bindings: [] } }))
  core.goTo('assets')
  core.show()
  // Takes up what the phone has kept. A second road on the same phone therefore goes on with the
  // first one's batch without staging anything.
  staging.readAgain()
  return { core, flow, staging, advance, batch, video, noteShortage, sentTo, phone }
}

const told = (): string | undefined => messages.state.toast?.text

beforeEach(() => void vi.useFakeTimers())
// The toast lives in a module and would otherwise be seen by the next test, where told() could
// pass or fail because of it.
afterEach(() => {
  messages.hideToast()
  vi.useRealTimers()
})

async function confirmAll(road: ReturnType<typeof openRoad>, isBackground = false): Promise<void> {
  // Started without being awaited: the batch waits on fake timers between its requests, so time
  // has to be moved on before its end can be awaited. The 90 seconds leave room for all repeats.
  const ended = road.batch.confirmAll({ isBackground })
  await vi.advanceTimersByTimeAsync(90_000)
  await ended
}

it('asks for the language once the server has taken over all choices', async () => {
  // The first answer brings no progress, the second has one item completed, and the third
  // completes the batch with its handoff.
  const answers = [reply('pending'), reply('pending', { items: [item('completed')] }), taken]
  const road = openRoad({
    confirmAssetSnapshot: (sent: { operation_key: string }) => (answers.shift() ?? taken)(sent),
    workspace: ready(),
  })
  road.staging.stage(stagedProp('umbrella'))
  await confirmAll(road)
  expect(road.flow.stage).toBe('language')
  expect(road.staging.staged.choices).toEqual([])
  const keys = road.sentTo('confirmAssetSnapshot').map((sent) => (sent as { operation_key: string }).operation_key)
  // Three requests but one distinct key: repeating a batch must not turn it into a new one for the
  // server.
  expect([keys.length, new Set(keys).size]).toEqual([3, 1])
})

it('lets a batch rest that gets no further, and goes on with the same one, also after a restart', async () => {
  const road = openRoad({ confirmAssetSnapshot: reply('pending'), workspace: open() })
  road.staging.stage(stagedProp('umbrella'))
  await confirmAll(road)
  // Without any progress the batch stops after three requests, and the phase returns to idle so
  // that it can be confirmed again.
  expect(road.sentTo('confirmAssetSnapshot')).toHaveLength(3)
  expect(road.flow).toMatchObject({ stage: 'assets', handoffPhase: 'idle' })
  const later = openRoad({ confirmAssetSnapshot: taken, workspace: ready() }, road.phone)
  await confirmAll(later)
  expect(later.flow.stage).toBe('language')
  // The request after the restart equals the very first one, operation key included.
  expect(later.sentTo('confirmAssetSnapshot')).toEqual(road.sentTo('confirmAssetSnapshot').slice(0, 1))
})

it('names what must be looked at again, keeps it, and goes on with nothing by itself', async () => {
  const review = reply('review_required', { items: [item('review_required')] })
  const road = openRoad({ confirmAssetSnapshot: review, workspace: open() })
  road.staging.stage(stagedProp('umbrella', { name: '红伞' }))
  await road.batch.confirmAll()
  expect(told()).toBe('请重新核对：红伞')
  // The choice stays staged because the workspace shows no newer binding for it. The next test has
  // the opposite case.
  expect(road.staging.staged.choices).toMatchObject([{ name: '红伞' }])
  road.staging.clear()
  // Even with nothing staged, a complete handoff and a server that hands over automatically, a
  // batch that ended in a review keeps the flow at the assets.
  road.flow.workspace = decodePromoWorkspace(ready({ capabilities: { automatic_asset_handoff: true } }))
  road.advance.advanceByItself()
  expect(road.flow.stage).toBe('assets')
})

it.each([
  ['before it was sent', {}],
  ['while it was sent', { confirmAssetSnapshot: reply('review_required', { items: [item('review_required')] }) }],
])('shows what was chosen on another phone %s, and can be confirmed after that', async (when, answers) => {
  const { coverage, selected_assets: assets, ...rest } = ready()
  // A higher binding revision on both the items and the selected assets marks them as changed
  // since the choice was staged.
  const newer = <T extends object>(all: T[]) => all.map((one) => ({ ...one, binding_revision: 9 }))
  const chosen = { coverage: { ...coverage, items: newer(coverage.items) }, selected_assets: newer(assets) }
  // The object is kept and changed further down, since the answers are looked up in it again for
  // later requests.
  const sent: Record<string, unknown> = { workspace: { ...rest, ...chosen }, ...answers }
  const road = openRoad(sent)
  road.staging.stage(stagedProp('umbrella', { name: '红伞' }))
  // In the first case the flow knows the newer workspace before confirming. In the second it still
  // holds the old one and learns of the change only after the server has asked for a review.
  if (when === 'before it was sent') road.flow.workspace = decodePromoWorkspace(sent.workspace)
  await road.batch.confirmAll()
  // The outdated choice is named in the toast and dropped, so that the other phone's choice is the
  // one that shows.
  expect([told(), road.staging.staged.choices]).toEqual(['请重新核对：红伞', []])
  // Nothing is staged any more, yet confirming again still leads on to the language.
  sent.confirmAssetSnapshot = reply('completed', { handoff })
  await road.batch.confirmAll()
  expect(road.flow.stage).toBe('language')
})

it('says how to go on when the answer got lost, and takes no other choice until then', async () => {
  const sent = {
    confirmAssetSnapshot: () => Promise.reject(new TypeError('The connection broke')) as unknown,
    workspace: ready(),
  }
  const road = openRoad(sent)
  road.staging.stage(stagedProp('umbrella'))
  await road.batch.confirmAll()
  expect(told()).toBe('暂未收到确认结果，进度已保存，点「确认全部资产」继续')
  // The batch stays marked as sent, because the server may have received it although no answer
  // came.
  expect(road.staging.staged.isSent).toBe(true)
  sent.confirmAssetSnapshot = taken as never
  await confirmAll(road)
  expect([road.flow.stage, road.staging.staged.isSent]).toEqual(['language', false])
})

it('follows a video that was ordered on another phone', async () => {
  // The confirmation is refused and there is no current snapshot, so only the reloaded workspace
  // tells that a video is already queued. The flow goes to it instead of reporting the refusal.
  const video = { video_start: { state: 'queued', handoff, language: 'mandarin' } }
  const road = openRoad({
    confirmAssetSnapshot: refusalError(409),
    currentAssetSnapshot: { snapshot: null },
    workspace: ready(video),
  })
  road.staging.stage(stagedProp('umbrella'))
  await road.batch.confirmAll()
  expect(road.flow.stage).toBe('generation')
})

it('gives up a batch that the server refuses, says so, and lets the choices be changed', async () => {
  const road = openRoad({
    confirmAssetSnapshot: refusalError(409),
    currentAssetSnapshot: { snapshot: null },
    workspace: open(),
  })
  road.staging.stage(stagedProp('umbrella'))
  // Puts the flow where it is when the languages are shown while the assets are still being
  // confirmed in the background. The refusal has to bring it back from there.
  Object.assign(road.flow, { stage: 'language', isPreparingAssets: true })
  await road.batch.confirmAll({ isBackground: true })
  expect(told()).toBe('资产状态已变化，请刷新后核对当前选择')
  expect(road.flow).toMatchObject({ stage: 'assets', isPreparingAssets: false })
  // Staging the same target again replaces the old choice, which shows that the refused batch no
  // longer locks it.
  road.staging.stage(stagedProp('umbrella', { name: '新伞' }))
  expect(road.staging.staged.choices).toMatchObject([{ name: '新伞' }])
})

it('keeps a batch whose answer was lost on the way', async () => {
  const road = openRoad({ workspace: open() })
  road.staging.stage(stagedProp('umbrella'))
  await confirmAll(road)
  // A lost answer, unlike a refusal, keeps the batch locked: a choice for another asset is turned
  // down until that batch has been continued.
  expect(() => road.staging.stage(stagedProp('station'))).toThrow('请先继续上一次的整套确认')
})

/**
 * Starts at the language stage with all assets confirmed. The flow's workspace is set directly,
 * while the one in answers is what a reload would bring, so a test can let the two differ.
 */
function atLanguage(answers: object) {
  const road = openRoad({ workspace: ready(), ...answers })
  road.flow.workspace = decodePromoWorkspace(ready())
  road.core.goTo('language')
  road.flow.language = 'cantonese'
  return road
}
const queued = { state: 'queued', handoff, language: 'cantonese' }

it('follows the video once the server has begun it', async () => {
  const road = atLanguage({ startVideo: queued })
  await road.video.start()
  expect(road.flow.stage).toBe('generation')
})

it('sends the same order again after a lost answer, whatever was chosen since', async () => {
  // An Error given as an answer makes the request fail, and here it tells nothing about whether
  // the order arrived.
  let isLost = true
  const road = atLanguage({ startVideo: () => (isLost ? new Error('lost') : queued) })
  await road.video.start()
  expect(told()).toBe('暂未确认制作请求，请重试核对同一任务')
  isLost = false
  // The language is changed between the two attempts, yet both requests say cantonese: an order
  // without an answer is repeated as it was, since another one could lead to a second video.
  road.flow.language = 'ningbo'
  await road.video.start()
  expect(road.sentTo('startVideo')).toEqual([
    { handoff, language: 'cantonese' },
    { handoff, language: 'cantonese' },
  ])
  expect(road.flow.stage).toBe('generation')
})

it('lets the language be chosen anew for other assets than those of a lost order', async () => {
  const road = atLanguage({ startVideo: new Error('lost') })
  await road.video.start()
  expect(road.video.isOrdered()).toBe(true)
  // An order belongs to the handoff it was made for. Once the workspace has another one, the old
  // order no longer counts and the language is free again.
  road.flow.workspace = decodePromoWorkspace(ready({ coverage: { ...ready().coverage, handoff: version('other') } }))
  expect(road.video.isOrdered()).toBe(false)
})

it('forgets an order that was refused', async () => {
  const road = atLanguage({ startVideo: refusalError(409) })
  await road.video.start()
  expect(told()).toBe('制作请求未受理，请核对资产后重试')
  // A refusal is a definite answer, so there is nothing left to repeat and the order is cleared.
  expect(road.video.order.value).toBeUndefined()
})

it('lets people read, also later, that no video is made of assets that have changed since', async () => {
  // The refusal is the same 409 as in the test before. Only the reloaded workspace with its other
  // handoff turns it into a changed set of assets, with another text and a return to the assets.
  const changed = ready({ coverage: { ...ready().coverage, handoff: version('other') } })
  const road = atLanguage({ startVideo: refusalError(409), workspace: changed })
  await road.video.start()
  expect(messages.state.toast).toMatchObject({ text: '资产状态已变化，请重新确认资产', isFailure: true })
  expect(road.flow.stage).toBe('assets')
})

it('says that points are missing, and not that something is wrong with the assets', async () => {
  const road = atLanguage({ startVideo: refusalError(422, 'insufficient_available') })
  await road.video.start()
  expect(road.noteShortage).toHaveBeenCalled()
  // The shortage is reported through its own callback, and no toast may appear beside it.
  expect(told()).toBeUndefined()
})

it('can be started again when the phone was locked before the answer came', async () => {
  // The answer never comes, so only leaving the page can end the starting state. If that state
  // outlasted the pause, the second start would be ignored and just one request sent.
  const road = atLanguage({ startVideo: () => new Promise(() => undefined) })
  void road.video.start()
  await Promise.resolve()
  expect(road.video.isStarting()).toBe(true)
  road.core.leave()
  road.core.show()
  expect(road.video.isStarting()).toBe(false)
  void road.video.start()
  expect(road.sentTo('startVideo')).toHaveLength(2)
})

it('leaves the languages once the video has begun by itself, whoever has heard of it first', () => {
  const road = atLanguage({})
  road.advance.advanceByItself()
  expect(road.flow.stage).toBe('language')
  // The news arrives in the workspace without any start on this road, and the next look at it has
  // to be enough to move on.
  road.flow.workspace = decodePromoWorkspace(ready({ video_start: queued }))
  road.advance.advanceByItself()
  expect(road.flow.stage).toBe('generation')
})

it('begins a video that waits for the last assets', async () => {
  const capabilities = { asset_confirmation_snapshot: true, video_start_after_assets: true }
  const road = atLanguage({
    startVideoAfterAssets: { operation_key: 'start', language: 'cantonese', state: 'pending' },
  })
  // The assets are still open, so there is no handoff to name. The order is sent with the scope
  // digest instead, which says what set of assets it is meant for.
  road.flow.workspace = decodePromoWorkspace({ ...open(), capabilities })
  road.core.goTo('language', { isPreparingAssets: true })
  await road.video.start()
  expect(road.sentTo('startVideoAfterAssets')).toEqual([{ language: 'cantonese', scope_digest: digest('e') }])
  // The answer is written into the workspace as a pending request, and it is there that
  // isVideoRequested looks for it.
  expect(road.flow.workspace.video_start_request?.state).toBe('pending')
})
