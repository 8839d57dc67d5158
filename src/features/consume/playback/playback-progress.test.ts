/*
 * Checks the steady and the advancing test against one playing snapshot, ten seconds into sixty.
 * Each row changes a few of its fields and gives the two expected answers, the steady one first.
 */
import { expect, it } from 'vitest'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { isPlaybackAdvancing, isPlaybackSteady } from './playback-progress'

const playing: PlayerSnapshot = {
  state: 'playing',
  mediaId: 'rain',
  mediaGeneration: 1,
  generation: 1,
  firstFrameObserved: true,
  positionSeconds: 10,
  durationSeconds: 60,
  bufferedUntilSeconds: 13,
  isSeeking: false,
  progressSequence: 9,
  failureCode: null,
}

it.each<[string, Partial<PlayerSnapshot>, isSteady: boolean, isAdvancing: boolean]>([
  ['three seconds ahead', {}, true, true],
  ['too little ahead', { bufferedUntilSeconds: 12.5 }, false, true],
  ['all that is left', { positionSeconds: 58, bufferedUntilSeconds: 60 }, true, true],
  ['too little of an unknown length', { durationSeconds: 0, bufferedUntilSeconds: 12 }, false, true],
  ['nothing to play for now', { state: 'buffering' }, false, true],
  ['a pause', { state: 'paused' }, false, false],
  ['a seek under way', { isSeeking: true }, false, false],
  ['no picture yet', { firstFrameObserved: false }, false, false],
])('with %s', (_name, changes, isSteady, isAdvancing) => {
  const playback = { seekGestureActive: false, playbackRequested: true, player: { ...playing, ...changes } }
  expect([isPlaybackSteady(playback), isPlaybackAdvancing(playback)]).toEqual([isSteady, isAdvancing])
})

it('neither is steady nor moves on under a finger, nor moves on against the will of the viewer', () => {
  const touched = { seekGestureActive: true, playbackRequested: true, player: playing }
  expect([isPlaybackSteady(touched), isPlaybackAdvancing(touched)]).toEqual([false, false])
  expect(isPlaybackAdvancing({ ...touched, seekGestureActive: false, playbackRequested: false })).toBe(false)
})
