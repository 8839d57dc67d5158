/*
 * Tests that the landscape controls keep a video's position and length when its address fails,
 * though the player itself is idle by then.
 */
import { shallowMount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openHomeFeed, sampleEntry } from '../../../../../tests/support/home-feed'
import HomeLandscapeLayer from './HomeLandscapeLayer.vue'
import LandscapePlaybackControls from './LandscapePlaybackControls.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('keeps showing how far the video is while its new address is on its way', async () => {
  const item = sampleEntry('rain')
  const { feed, video } = openHomeFeed([item])
  feed.activate(0)
  // Twenty seconds of the fake clock bring the video to second 20 of 60.
  await vi.advanceTimersByTimeAsync(20_000)
  video.fail('http_403')
  const answers = { interactionUnconfirmed: () => false, interactionPending: () => false }
  // Holds just what this test needs of the layer's props; the cast below lets the incomplete set
  // through.
  const props = {
    screen: { playback: feed.getSnapshot(), ...answers },
    item,
    index: 0,
    isCollection: false,
    controls: { visible: { value: true } },
    hold: {},
  }
  // Child components are stubs here, so the test reads what the layer passes to the controls, not
  // what they draw.
  const layer = shallowMount(HomeLandscapeLayer, { props: props as never })
  const { player } = layer.getComponent(LandscapePlaybackControls).props()
  expect(player).toMatchObject({ state: 'idle', positionSeconds: 20, durationSeconds: 60 })
})
