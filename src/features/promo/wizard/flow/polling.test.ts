/*
 * Counts how often a flow is read over spans of faked time, to pin how polling slows down while
 * reads fail and speeds up again. openPolling gives createFlowPolling fixed facts and the same
 * mock for every task, so what a read leaves in flow.hasFailed is what changes the pace. Each test
 * arms the timers with settled(), lets the pace settle and then measures ten minutes.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createFlowCore, type FlowRecord } from './flow-core'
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

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function openPolling(facts: PollFacts, read: (flow: FlowRecord) => void) {
  const core = createFlowCore()
  core.show()
  const task = vi.fn(async () => read(core.flow))
  const polling = createFlowPolling({
    core,
    flow: core.flow,
    facts: () => facts,
    mustWait: () => false,
    tasks: { production: task, 'video-start': task, confirmation: task, assets: task },
    recoveryFacts: () => ({ isHeldUp: true, isAssetPending: false, isPreparationPending: false, isHandingOver: false }),
    recoveryTasks: { asset: task, preparation: task, handoff: task },
  })
  async function countReads(minutes: number): Promise<number> {
    task.mockClear()
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return task.mock.calls.length
  }
  return { flow: core.flow, polling, countReads }
}

it('reads less often how far a video is while that fails, and as before once it works again', async () => {
  let isDown = true
  const { polling, countReads } = openPolling(FILMING, (flow) => void (flow.hasFailed = isDown))
  polling.settled()
  await countReads(5)
  // The pause doubles from ten seconds after each failed read: 10, 20, 40, then 60 instead of 80
  // because of the cap. Ten minutes at the cap hold ten reads.
  expect(await countReads(10)).toBe(10)
  isDown = false
  await countReads(1)
  expect(await countReads(10)).toBe(60)
  polling.stop()
})

it('looks as often as ever whether a video has begun after its production could not be read once', async () => {
  const { flow, polling, countReads } = openPolling(
    { ...FILMING, delivery: undefined, stage: 'language' },
    () => undefined,
  )
  flow.hasFailed = true
  polling.settled()
  await countReads(5)
  // Only a production read lets failures add up. This poll is for another task, so the flag left
  // standing doesn't stretch its five-second pause: 600 / 5 = 120.
  expect(await countReads(10)).toBe(120)
  polling.stop()
})
