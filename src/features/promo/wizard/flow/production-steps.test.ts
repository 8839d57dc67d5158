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
  await steps.refresh({ isSilent: true })
  expect(read).toHaveBeenCalledTimes(1)
})
