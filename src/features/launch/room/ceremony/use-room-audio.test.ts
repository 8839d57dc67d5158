/*
 * Runs the room's audio on faked timers and posed sounds, with a state that is replaced every
 * three seconds while the credits are on. The music must come out as one single stretch, not as a
 * new start for each state.
 */
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPosedSounds } from '../../../../../tests/support/posed-sound'
import { createLiveSessionState, type LiveSessionState } from '../../live/live-session'
import type { LiveScene } from '../../live/scenes'
import { useRoomAudio } from './use-room-audio'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

it('plays the music of the credits through, however often the server tells how things stand', async () => {
  const posed = createPosedSounds(() => 41)
  const music = { text: null, audioDurationSeconds: 41, audioUrl: 'music', audioExpiresAt: null }
  const state = shallowRef<LiveSessionState>({
    ...createLiveSessionState('p1'),
    stagePresentation: true,
    stage: { ...music, resumeToken: null, resumeExpiresAt: null },
  })
  const scope = effectScope()
  scope.run(() =>
    useRoomAudio({
      controller: {
        state,
        scene: ref<LiveScene>('credits'),
        mediaKind: ref('none'),
        readCreditsOffsetSeconds: () => 2,
      },
      isReady: () => true,
      hasCeremony: () => false,
      isCreatorReady: () => false,
      createContext: posed.createContext,
    }),
  )
  for (let look = 0; look < 4; look += 1) {
    await vi.advanceTimersByTimeAsync(3000)
    // A new state object, but with the same premiere and the same output, so the player must not
    // be called again.
    state.value = { ...state.value, lastSequence: look }
    await nextTick()
  }
  scope.stop()
  // Four looks of three seconds from second 2 end near 14, which lies within the half second that
  // closeTo allows around 13.7.
  expect(posed.heard).toEqual([{ url: 'music', from: 2, to: expect.closeTo(13.7, 0) as number }])
})
