/*
 * Checks the spans computed from one report of a first picture, once with complete times on a
 * shared clock and once with a foreign clock and a missing time.
 */
import { expect, it } from 'vitest'
import { buildFirstFrameBreakdown } from './first-frame-breakdown'

/**
 * The fractions exercise the rounding: 1030.4 - 1020 becomes 10, and 1090 - 1030.4 = 59.6 becomes
 * 60.
 */
const report = {
  mediaId: 'rain',
  generation: 3,
  surfaceId: 'home-feed-video-3',
  boundAtMs: 1020,
  boundAtUnixMs: 500_020,
  logicTimeOriginMs: 499_000,
  renderTimeOriginMs: 499_000,
  surfaceReceivedAtMs: 1030.4,
  surfaceReceivedAtUnixMs: 500_030,
  srcSetAtMs: 1040,
  metadataAtMs: 1090,
  playingAtMs: 1100,
  firstVisibleAtMs: 1130.4,
  firstVisibleAtUnixMs: 500_130,
  revealConfirmedAtMs: 1140,
  frameSignal: 'video-frame-callback',
}
const start = { startedAtMs: 1000, startedAtUnixMs: 500_000 }

it('tells where the time went before a first picture', () => {
  expect(buildFirstFrameBreakdown(report, start, '540p')).toEqual({
    mediaId: 'rain',
    generation: 3,
    clockShared: true,
    activateToBindMs: 20,
    bridgeHopMs: 10,
    wallBridgeHopMs: 10,
    viewModuleMs: 100,
    metadataWaitMs: 60,
    postMetadataMs: 40,
    mediaPipelineMs: 90,
    totalMs: 130,
    wallTotalMs: 130,
    quality: '540p',
  })
})

it('claims no span between clocks that differ, nor from a time that nobody took', () => {
  // The differing origins empty the hop and the total, and the metadata time of 0 empties both
  // spans that touch it. The wall clock still gives 130.
  const foreign = { ...report, renderTimeOriginMs: 1, metadataAtMs: 0 }
  expect(buildFirstFrameBreakdown(foreign, start, null)).toMatchObject({
    clockShared: false,
    bridgeHopMs: null,
    metadataWaitMs: null,
    postMetadataMs: null,
    totalMs: null,
    wallTotalMs: 130,
  })
})
