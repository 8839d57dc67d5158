import { expect, it, onTestFinished } from 'vitest'
import { watch } from 'vue'
import { openCreationPhone } from '../../../../../tests/support/creation-phone'
import { createTellingPage } from '../../../../../tests/support/telling-page'

it('keeps a talk in sight that was chosen from the list, while its teller comes back and it is read again', async () => {
  const teller = await openCreationPhone('talk')
  const { chatId } = await teller.call('/api/v1/creation/chats', { operation: 'new', conversationId: 'other' })
  await teller.say(String(chatId), '我想讲讲我外婆。')
  const page = createTellingPage('linwan')
  onTestFinished(() => {
    page.close()
    teller.close()
  })
  await page.arrive()
  const { room } = page
  await page.switchChat(room.conversation.currentChatId.value === chatId ? 'chat-grandma-2' : String(chatId))
  expect(room.phase.value).toBe('ready')
  const phases: string[] = []
  watch(room.phase, (phase) => phases.push(phase), { flush: 'sync' })
  await page.comeBack()
  expect(phases).toEqual([])
})
