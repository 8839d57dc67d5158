/*
 * Checks two rules of createProductionSteps with hand-made parts: when a failed refresh still
 * reads the assets, and when the cost of a video counts as known. The parts hold just what each
 * path touches, hence the casts; a step that reaches for another part would throw.
 */
import { expect, it, vi } from 'vitest'
import { createFlowCore } from './flow-core'
import { createProductionSteps } from './production-steps'

it('reads the assets on the return to the app, though the production could not be read', async () => {
  const core = createFlowCore()
  const read = vi.fn()
  let isRestored = false
  const steps = createProductionSteps({
    core,
    entry: { read },
    uses: { isRestored: () => isRestored },
    production: { run: async () => 'failed' },
  } as unknown as Parameters<typeof createProductionSteps>[0])
  core.flow.isPresented = true

  await steps.refresh({ isSilent: true })
  expect(read).toHaveBeenCalledTimes(1)
  isRestored = true
  // The production fails again, but the assets are restored now, so nothing waits for them and the
  // count stays at one.
  await steps.refresh({ isSilent: true })
  expect(read).toHaveBeenCalledTimes(1)
})

it('tells no sum from before the video was begun', async () => {
  const core = createFlowCore()
  const { flow } = core
  const record = (settled_points: number) => ({ id: 'promo', point_billing: { settled_points } }) as never
  let answer = (): void => {}
  const steps = createProductionSteps({
    core,
    workspace: { reload: async () => true },
    production: { run: () => new Promise<void>((resolve) => (answer = resolve)) },
  } as unknown as Parameters<typeof createProductionSteps>[0])
  core.goTo('generation')
  flow.production = record(40)
  const read = steps.noteVideoStart()
  expect(steps.isCostKnown()).toBe(false)
  // isCostKnown compares records by identity, not by points. A new object is what makes the sum
  // known.
  flow.production = record(640)
  answer()
  await read
  expect(steps.isCostKnown()).toBe(true)
})
