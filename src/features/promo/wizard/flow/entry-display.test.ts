import { expect, it, vi } from 'vitest'
import { createFlowDisplays } from './entry-display'
import { createFlowCore } from './flow-core'

type Parts = Parameters<typeof createFlowDisplays>[0]

it('shows the assets though they were read anew while the first ones were got ready', async () => {
  const core = createFlowCore()
  const { flow } = core
  const finish: (() => void)[] = []
  const preparation = {
    ...{ observe: vi.fn(), dispose: vi.fn(), prepare: async () => undefined, displaySnapshot: () => ({}) },
    prepareDisplay: () => new Promise<void>((done) => finish.push(done)),
    ...{ displayReady: () => true, displayFailed: () => false, displayPending: () => false },
  }
  const prop = { id: 'prop-1', itemRef: 'item-1', kind: 'prop', entityRef: 'prop-1' }
  const workbench = {
    ...{ cachedPreparedDisplay: () => null, markReadyDisplay: vi.fn(), rememberPreparedDisplay: vi.fn() },
  }
  const displays = createFlowDisplays({
    ...{ core, flow, requirements: () => [prop], current: () => prop, observed: () => ({}) },
    people: () => ({ hasFailed: () => false, isGenerating: () => false, preparePanels: vi.fn() }),
    createPreparation: () => preparation,
    ...{ areCharactersUnclear: () => false, areUsesRestored: () => true },
    ...{ isReading: () => false, isStageBusy: () => false, goToVideo: vi.fn() },
  } as unknown as Parts)
  Object.assign(flow, { isActive: true, stage: 'assets', workspace: { capabilities: {} }, workbench })
  displays.bind()

  void displays.prepare()
  core.beginEntry()
  await displays.prepare()
  finish.shift()?.()
  await vi.waitFor(() => expect(finish).toHaveLength(1))
  finish.shift()?.()
  await vi.waitFor(() => expect(flow.isPresented).toBe(true))
})
