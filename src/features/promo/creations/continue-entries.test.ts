/*
 * Checks, under fake timers, how the entries choose what to do with existing productions, and how
 * the selection keeps asking about one of them. The helpers build a loaded state from rows and
 * replace the collection and the callbacks with mocks, so a test steers the answers and counts the
 * calls.
 */
import { effectScope, shallowRef } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { emptyPromoCreations } from './creations-state'
import type { PromoProductionRow, PromoProgress } from './production-row'
import { productionRow as row } from './test-productions'
import { usePromoContinueEntries } from './use-continue-entries'
import { usePromoProductionSelection } from './use-production-selection'

// The five-second rhythm can then be stepped by the millisecond, without real waiting.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const stateOf = (...items: PromoProductionRow[]) => ({
  ...emptyPromoCreations('owner'),
  productions: { items, loaded: true, loading: false, error: '' },
})

/**
 * By default loading succeeds and a progress read brings nothing; a test overrides single answers.
 */
function openEntries(...items: PromoProductionRow[]) {
  const state = shallowRef(stateOf(...items))
  const calls = { resume: vi.fn(), openProgress: vi.fn(), notify: vi.fn() }
  const collection = {
    load: vi.fn(() => Promise.resolve(true)),
    refreshProgress: vi.fn(() => Promise.resolve(undefined)),
  }
  return { state, calls, collection, ...usePromoContinueEntries({ state, collection, canOpen: () => true, ...calls }) }
}

// The first two cases share their first row, so the stage of the second decides between progress
// and continue.
it.each([
  [['assets_ready', 'generating'], 'progress'],
  [['assets_ready', 'unknown'], 'continue'],
  [['unknown'], 'check'],
] as const)('goes on with the production of %j that is furthest', (stages, kind) => {
  const { entries } = openEntries(...stages.map((stage, index) => row(`p${index}`, stage)))
  expect(entries.value.get('work')?.kind).toBe(kind)
})

it('starts something new only when it is certain that there is nothing', async () => {
  const { state, calls, collection, open } = openEntries()
  const startNew = vi.fn()
  // Only the first load fails. The second open gets the default true with an empty list, and so
  // may start something new.
  collection.load.mockResolvedValueOnce(false)
  await open('work', startNew)
  expect(calls.notify).toHaveBeenCalledWith('暂时无法确认宣发状态，请重试')
  await open('work', startNew)
  expect(startNew).toHaveBeenCalledTimes(1)
  state.value = stateOf(row('p', 'unknown'))
  await open('work', startNew)
  expect(collection.refreshProgress).toHaveBeenCalledWith('p')
  // The unknown production is asked about, but the answer is undefined: startNew stays at one
  // call, and a second message is sent.
  expect([startNew.mock.calls.length, calls.notify.mock.calls.length]).toEqual([1, 2])
})

it('asks every five seconds about the production that is looked at, and tells when it is there', async () => {
  const state = shallowRef(stateOf(row('p', 'generating')))
  const answers: PromoProgress[] = [{ stage: 'generating' }, { stage: 'delivered', assetId: 'video' }]
  const refresh = vi.fn(() => Promise.resolve(answers.shift()))
  const onDelivered = vi.fn()
  // The composable runs outside a component, so the scope owns its effects and stop ends them.
  const scope = effectScope()
  const selection = scope.run(() => usePromoProductionSelection(() => state.value, refresh, onDelivered))!
  selection.open(row('p'))
  await vi.advanceTimersByTimeAsync(4999)
  // One call after 4999 ms means that opening asks at once; the next millisecond brings the second
  // answer, delivered.
  expect([refresh.mock.calls.length, selection.checking.value]).toEqual([1, false])
  await vi.advanceTimersByTimeAsync(1)
  expect(onDelivered).toHaveBeenCalledTimes(1)
  state.value = stateOf()
  expect(selection.row.value).toBeNull()
  // Four more intervals pass without a third call.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(refresh).toHaveBeenCalledTimes(2)
  scope.stop()
})
