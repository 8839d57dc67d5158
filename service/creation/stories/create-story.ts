import { randomUUID } from 'node:crypto'
import type { Chat, CreationWorld } from '../creation-world'
import { storiesOf, type Story } from './story-world'
import { readTelling, titleOf } from './telling'

export function createStory(creation: CreationWorld, chat: Chat): Story {
  const { stories } = storiesOf(creation)
  const own = [...stories.values()].filter(({ ownerId }) => ownerId === chat.ownerId)
  const telling = readTelling(chat.messages)
  const story: Story = {
    ...{ storyId: randomUUID(), ownerId: chat.ownerId, chatId: chat.chatId, title: titleOf(telling) },
    ...{ createdAt: new Date().toISOString(), telling, remarks: {}, loop: null, project: null, notices: [] },
    ...{ answeredCommands: new Set(), answeredLoopCommands: new Set(), confirmedItems: new Set() },
    // Every second story is gone through summary by summary.
    ...{ isReviewed: own.length % 2 === 1, deliveries: [], currentDeliveryId: null },
  }
  stories.set(story.storyId, story)
  return story
}
