import { expect, it, vi } from 'vitest'
import { createFlowCore } from './flow-core'
import type { PollFacts } from './next-poll'
import { createFlowPolling } from './polling'

const FILMING: PollFacts = {
  isActive: true,
  isLive: true,
  isBillingOpen: true,
  isTimedOut: false,
  delivery: 'awaiting-content',
  stage: 'generation',
  isVideoRequested: true,
  isPreparingAssets: false,
  isBatchUnheard: false,
  status: 'ready',
  hasError: false,
  isDrawing: false,
  mayCheckHandoff: false,
}

it('reads less often how far a video is while that fails, and as before once it works again', async () => {
  vi.useFakeTimers()
  const core = createFlowCore()
  core.show()
  let isDown = true
  const production = vi.fn(async () => void (core.flow.hasFailed = isDown))
  const polling = createFlowPolling({
    core,
    flow: core.flow,
    facts: () => FILMING,
    mustWait: () => false,
    tasks: { production, 'video-start': production, confirmation: production, assets: production },
    recoveryFacts: () => ({ isHeldUp: true, isAssetPending: false, isPreparationPending: false, isHandingOver: false }),
    recoveryTasks: { asset: production, preparation: production, handoff: production },
  })
  const countReads = async (minutes: number) => {
    production.mockClear()
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return production.mock.calls.length
  }
  polling.settled()
  await countReads(5)
  expect(await countReads(10)).toBe(10)
  isDown = false
  await countReads(1)
  expect(await countReads(10)).toBe(60)
  polling.stop()
  vi.useRealTimers()
})
