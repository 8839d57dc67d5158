import { randomUUID } from 'node:crypto'
import type { Chat, CreationWorld } from '../creation-world'
import { hashOf, storiesOf, type Story } from './story-world'
import { readTelling, titleOf, type Telling } from './telling'

/** A story of which nothing is known yet but what was told. */
export const newStory = ({ ownerId, chatId }: Pick<Chat, 'ownerId' | 'chatId'>, telling: Telling): Story => ({
  storyId: randomUUID(),
  ownerId,
  chatId,
  title: titleOf(telling),
  createdAt: new Date().toISOString(),
  telling,
  remarks: {},
  loop: null,
  project: null,
  notices: [],
  answeredCommands: new Set(),
  answeredLoopCommands: new Set(),
  confirmedItems: new Set(),
  saidSummaries: new Set(),
  isReviewed: false,
  deliveries: [],
  currentDeliveryId: null,
})

export function createStory(creation: CreationWorld, chat: Chat): Story {
  const { stories } = storiesOf(creation)
  const own = [...stories.values()].filter(({ ownerId }) => ownerId === chat.ownerId)
  // Every second story is gone through summary by summary.
  const story: Story = { ...newStory(chat, readTelling(chat.messages)), isReviewed: own.length % 2 === 1 }
  stories.set(story.storyId, story)
  return story
}

/** What is written once more is a story of its own, with everything that was confirmed before. */
export function createRewrite(creation: CreationWorld, written: Story, nativeHandoffId: string): Story {
  const story = newStory(written, written.telling)
  const { storyId } = story
  const rewriteOf = { nativeHandoffId, storyId: written.storyId, writingBasisHash: hashOf(written.telling) }
  story.project = written.project && { ...structuredClone(written.project), storyId, rewriteOf }
  storiesOf(creation).stories.set(storyId, story)
  return story
}
