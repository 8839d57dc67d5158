import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { messages } from '@/platform/messages/message-state'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { createConversationRoom } from '../conversation/conversation-room'
import { createVisit } from '../visit/visit'
import { createTextTurns } from './text-turns'

let teller: CreationPhone
let page: EffectScope

beforeEach(async () => {
  teller = await openCreationPhone()
  page = effectScope()
})
afterEach(() => {
  page.stop()
  teller.close()
  vi.restoreAllMocks()
})

it.each([
  [false, '当前网络不可用，请检查连接后重试。'],
  [true, '暂时没连上，请稍后重试'],
])('says why a text could not be sent again (online: %s)', async (isOnline, text) => {
  const { room, turns } = page.run(() => {
    const visit = createVisit()
    const opened = createConversationRoom(visit)
    visit.activity.show()
    return { room: opened, turns: createTextTurns(visit, opened) }
  })!
  await room.restore()
  await room.switchChat()
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(isOnline)
  await teller.call('/dev/faults', { path: '/api/v1/creation/chats/*', does: 'drop-request' })
  expect(await turns.send('外婆在灯笼巷修伞。')).toBe(false)
  messages.hideToast()
  await turns.resend(room.conversation.messages.value.at(-1)?.status?.requestId ?? '')
  expect(messages.state.toast?.text).toBe(text)
})
