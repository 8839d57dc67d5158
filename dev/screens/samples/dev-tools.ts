/*
 * Shows the player probe with made-up player snapshots, so its states can be seen without a video
 * playing.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { sampleOf } from '../screen-sample'

const snapshot: PlayerSnapshot = {
  state: 'playing',
  mediaId: 'stage0-clip-a',
  mediaGeneration: 1,
  generation: 8,
  firstFrameObserved: true,
  positionSeconds: 3.25,
  durationSeconds: 6,
  bufferedUntilSeconds: 6,
  isSeeking: false,
  progressSequence: 9,
  failureCode: null,
}
/**
 * An idle probe without a surface. The switching and failed states set the three sequence fields
 * together, 7 of 50 done, so that progress and state agree.
 */
const ready = {
  surface: null,
  snapshot,
  activeClip: 0,
  sequenceState: 'idle' as const,
  sequenceCompleted: 0,
  sequenceTarget: 0,
}
/**
 * A load refused before any picture: firstFrameObserved goes back to false along with the failed
 * state and its code.
 */
const refused: PlayerSnapshot = { ...snapshot, state: 'failed', firstFrameObserved: false, failureCode: 'http_403' }

export default {
  PlayerProbeScreen: sampleOf(() => import('@/features/dev-tools/player-probe/PlayerProbeScreen.vue'), {
    route: 'pages/_preview/video-player-probe',
    states: {
      ready,
      switching: { ...ready, sequenceState: 'running', sequenceCompleted: 7, sequenceTarget: 50 },
      failed: { ...ready, snapshot: refused, sequenceState: 'failed', sequenceCompleted: 7, sequenceTarget: 50 },
      ended: { ...ready, ended: true },
    },
  }),
}
