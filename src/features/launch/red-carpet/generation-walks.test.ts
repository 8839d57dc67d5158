// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { openRedCarpet } from '../../../../tests/support/red-carpet-service'
import { createRedCarpetGenerationController } from './generation'
import type { RedCarpetGenerationState, RedCarpetPhotoPick } from './generation-state'
import { redCarpetClient } from './red-carpet-client'

// Only Date and the two timeout functions are faked, so promises still resolve by themselves while
// the clock moves just when the walk advances it.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: Date.parse('2026-12-24T12:00:00Z') })
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

const PHOTO: RedCarpetPhotoPick = {
  kind: 'selected',
  source: 'album',
  filePath: 'blob:photo',
  width: 800,
  height: 1000,
  sizeBytes: 6,
  format: 'jpeg',
}

/** A viewer whose calls get lost on the way there or back, or come late, until the network is well. */
async function openCarpet(chance: Chance) {
  const network = { isWell: false }
  // Once the network is well this is false without drawing a chance, so from then on no call is
  // lost or late and a walk can come to its end.
  const isLost = (share: number): boolean => !network.isWell && chance.isIn(share)
  const service = await openRedCarpet(async (_, send) => {
    // Lost on the way there: the service never sees the call. The throw after `send` is the harder
    // case, since the service has acted and the viewer can't tell the two apart.
    if (isLost(0.2)) throw new TypeError('lost')
    await pause(isLost(0.2) ? 5000 : 60)
    const answer = await send()
    if (isLost(0.2)) throw new TypeError('lost')
    return answer
  })
  const picker = {
    async pick(): Promise<RedCarpetPhotoPick> {
      await pause(1500)
      // About one pick in five comes back cancelled while the network is bad, so the phase from
      // before the pick has to return.
      return isLost(0.2) ? { kind: 'cancelled' } : PHOTO
    },
    cancel: () => undefined,
    dispose: () => undefined,
  }
  const enter = () =>
    createRedCarpetGenerationController({
      api: redCarpetClient,
      picker,
      key: randomUUID,
      context: () => service.context,
      owner: () => getConsumerSession().getAccessToken() ?? '',
      publish: () => undefined,
    })
  return { ...service, network, enter }
}

it.each(seedsOr([1, 2, 3, 4, 5, 6]))(
  'gives a viewer their photos, and orders none that nobody pressed for (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const { sent, jobs, network, enter, settle } = await openCarpet(chance)
    const faults: string[] = []
    let controller = enter()
    let presses = 0
    // Moves along with the clock as long as the phase is not `unknown`. If it last moved at 10, a
    // look at 18.5 gives 8.5, which is over 8, and the viewer begins again.
    let unknownSince = 0
    let hasBegunAgain = false
    let before: RedCarpetGenerationState = controller.getState()
    void controller.loadCapability()

    const beginAgain = async (): Promise<void> => {
      // Only a reset that went through may empty the state; after a false one, photos that vanish
      // still count as a fault.
      if (await controller.reset()) hasBegunAgain = true
    }
    /** What somebody does who wants photos. */
    function goOn({ phase, consent }: RedCarpetGenerationState, second: number): void {
      if (phase !== 'unknown') unknownSince = second
      if (phase === 'idle' && !consent) controller.setConsent(true)
      else if (phase === 'idle') void controller.pick('album')
      else if (phase === 'selected' || phase === 'failed') {
        presses += 1
        void controller.start()
        // A double tap is not counted in `presses`, so a second order from it could break the
        // limits checked at the end.
        if (chance.isIn(0.3)) void controller.start()
      } else if (phase === 'cancelled' || second - unknownSince > 8) void beginAgain()
    }

    let second = 0
    for (; second < 150; second += 0.5) {
      // Trouble lasts for the first 60 seconds, which leaves up to 90 of the 150 to reach finished
      // photos.
      network.isWell = second > 60
      const state = controller.getState()
      if (!hasBegunAgain) {
        if (before.phase === 'succeeded' && state.phase !== 'succeeded') faults.push('photos vanished')
        if (before.photo && !state.photo) faults.push('the chosen photo vanished')
      }
      hasBegunAgain = false
      if (network.isWell && state.phase === 'succeeded') break
      if (chance.isIn(0.5)) goOn(state, second)
      if (!network.isWell && chance.isIn(0.03)) {
        controller.setVisible(false)
        await vi.advanceTimersByTimeAsync(3000)
        controller.setVisible(true)
      }
      if (!network.isWell && chance.isIn(0.02)) void beginAgain()
      if (!network.isWell && chance.isIn(0.01)) {
        controller.dispose()
        // The walk goes on with an empty controller, as after a new visit, while the service keeps
        // the jobs it has.
        controller = enter()
        void controller.loadCapability()
      }
      // Read after this round's actions, so the empty state of a new controller is not taken for a
      // loss.
      before = controller.getState()
      await settle()
      await vi.advanceTimersByTimeAsync(500)
      await settle()
    }
    expect(faults).toEqual([])
    expect(controller.getState()).toMatchObject({ phase: 'succeeded', job: { outputs: [{}, {}, {}] } })
    // A press may bring no job, as when its order is lost on the way, so this is a limit and not
    // an equality.
    expect(jobs.length).toBeLessThanOrEqual(presses)
    expect(sent.filter((call) => call === 'POST jobs').length).toBeLessThanOrEqual(presses)
    controller.dispose()
    await settle()
  },
)
