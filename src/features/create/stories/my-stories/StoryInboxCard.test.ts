/*
 * Mounts the card with one item and the address of its cover, then looks in the markup for the
 * default picture and in the text for the words about a missing cover.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { failed, storyOf, taskOf } from '../../../../../tests/support/story-inbox'
import type { StoryInboxItem } from '../inbox/story-inbox-records'
import StoryInboxCard from './StoryInboxCard.vue'

const NO_COVER = '未生成封面'
const covered = storyOf('a1', { coverMediaId: 'm1' })

// The two flags differ in one row: a task that has failed keeps the default picture but loses the
// words. For a story with a coverMediaId, an undefined coverSrc must not bring the default
// picture.
it.each<[string, object, coverSrc: string | undefined, isDefault: boolean, says: boolean]>([
  ['a story without a cover', storyOf('a1'), undefined, true, true],
  ['a story that is being written', taskOf('t1'), undefined, true, true],
  ['a story whose writing has failed', taskOf('t1', failed), undefined, true, false],
  ['a cover that is looked for', covered, undefined, false, false],
  ['a cover that is nowhere', covered, '', true, true],
  ['a cover', covered, 'https://media.tavlo.test/a.jpg', false, false],
])('shows the picture that there is for %s', (_kind, item, coverSrc, isDefault, says) => {
  const card = mount(StoryInboxCard, { props: { item: item as StoryInboxItem, coverSrc } })
  expect(card.html().includes('default-cover.png')).toBe(isDefault)
  expect(card.text().includes(NO_COVER)).toBe(says)
})
