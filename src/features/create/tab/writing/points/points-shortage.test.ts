import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope, nextTick, shallowRef } from 'vue'
import { notifyPointsArrived } from '@/features/wallet/points-arrived'
import { steadyStorage } from '@/platform/steady-storage'
import { findPointsContinuation } from '../../../billing/points-continuation'
import { createPointsShortage, type RefusedVoice } from './points-shortage'

let page: EffectScope
beforeEach(() => void (page = effectScope()))
afterEach(() => page.stop())

it('asks somebody who buys no points once in a visit, and again when they try once more or have some', async () => {
  const voices = shallowRef<readonly RefusedVoice[]>([])
  let pageEpoch = 1
  const scope = { isActive: () => true, ownerId: () => 'owner', chatId: () => 'chat', context: () => ({ pageEpoch }) }
  const conversation = { pointsRequirement: shallowRef(null), clearPointsRequirement: () => undefined }
  const shortage = page.run(() => createPointsShortage(scope as never, { conversation } as never, () => voices.value))!
  let count = 0
  // The default is worked out at each call, and the growing count makes each refusal later than
  // the one before, even within the same millisecond.
  async function refuse(voiceMessageId: string, updatedAt = Date.now() + (count += 1)): Promise<boolean> {
    voices.value = [{ requestId: voiceMessageId, voiceMessageId, updatedAt }]
    await nextTick()
    return shortage.shortfall.value !== null
  }

  // Dated a second before the shortage was created, so it counts as old and asks nothing.
  expect(await refuse('before the restart', Date.now() - 1000)).toBe(false)
  expect(await refuse('first')).toBe(true)
  expect(shortage.shortfall.value).toEqual({ requiredPoints: 0, comparison: 'gt' })
  shortage.decline()
  // After a decline another message stays silent, but the same one refused again with a later time
  // counts as a new try.
  expect(await refuse('second')).toBe(false)
  expect(await refuse('second')).toBe(true)
  shortage.decline()
  notifyPointsArrived()
  expect(await refuse('third')).toBe(true)
  shortage.decline()
  expect(await refuse('fourth')).toBe(false)
  // A new epoch stands for a new visit: the decline that silenced the fourth message no longer
  // holds for the fifth.
  pageEpoch += 1
  expect(await refuse('fifth')).toBe(true)
})

it('begins a story for a day after its teller went to buy points, however long ago they were told', async () => {
  // Fakes the clock alone, so hours can pass at once while timers stay real.
  vi.useFakeTimers({ toFake: ['Date'] })
  const letHoursPass = (hours: number) => vi.setSystemTime(Date.now() + hours * 3_600_000)
  const isWaiting = () => findPointsContinuation(steadyStorage, 'owner', { kind: 'background-start' }) !== null
  const scope = { isActive: () => true, ownerId: () => 'owner', chatId: () => 'chat', context: () => ({}) }
  const conversation = { pointsRequirement: shallowRef<unknown>(null), isInTalk: () => true }
  const shortage = page.run(() => createPointsShortage(scope as never, { conversation } as never))!
  const requirement = { mode: 'background', startIntentId: 'intent' }
  conversation.pointsRequirement.value = { requirement, requestId: 'refused' }
  await nextTick()
  // The day counts from the purchase and not from the refusal: 50 + 23 = 73 hours after the
  // refusal the step still waits, and 23 + 2 = 25 hours after the purchase it is gone.
  letHoursPass(50)
  shortage.purchase()
  letHoursPass(23)
  expect(isWaiting()).toBe(true)
  letHoursPass(2)
  expect(isWaiting()).toBe(false)
  vi.useRealTimers()
})
