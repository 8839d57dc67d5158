import { ref } from 'vue'
import { expect, it, vi } from 'vitest'
import { runPremiereLiveInteractionAction, type LiveInteractionController } from './live-interaction'

const controller: LiveInteractionController = {
  flower: async () => true,
  applause: async () => true,
  openViewerShare: () => undefined,
  shareOpen: ref(false),
}
const load = async () => controller
const fail = () => Promise.reject(new Error('offline'))

it.each([
  ['sends a flower', 'flower', load, true, true, 0],
  ['tells when there is nothing to share', 'share', load, true, false, 0],
  ['says that it could not load', 'flower', fail, true, false, 1],
  ['keeps quiet in a room that has moved on', 'flower', fail, false, false, 0],
  ['sends nothing from a room that has moved on', 'flower', load, false, false, 0],
] as const)('%s', async (_name, action, loadController, isCurrent, outcome, told) => {
  const showLoadFailure = vi.fn()
  const options = { action, loadController, isCurrent: () => isCurrent, showLoadFailure }
  expect(await runPremiereLiveInteractionAction(options)).toBe(outcome)
  expect(showLoadFailure).toHaveBeenCalledTimes(told)
})
