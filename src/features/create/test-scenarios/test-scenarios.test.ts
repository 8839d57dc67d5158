/*
 * Drives the batches and the routed chat against a test phone that is opened afresh for each test.
 * The first three tests use `useScenarioBatches` in an effect scope, as a page would, and the last
 * one calls the chat's proxy directly. Tests that go on to act wait for `isBusy` to fall first,
 * because an action started while another runs is dropped without a word.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { readScenarioSelection, saveScenarioSelection } from './scenario-selection'
import { createCreationChatApi } from '../chat/api/create-creation-chat-api'
import { createTestScenarioState, createScenarioRoutedChatApi } from './test-scenario-state'
import { useScenarioBatches } from './use-scenario-batches'

const ROOT = '/api/v1/creation/test-scenarios'

let tester: CreationPhone
let page: EffectScope | undefined

/**
 * Stopping the earlier scope ends its watchers before a new page starts. `run` gives undefined
 * only for a stopped scope, hence the assertion.
 */
function openTestPage() {
  page?.stop()
  page = effectScope()
  const scenarios = page.run(useScenarioBatches)!
  scenarios.show()
  return scenarios
}

beforeEach(async () => {
  tester = await openCreationPhone()
})
// The page stops before its phone closes, and real timers come back even if a test failed after
// faking them.
afterEach(() => {
  page?.stop()
  tester.close()
  vi.useRealTimers()
})

it('makes one batch although the first answer was lost, and another one of another kind', async () => {
  const scenarios = openTestPage()
  await vi.waitFor(() => expect(scenarios.isBusy.value).toBe(false))
  // The first order fails at the client, so nothing is listed. The second try sends the same
  // request id, and one batch is the result, not two.
  await tester.call('/dev/faults', { path: ROOT, does: 'drop-answer', times: 1 })
  await scenarios.create('success')
  expect(scenarios.batches.value).toEqual([])
  await scenarios.create('success')
  expect(scenarios.batches.value).toHaveLength(1)
  expect(readScenarioSelection()?.batchId).toBe(scenarios.batches.value[0]?.batchId)
  await scenarios.create('fail_once')
  expect(scenarios.batches.value.map(({ scenario }) => scenario)).toEqual(['fail_once', 'success'])
})

it('follows a story until it is written, and asks for nothing once the page is left', async () => {
  const scenarios = openTestPage()
  await vi.waitFor(() => expect(scenarios.isBusy.value).toBe(false))
  await tester.call('/dev/interviewer', { pace: 0.1 })
  await scenarios.create('fail_once')
  const { batchId } = scenarios.batches.value[0]!
  const phase = () => scenarios.batches.value[0]?.phase
  // The same batch is generated twice: a "fail_once" batch ends as failed at first and as done the
  // second time.
  for (const end of ['failed', 'done']) {
    await scenarios.generate(batchId)
    expect(phase()).toBe('running')
    await vi.waitFor(() => expect(phase()).toBe(end))
  }
  const countAsked = tester.sent.length
  vi.useFakeTimers()
  // Ten seconds span five polling pauses of 2000 ms. Leaving keeps both the list and the
  // permission; only `refuse` empties the owner and so takes the permission away.
  scenarios.leave()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(tester.sent).toHaveLength(countAsked)
  expect([scenarios.isAllowed.value, phase()]).toEqual([true, 'done'])
  scenarios.refuse()
  expect(scenarios.isAllowed.value).toBe(false)
})

it('selects a batch no longer that the server has forgotten', async () => {
  // Saved under the signed-in person's id, since `show` passes over a selection of somebody else.
  // It is visible before the list arrives, and goes from the page and the storage once the list
  // lacks it.
  saveScenarioSelection({ ownerId: String((await tester.call('/api/v1/auth/me')).userId), batchId: 'scenario-gone' })
  const scenarios = openTestPage()
  expect(scenarios.selectedId.value).toBe('scenario-gone')
  await vi.waitFor(() => expect(scenarios.isBusy.value).toBe(false))
  expect([scenarios.selectedId.value, readScenarioSelection()]).toEqual(['', null])
})

it('lets nothing be said or changed while a test batch takes the place of the chat', async () => {
  // A state of its own keeps this test away from the one that the module shares.
  const state = createTestScenarioState()
  const api = createScenarioRoutedChatApi(createCreationChatApi(), state)
  expect(api.markAssetPresentationRendered).toBeDefined()
  state.setBlocked('linwan', 'scenario-1')
  // Emptied here so that the last check counts just the requests made while the batch is in place.
  tester.sent.length = 0
  const turn = { chatId: 'c', text: '你好', clientRequestId: 'r' }
  const command = { storyId: 'scenario-1', command: {} as never }
  await expect(api.startStream(turn)).rejects.toThrow('scenario_chat_disabled')
  await expect(api.runCreationCommand(command)).rejects.toThrow('scenario_creation_disabled')
  // The scenario chat has no `listChats`, so the refusal comes from the proxy.
  // `markAssetPresentationRendered` is handed through as it is, and its absence shows as
  // undefined.
  await expect(api.listChats({ limit: 20 })).rejects.toThrow('scenario_read_only')
  await expect(api.generateStory({ storyId: 'another' })).rejects.toThrow('scenario_story_mismatch')
  expect(api.markAssetPresentationRendered).toBeUndefined()
  expect(tester.sent).toEqual([])
})
