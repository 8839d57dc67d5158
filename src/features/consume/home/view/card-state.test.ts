/*
 * Checks when a card shows the large play button and when its video counts as failed. `screenWith`
 * builds a screen whose current card plays normally, and each case changes just the fields that
 * matter to it.
 */
import { expect, it } from 'vitest'
import { START_REFUSED } from '@/components/consume/video-error-code'
import { sampleEntry } from '../../../../../tests/support/home-feed'
import type { FeedContentItem } from '../../content/feed-item'
import type { HomePlaybackSnapshot } from '../../playback/home/home-playback-types'
import { hasVideoFailed, isPausedPlayVisible } from './card-state'
import type { HomeScreenProps } from './home-screen-types'

const item = sampleEntry('a')
/**
 * The id has to be that of `item`, because a card that isn't on stage gets false from both
 * functions, whatever the player says.
 */
const watched = { activeFeedItemId: item.feedItemId, playbackRequested: true, autoplay: true, showLoading: false }

function screenWith(player: Partial<HomePlaybackSnapshot['player']>, playback: Partial<HomePlaybackSnapshot> = {}) {
  const usual = { state: 'playing', firstFrameObserved: true, isSeeking: false }
  const snapshot = { ...watched, ...playback, player: { ...usual, ...player } }
  // The cast hides that other fields are absent. `message` is undefined here unless a case sets
  // it, and so counts as no problem.
  return { activeIndex: 0, playback: snapshot } as HomeScreenProps
}

it.each<[string, Parameters<typeof screenWith>, boolean]>([
  ['plays', [{}], false],
  ['was paused', [{ state: 'paused' }, { playbackRequested: false }], true],
  ['was paused while its place is looked for', [{ state: 'paused', isSeeking: true }], false],
  ['follows the finger', [{ state: 'paused' }, { seekGestureActive: true }], false],
  ['starts by itself', [{ state: 'ready', firstFrameObserved: false }], false],
  ['waits for a tap', [{ state: 'ready' }, { playbackRequested: false }], true],
  [
    'waits for the tap that its phone wants',
    [{ state: 'paused', firstFrameObserved: false, failureCode: START_REFUSED }],
    true,
  ],
  ['loads again', [{ state: 'paused' }, { showLoading: true }], false],
  ['was stopped before it came', [{}, { canToggleWhileWaiting: true, playbackRequested: false }], true],
  ['ended, and begins anew', [{ state: 'ended' }], false],
  ['ended for good', [{ state: 'ended' }, { playbackRequested: false }], true],
  ['is another one', [{ state: 'paused' }, { activeFeedItemId: 'other' }], false],
])('a video that %s', (_name, screen, isVisible) => {
  // The order of the questions matters: `canToggleWhileWaiting` decides before the state of the
  // player is read, so a video can show the button though its state is still `playing`.
  expect(isPausedPlayVisible(screenWith(...screen), item, 0)).toBe(isVisible)
})

it('tells of a video that can not be played, and not of a story that has none', () => {
  const screen = screenWith({ state: 'failed' }, { message: '暂不可播放' })
  // The kind is set after the changes, so it stays `novel` whatever they contain.
  const storyWith = (changes: Partial<FeedContentItem>): FeedContentItem => ({
    ...sampleEntry('a', changes),
    publicContentCard: { ...item.publicContentCard, contentKind: 'novel' },
  })
  const works = [item, sampleEntry('a', { previewPlayback: null }), storyWith({}), storyWith({ previewPlayback: null })]
  // A missing preview excuses a story only. The second work lacks one too, but isn't a novel, so
  // its video counts as failed.
  expect(works.map((work) => hasVideoFailed(screen, work, 0))).toEqual([true, true, true, false])
})
