/*
 * Checks with tables which message a state of work, network and descriptor gives, when a
 * descriptor may be bound or played, and what a browser build offers. The first two tables start
 * from the same playable base and lay small changes over it, so a row shows just what differs. The
 * last one changes the shared build settings, which are put back after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { BUILD_SETTINGS } from '@/lib/build-settings'
import { samplePreview } from '../../../../tests/support/home-feed'
import {
  canBindDescriptor,
  canPlayDescriptor,
  createPlaybackEligibility,
  eligibilityMessage,
  playbackUnavailableMessage,
  toDescriptorState,
  type BindingQuestion,
  type DescriptorState,
  type PlaybackEligibility,
} from './playback-eligibility'

const eligibility = createPlaybackEligibility({ host: 'app', resourceAvailability: 'available' })
/**
 * The state that comes from having no descriptor at all.
 */
const lost = toDescriptorState(null)

// The columns are the changes, the descriptor state, the feed's text and the player's text. Rows
// with several troubles fix which one wins: a deleted or unavailable work comes before the lost
// network, and that before a missing descriptor. A weak network gives a text in the player only,
// and there the preview-only notice even outranks a deleted work.
it.each<[Partial<PlaybackEligibility>, DescriptorState | undefined, string | null, string | null]>([
  [{ resourceAvailability: 'deleted', network: 'offline' }, lost, '作品已下架', '作品已下架'],
  [{ resourceAvailability: 'unavailable', network: 'offline' }, lost, '播放资源不可用', '播放资源不可用'],
  [{ network: 'offline' }, lost, '网络已断开，无法继续播放', '网络已断开，无法继续播放'],
  [{ network: 'weak' }, { status: 'loading' }, '正在获取播放资源', '正在获取播放资源'],
  [{}, { status: 'refreshing', previous: samplePreview('rain') }, '正在刷新播放资源', '正在刷新播放资源'],
  [{}, lost, '暂不可播放', '暂不可播放'],
  [{ network: 'weak' }, toDescriptorState(samplePreview('rain')), null, '当前网络较弱，播放可能卡顿'],
  [{}, undefined, null, null],
  [
    { capability: 'h5-preview-only', resourceAvailability: 'deleted' },
    undefined,
    '作品已下架',
    'H5 仅提供预览承接，完整播放请打开 App',
  ],
])('with %o and %o, the feed says "%s" and the player "%s"', (changes, state, inFeed, inPlayer) => {
  const changed = { ...eligibility, ...changes }
  expect([playbackUnavailableMessage(changed, state), eligibilityMessage(changed, state)]).toEqual([inFeed, inPlayer])
})

/**
 * Everything here fits together: the descriptor is for "rain" in generation 1, as expected.
 */
const question: BindingQuestion = {
  eligibility,
  descriptorState: toDescriptorState(samplePreview('rain')),
  expectedMediaId: 'rain',
  expectedGeneration: 1,
}

// Rows after the first replace one field of the question, so a refusal has one cause. Binding and
// playing differ in a single row: with the preview-only capability a descriptor may be bound but
// not played.
it.each<[string, Partial<BindingQuestion>, canBind: boolean, canPlay: boolean]>([
  ['what is right', {}, true, true],
  ['a preview in a browser', { eligibility: { ...eligibility, capability: 'h5-preview-only' } }, true, false],
  ['nothing offline', { eligibility: { ...eligibility, network: 'offline' } }, false, false],
  ['no work of unknown state', { eligibility: createPlaybackEligibility({ host: 'app' }) }, false, false],
  ['no other video', { expectedMediaId: 'night' }, false, false],
  ['no older version', { expectedGeneration: 2 }, false, false],
  ['nothing that has expired', { descriptorState: toDescriptorState(samplePreview('rain', 1, -1)) }, false, false],
  [
    'nothing without a readable expiry',
    { descriptorState: toDescriptorState({ ...samplePreview('rain'), expiresAt: 'soon' }) },
    false,
    false,
  ],
  [
    'nothing without a source',
    { descriptorState: toDescriptorState({ ...samplePreview('rain'), sources: [] }) },
    false,
    false,
  ],
  ['nothing while it loads', { descriptorState: { status: 'loading' } }, false, false],
])('plays %s', (_name, changes, canBind, canPlay) => {
  const changed = { ...question, ...changes }
  expect([canBindDescriptor(changed), canPlayDescriptor(changed)]).toEqual([canBind, canPlay])
})

/**
 * Read once before any test changes them, so that the original values can be restored.
 */
const { LUMO_BUILD_MODE, LUMO_H5_FULL_PLAYER } = BUILD_SETTINGS
afterEach(() => void Object.assign(BUILD_SETTINGS, { LUMO_BUILD_MODE, LUMO_H5_FULL_PLAYER }))

// The full player needs both a development build and an accepted switch: "1" works there but "yes"
// doesn't, and in production even "1" changes nothing.
it.each([
  ['development', '1', 'full-player'],
  ['development', 'yes', 'h5-preview-only'],
  ['production', '1', 'h5-preview-only'],
  ['staging-Release', 'true', 'h5-preview-only'],
])('in a browser, a %s build with the switch at "%s" offers "%s"', (mode, unlock, capability) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // Must come before the call below, which has to see the changed settings.
  Object.assign(BUILD_SETTINGS, { LUMO_BUILD_MODE: mode, LUMO_H5_FULL_PLAYER: unlock })
  expect(createPlaybackEligibility({ host: 'browser' }).capability).toBe(capability)
})
