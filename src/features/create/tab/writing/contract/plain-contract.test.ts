/*
 * Runs the plain contract inside an effect scope with a hand-made story, and checks its hint and
 * its card. Fake timers let the long wait for an assessment pass at once. Stopping the scope at
 * the end of a test also stops the watchers made in it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { decodeCreationProject } from '../../../project/creation-project'
import { createPlainContract } from './plain-contract'

const CHECKING = '正在核对素材，稍后这里会出现确认卡。'
const STALLED = '这次没能完成素材核对，可以稍后再试一次。'

const confirmed = { status: 'confirmed', confirmed: { id: 'r', hash: 'h', content: {} } }
const STAGES = ['direction', 'background', 'characters', 'method', 'outline']
/**
 * Gives a new object at each call, so assigning the result to a shallowRef triggers it even though
 * the content is equal.
 */
const readProject = () =>
  decodeCreationProject({
    storyId: 's',
    assetFlow: 'five_assets',
    version: 3,
    assets: Object.fromEntries(STAGES.map((stage) => [stage, confirmed])),
    readiness: { ready: false, blockers: ['readiness_not_assessed'], materialHash: '' },
  })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('waits a minute and a half for an assessment, and anew once something else has been done', async () => {
  const project = shallowRef(readProject())
  // Behaves like a real read by replacing the project, which stays unassessed. The wait must not
  // start anew because of these replacements, or it would never end.
  const refresh = vi.fn(async () => Boolean((project.value = readProject())))
  const page = effectScope()
  const contract = page.run(() =>
    createPlainContract({ storyId: () => 's', ownerId: () => 'u', isActive: () => true } as never, {
      story: { project, refresh, hasOpenCommand: shallowRef(false) } as never,
      isGenerated: () => false,
      isBeingWritten: () => false,
      isUnheard: () => false,
    }),
  )!
  await vi.advanceTimersByTimeAsync(89_000)
  expect(contract.hint.value).toBe(CHECKING)
  await vi.advanceTimersByTimeAsync(60_000)
  // The clock stands at 149 seconds. Thirty reads in a wait of 90 seconds make one every 3
  // seconds, and none was added in the 59 seconds after that.
  expect([contract.hint.value, refresh.mock.calls.length]).toEqual([STALLED, 30])
  // Replaced from outside and not by a read of the contract, which starts a new wait: 6 more
  // seconds bring 2 more reads, 32 in all.
  project.value = readProject()
  expect(contract.hint.value).toBe(CHECKING)
  await vi.advanceTimersByTimeAsync(6000)
  expect(refresh).toHaveBeenCalledTimes(32)
  page.stop()
})

it('takes no yes until the step before it has ended', () => {
  const readiness = { ready: true, blockers: [], materialHash: 'm' }
  const project = shallowRef({ ...readProject(), readiness })
  // The project is ready from the start, so the busy story alone is what disables the yes.
  const isBusy = shallowRef(true)
  const page = effectScope()
  const contract = page.run(() =>
    createPlainContract({ storyId: () => 's', ownerId: () => 'u', isActive: () => true } as never, {
      story: { project, isBusy, hasOpenCommand: shallowRef(false) } as never,
      isGenerated: () => false,
      isBeingWritten: () => false,
      isUnheard: () => false,
    }),
  )!
  expect(contract.card.value?.confirmDisabled).toBe(true)
  isBusy.value = false
  expect(contract.card.value?.confirmDisabled).not.toBe(true)
  expect(contract.card.value).not.toBeNull()
  page.stop()
})
