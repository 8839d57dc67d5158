import { expect, it } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import { createPointsShortage, type RefusedVoice } from './points-shortage'

it('says once that a spoken message lacks points, and nothing of one that was refused before a restart', async () => {
  const voices = shallowRef<RefusedVoice[]>([])
  const scope = { isActive: () => true, ownerId: () => 'owner', chatId: () => 'chat' }
  const conversation = { pointsRequirement: shallowRef(null) }
  const shortage = createPointsShortage(scope as never, { conversation } as never, () => voices.value)
  const earlier = { requestId: 'a', voiceMessageId: 'a', updatedAt: Date.now() - 1000 }
  voices.value = [earlier]
  await nextTick()
  expect(shortage.shortfall.value).toBeNull()
  const refused = { requestId: 'b', voiceMessageId: 'b', updatedAt: Date.now() + 1000 }
  voices.value = [earlier, refused]
  await nextTick()
  expect(shortage.shortfall.value).toEqual({ requiredPoints: 0, comparison: 'gt' })
  shortage.close()
  voices.value = [earlier, { ...refused }]
  await nextTick()
  expect(shortage.shortfall.value).toBeNull()
})
