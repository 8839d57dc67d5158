/*
 * Checks where the last button of a finished story's card leads: to a route that carries
 * productionVersionId, or nowhere while that is null.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import type { CompletedStory } from '../../writing/outcome/completed-story'
import StoryInboxCompletedCard from './StoryInboxCompletedCard.vue'

afterEach(() => void vi.unstubAllGlobals())

it.each([
  [
    'the version that can be filmed',
    { productionVersionId: 'v2' },
    '/pages/me/pro-production-purchase?sourceVersionId=v2',
  ],
  ['nowhere while there is none', { productionVersionId: null }, undefined],
])('leads from a finished story to its filming: %s', async (_name, version, route) => {
  // An observer that never reports anything, put in before the card is mounted.
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  const story = { assetId: 'a', storyId: 's', title: '雨夜', versionId: 'v1', ...version } as unknown as CompletedStory
  const card = mount(StoryInboxCompletedCard, { props: { story } })
  await card.findAll('button').at(-1)?.trigger('click')
  // Without a navigate event the chain ends in undefined, as the second case expects. In the
  // first, the route has v2, not the story's versionId v1.
  expect(card.emitted('navigate')?.[0]?.[0]).toBe(route)
  card.unmount()
})
