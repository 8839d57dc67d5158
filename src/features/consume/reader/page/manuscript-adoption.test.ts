/*
 * Runs the adoption offer against a phone with three sample stories, which are read from the inbox
 * anew for each test. `find` picks a story by its confirmation state, and `open` passes its
 * address values to `expect` and waits for `show`, as the reader's page would be opened from a
 * link. The tests then look at `candidate` or at the page that was opened.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { getStoryInboxStore } from '@/features/create/stories/inbox/story-inbox-store'
import type { InboxStory } from '@/features/create/stories/inbox/story-inbox-records'
import { createManuscriptAdoption } from './manuscript-adoption'

let teller: CreationPhone
let stories: InboxStory[]

beforeEach(async () => {
  teller = await openCreationPhone()
  await teller.call('/dev/interviewer', { sampleStories: 3 })
  const inbox = await getStoryInboxStore().refresh()
  stories = inbox.ok ? inbox.data.items.filter((item) => item.kind === 'story') : []
})
afterEach(() => teller.close())

/**
 * `changes` comes last in the query, so a test can spoil a single value of an otherwise valid
 * link.
 */
async function open({ assetId, storyId, draftSequence }: InboxStory, changes: Record<string, string> = {}) {
  const adoption = createManuscriptAdoption()
  const query = { storyPreview: '1', storyId, draftSequence: String(draftSequence), ...changes }
  adoption.expect({ kind: 'manuscript', novelId: assetId }, query)
  await adoption.show()
  return adoption
}
const find = (state: InboxStory['confirmationState']): InboxStory => {
  const story = stories.find(({ confirmationState }) => confirmationState === state)
  if (!story) throw new Error(`No story is ${state}`)
  return story
}

it('lets the teller of a story adopt the version that they read, once', async () => {
  const story = find('unconfirmed')
  const adoption = await open(story)
  adoption.ask()
  await adoption.confirm()
  expect(teller.opened.at(-1)).toContain(`/pages/create/story-info-editor?assetId=${story.assetId}`)
  await adoption.show()
  expect(adoption.candidate.value).toBeUndefined()
})

// Only the asset is named here, so the story and its draft number have to come from the lookup.
it('finds the newest version of a story that a notification has named', async () => {
  const { assetId, storyId, draftSequence } = find('unconfirmed')
  const adoption = createManuscriptAdoption()
  adoption.expect({ kind: 'manuscript', novelId: assetId }, { storyPreview: '1' })
  await adoption.show()
  expect(adoption.candidate.value).toEqual({ assetId, storyId, draftSequence })
})

// The cases are functions because the table is built before `beforeEach` has filled `stories`. A
// draft number of 0 passes the format check and is turned down by the lookup, while a blank story
// id makes `expect` offer nothing at all.
it.each<[string, () => ReturnType<typeof open>]>([
  ['was adopted already', () => open(find('confirmed'))],
  ['is no longer the newest', () => open(find('unconfirmed'), { draftSequence: '0' })],
  ['was opened only to be read', () => open(find('unconfirmed'), { storyPreview: '' })],
  ['names no story', () => open(find('unconfirmed'), { storyId: ' ' })],
])('offers nothing for a version that %s', async (_case, openVersion) => {
  expect((await openVersion()).candidate.value).toBeUndefined()
})

it('offers nothing on a page that was left while it asked', async () => {
  const adoption = await open(find('unconfirmed'))
  // `show` takes note of its visit before its first wait, so the `leave` that follows makes that
  // visit outdated.
  const shown = adoption.show()
  adoption.leave()
  await shown
  expect(adoption.candidate.value).toBeUndefined()
})
