/*
 * Drives a first reading of the assets that fails with a 503, then lets the automatic retry lead
 * on to the video side, with fake timers in place of the wait. The error has to show before the
 * retry and be gone after it: when `place` moves past the assets it returns early, so that path
 * must clear the old failure itself.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { decodePromoCreation } from '../../creations/creation-record'
import { workspace } from '../../workbench/records/test-records'
import { decodePromoWorkspace, type PromoWorkspace } from '../../workbench/records/promo-workspace'
import { createFlowEntry } from './entry'
import { createFlowCore } from './flow-core'
import { creation } from '../../creations/test-creation'
import { createUsesCheck } from './uses-check'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('leaves no old failure over the assets when it leads past them at the second try', async () => {
  const core = createFlowCore()
  const { flow } = core
  const ignore = vi.fn()
  const confirming = { ...decodePromoWorkspace(workspace()), asset_confirmation_background_pending: true }
  // Taken in order: the first `read` gets the 503, the retry gets the workspace whose pending
  // confirmation sends `place` to `goToVideo`.
  const answers = [Promise.reject(Object.assign(new Error('down'), { status: 503 })), Promise.resolve(confirming)]
  const workbench = {
    pending: () => null,
    pendingAssetSnapshot: () => undefined,
    beginReadRound: () => ({}),
    // A null snapshot makes `readAll` fall back to `workspace()`, which hands out the two answers.
    entrySnapshot: async () => null,
    restoreUses: async () => undefined,
    workspace: () => answers.shift(),
  }
  const entry = createFlowEntry({
    core,
    flow,
    noteFailure: ignore,
    stopPolls: ignore,
    settled: ignore,
    refreshCharacterReview: ignore,
    uses: createUsesCheck({ core, flow, noteFailure: ignore, finishHandoff: async () => undefined }),
    people: () => ({ beginEntry: ignore }),
    isObjectBusy: () => false,
    mustShowAssets: () => false,
    wantedDisplay: () => undefined,
    bind: () => (flow.workbench = workbench as never),
    applyWorkspace: (next: PromoWorkspace) => void (flow.workspace = next),
    goToVideo: () => core.goTo('language'),
  } as unknown as Parameters<typeof createFlowEntry>[0])
  const assembly = { state: 'workbench_ready', issue_code: null, can_retry: false }
  flow.production = decodePromoCreation(creation({ assembly, requirements: { bindings: [] } }))
  // `read` returns at once while the flow isn't active.
  core.show()

  await entry.read()
  expect(flow.loadError).not.toBe('')
  await vi.advanceTimersByTimeAsync(5000)
  expect(flow).toMatchObject({ stage: 'language', loadError: '', workbenchError: '' })
})
