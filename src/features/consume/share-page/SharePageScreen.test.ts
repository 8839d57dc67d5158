/*
 * Mounts the share page's screen with a ready, playable release and checks what a visitor sees and
 * which events their clicks emit. Both tests use the same props and differ in the content kind,
 * which is set on the card and on the capability alike.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { sampleEntry } from '../../../../tests/support/home-feed'
import type { ReleaseConsumption } from '../content/release-consumption'
import SharePageScreen from './SharePageScreen.vue'

async function openScreen(contentKind: 'drama' | 'promo_video') {
  const access: ReleaseConsumption = {
    card: { ...sampleEntry('rain').publicContentCard, contentKind, ownerAvatarUrl: 'https://media.tavlo.test/lin.png' },
    capability: { kind: contentKind, state: 'ready', reasonCode: null, componentIds: ['e1'], episodeCount: 1 },
    likeCount: 1,
    commentCount: 1,
    playCount: 1,
    shareCount: 1,
    favoriteCount: 1,
    publishedAt: '2025-03-01T08:00:00Z',
  }
  // An empty but loaded list of reviews, so the tests don't depend on any review.
  const reviews = { items: [], statistics: null, isLoaded: true }
  const state = { phase: 'ready', playbackLoading: false, playbackMessage: '', canPlay: true } as const
  const screen = mount(SharePageScreen, {
    props: { access, ...state, reviews, reviewsLoading: false, reviewsMessage: '' },
  })
  // Waits for the title, so that the checks don't run on a screen that is still filling.
  await vi.waitFor(() => expect(screen.text()).toContain(access.card.title))
  return screen
}

it('tells the year of a shared drama and shows its author, and its poster leads into the app', async () => {
  const screen = await openScreen('drama')
  expect(screen.text()).toContain('2025')
  expect(screen.find('img[src="https://media.tavlo.test/lin.png"]').exists()).toBe(true)
  await screen.get('[aria-label="去「TavloAPP」观看"]').trigger('click')
  expect(screen.emitted('open-app')).toHaveLength(1)
})

it('asks one thing of whoever opens a shared promo video, beside playing it', async () => {
  const screen = await openScreen('promo_video')
  // Comparing the whole list of filled buttons also fails when a second one appears. Playing is
  // therefore found by its label instead.
  expect(screen.findAll('.app-button--filled').map((button) => button.text())).toEqual(['去「TavloAPP」观看更流畅'])
  await screen.get('[aria-label="播放视频"]').trigger('click')
  expect(screen.emitted('play')).toHaveLength(1)
})
