import { afterEach, expect, it } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { notifyPointsArrived } from '@/features/wallet/points-arrived'
import { createPointsShortage, type RefusedVoice } from './points-shortage'

const page = effectScope()
afterEach(() => page.stop())

it('asks somebody who buys no points once in a visit, and again when they try once more or have some', async () => {
  const voices = shallowRef<readonly RefusedVoice[]>([])
  let pageEpoch = 1
  const scope = { isActive: () => true, ownerId: () => 'owner', chatId: () => 'chat', context: () => ({ pageEpoch }) }
  const conversation = { pointsRequirement: shallowRef(null) }
  const shortage = page.run(() => createPointsShortage(scope as never, { conversation } as never, () => voices.value))!
  let count = 0
  async function refuse(voiceMessageId: string, updatedAt = Date.now() + (count += 1)): Promise<boolean> {
    voices.value = [{ requestId: voiceMessageId, voiceMessageId, updatedAt }]
    await nextTick()
    return shortage.shortfall.value !== null
  }

  expect(await refuse('before the restart', Date.now() - 1000)).toBe(false)
  expect(await refuse('first')).toBe(true)
  expect(shortage.shortfall.value).toEqual({ requiredPoints: 0, comparison: 'gt' })
  shortage.decline()
  expect(await refuse('second')).toBe(false)
  expect(await refuse('second')).toBe(true)
  shortage.decline()
  notifyPointsArrived()
  expect(await refuse('third')).toBe(true)
  shortage.decline()
  expect(await refuse('fourth')).toBe(false)
  pageEpoch += 1
  expect(await refuse('fifth')).toBe(true)
})
