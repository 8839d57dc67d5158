import { expect, it, vi } from 'vitest'
import { createFlowDisplays } from './entry-display'
import { createFlowCore } from './flow-core'

type Parts = Parameters<typeof createFlowDisplays>[0]

/** A production with one asset, whose pictures are there as soon as the test says so. */
function openDisplays(kind: 'prop' | 'character', people: object = {}) {
  const core = createFlowCore()
  const { flow } = core
  // Holds one resolver for each display that is being prepared, the oldest first. `shift` takes it
  // out, so a length of 1 afterwards means that another preparation has begun.
  const finish: (() => void)[] = []
  const preparation = {
    observe: vi.fn(),
    dispose: vi.fn(),
    prepare: async () => undefined,
    displaySnapshot: () => ({}),
    prepareDisplay: () => new Promise<void>((done) => finish.push(done)),
    displayReady: () => true,
    displayFailed: () => false,
    displayPending: () => false,
  }
  const asset = { id: 'asset', itemRef: 'item', kind, entityRef: 'asset' }
  const workbench = {
    cachedPreparedDisplay: () => null,
    markReadyDisplay: vi.fn(),
    rememberPreparedDisplay: vi.fn(),
  }
  const displays = createFlowDisplays({
    core,
    flow,
    requirements: () => [asset],
    current: () => asset,
    observed: () => ({}),
    people: () => ({ hasFailed: () => false, isGenerating: () => false, preparePanels: vi.fn(), ...people }),
    createPreparation: () => preparation,
    areCharactersUnclear: () => false,
    areUsesRestored: () => true,
    isReading: () => false,
    isStageBusy: () => false,
    goToVideo: vi.fn(),
  } as unknown as Parts)
  // The workbench has to be in the flow before `bind`, which makes no preparation without one.
  Object.assign(flow, { isActive: true, stage: 'assets', workspace: { capabilities: {} }, workbench })
  displays.bind()
  return { core, flow, displays, finish }
}

it('shows the assets though they were read anew while the first ones were got ready', async () => {
  const { core, flow, displays, finish } = openDisplays('prop')
  void displays.prepare()
  core.beginEntry()
  // This call returns at once and just leaves word that it was asked again.
  await displays.prepare()
  finish.shift()?.()
  await vi.waitFor(() => expect(finish).toHaveLength(1))
  finish.shift()?.()
  await vi.waitFor(() => expect(flow.isPresented).toBe(true))
})

it('takes it for no failure when another character is looked at by the time the first one is ready', async () => {
  const finish: (() => void)[] = []
  let prepared = 0
  // The entry is there after two preparations, so the first one ends unfinished and the second one
  // ready.
  const { flow, displays } = openDisplays('character', {
    hasEntry: () => prepared > 1,
    async prepareDisplay() {
      await new Promise<void>((done) => finish.push(done))
      prepared += 1
    },
  })
  void displays.prepare()
  await displays.prepare()
  finish.shift()?.()
  await vi.waitFor(() => expect(finish).toHaveLength(1))
  expect(displays.displays.hasFailed).toBe(false)
  finish.shift()?.()
  await vi.waitFor(() => expect(flow.isPresented).toBe(true))
})
