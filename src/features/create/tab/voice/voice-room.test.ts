import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { openCreationPhone } from '../../../../../tests/support/creation-phone'
import { putVoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-records'
import { createConversationRoom } from '../conversation/conversation-room'
import { createOneAtATime } from '../story/one-at-a-time'
import { createTextTurns } from '../turns/text-turns'
import { createVisit } from '../visit/visit'
import { createSpokenTurns } from './spoken-turns'
import { createVoiceRoom } from './voice-room'

it('holds nobody up any more with what belongs to earlier words, once a told story is sent again', async () => {
  const phone = await openCreationPhone()
  const page = effectScope()
  await page.run(async () => {
    const visit = createVisit()
    const room = createConversationRoom(visit)
    const { conversation } = room
    const work = createOneAtATime()
    const turns = createTextTurns(visit, room)
    const voice = createVoiceRoom(visit, room, { spoken: createSpokenTurns(), turns, onTurn: work.releaseStale })
    visit.activity.show()
    await room.restore()
    const chatId = conversation.currentChatId.value ?? ''
    putVoiceOutboxEntry(conversation.principalUserId.value, {
      clientRequestId: 'r1',
      voiceMessageId: 'v1',
      chatId,
      stage: 'failed',
      failureCode: 'network_error',
      filePath: '/own/v1.wav',
      filename: 'v1.wav',
      mimeType: 'audio/wav',
      durationMs: 1200,
      recordedAt: Date.now(),
      updatedAt: Date.now(),
      attempts: 1,
    })
    const token = conversation.beginInputIntent()
    work.begin(() => conversation.isInputIntentCurrent(token))
    void voice.sending.retryVoice('v1')
    await vi.waitFor(() => expect(work.isBusy.value).toBe(false))
  })
  page.stop()
  phone.close()
})
