/*
 * Tests the flower, applause and share actions against a pretend room whose clock, generation and
 * server answers the test controls. The last table covers the step before, where the controller
 * itself may fail to load or arrive too late.
 */
import { ref } from 'vue'
import { expect, it, vi } from 'vitest'
import { buildPublicShareUrl } from '@/lib/share-url'
import type { LiveCommand, LiveCommandResult } from './live-commands'
import { createPremiereLiveInteractionController, runPremiereLiveInteractionAction } from './live-interaction'

/**
 * The controller reads `room` through functions, so a test can move time or leave the room simply
 * by changing its fields. Toasts and commands are collected there too.
 */
function openController(answer: () => LiveCommandResult | Promise<LiveCommandResult>) {
  const room = { nowMs: 0, generation: 1, toasts: [] as string[], sent: [] as LiveCommand[] }
  const shareUrl = ref('')
  const controller = createPremiereLiveInteractionController({
    getPremiereId: () => 'p1',
    shareUrl,
    async submitPremiereLiveCommand(command) {
      room.sent.push(command)
      return answer()
    },
    showToast: (text) => room.toasts.push(text),
    now: () => room.nowMs,
    getLifecycleGeneration: () => room.generation,
    buildPublicShareUrl: (path, query) => buildPublicShareUrl(path, query, 'https://tavlo.test'),
  })
  return { room, shareUrl, controller }
}

const taken: LiveCommandResult = { ok: true, data: { eventId: 'e', kind: 'premiere.flower', sequence: 1 } }
const lost: LiveCommandResult = { ok: false, kind: 'network', message: '' }

it('shows an effect for each flower that arrived, and says which one did not', async () => {
  const answers = [taken, lost]
  const { room, controller } = openController(() => answers.shift() ?? taken)
  expect([await controller.flower(), await controller.flower()]).toEqual([true, false])
  expect(controller.flowerEffectRevision.value).toBe(1)
  expect(room.toasts).toEqual(['献花失败，请稍后重试'])
})

it('keeps quiet about a flower once its room was left', async () => {
  const { room, controller } = openController(() => {
    // The generation changes while the command is under way, as if the room were left before the
    // answer came.
    room.generation += 1
    return lost
  })
  expect(await controller.flower()).toBe(false)
  expect(room.toasts).toEqual([])
})

it('applauds once in two seconds, also when it failed', async () => {
  const { room, controller } = openController(() => lost)
  // The call at 1500 is refused, being less than 2000 after the first. The one at 2100 goes out,
  // which shows that a refused call does not restart the wait.
  for (const nowMs of [0, 1500, 2100]) {
    room.nowMs = nowMs
    await controller.applause()
  }
  expect(room.sent).toHaveLength(2)
})

it('opens the share panel with a link to the public live share', () => {
  const { shareUrl, controller } = openController(() => taken)
  controller.openViewerShare()
  expect(controller.shareOpen.value).toBe(true)
  expect(shareUrl.value).toBe('https://tavlo.test/pages/h5/premiere-live-share?premiereId=p1')
})

const { controller: ready } = openController(() => taken)
const load = async () => ready
/**
 * A function, so that the rejected promise first exists when a case asks for it.
 */
const fail = () => Promise.reject(new Error('offline'))

// The columns are the name, how loading ends, whether the room is still current, the expected
// result and how often a load failure is shown.
it.each([
  ['sends a flower', load, true, true, 0],
  ['says that it could not load', fail, true, false, 1],
  ['keeps quiet in a room that has moved on', fail, false, false, 0],
  ['sends nothing from a room that has moved on', load, false, false, 0],
] as const)('%s', async (_name, loadController, isCurrent, outcome, told) => {
  const showLoadFailure = vi.fn()
  const request = { action: 'flower', loadController, isCurrent: () => isCurrent, showLoadFailure } as const
  expect(await runPremiereLiveInteractionAction(request)).toBe(outcome)
  expect(showLoadFailure).toHaveBeenCalledTimes(told)
})
