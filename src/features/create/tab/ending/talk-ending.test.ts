import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { openCreationPhone } from '../../../../../tests/support/creation-phone'
import { readReplyStreams } from '../../../../../tests/support/reply-streams'
import { createTellingPage } from '../../../../../tests/support/telling-page'
import { createConversationSnapshotCache } from '../conversation/conversation-snapshots'
import { useWritingView } from '../writing/writing-view'
import { createTalkEnding } from './talk-ending'

it('keeps each reply for the next start as soon as it is whole, also the first one of a new talk', async () => {
  const teller = await openCreationPhone('buttons', 'chujian')
  const stopReading = readReplyStreams()
  const page = createTellingPage('chujian')
  const { room, story, writing, turns } = page
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    page.close()
    stopReading()
    teller.close()
  })
  scope.run(() =>
    createTalkEnding(room, {
      focus: story.focusView,
      story: story.view,
      writing: useWritingView(writing, room),
      addLines: (rows) => rows,
    }),
  )
  await page.arrive()
  await turns.send('我想讲讲我外婆，她在灯笼巷修伞。')
  const { principalUserId, publicChatId, messages } = room.conversation
  await vi.waitFor(() => expect(messages.value.at(-1)).toMatchObject({ role: 'assistant', showThinking: false }))
  const place = { ownerId: principalUserId.value, chatId: publicChatId.value ?? '' }
  await vi.waitFor(async () => {
    const { items } = await createConversationSnapshotCache().read(place)
    expect(items.at(-1)?.content).toBe(messages.value.at(-1)?.content)
  })
})
