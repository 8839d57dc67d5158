/*
 * Plays test clips through a single player controller and logs what becomes of each attempt. A
 * bind opens a sample, hands the clip to the controller and asks for play on the next tick;
 * snapshots from the controller then end that sample with a first frame or a failure. Samples and
 * snapshots are matched by the controller's generation number. The switch sequence awaits one
 * sample before it binds the next clip, and disposal ends whatever is still open.
 */
import { nextTick, shallowRef } from 'vue'
import { PlayerController } from '@/components/consume/player-controller'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { createVideoPlayerAdapter } from '@/components/consume/video-player-adapter'
import type { VideoSurface } from '@/components/consume/video-surface'
import { createProbeSamples, type BindReason, type Stage0Sample } from '@/features/dev-tools/player-probe/probe-samples'
import { writeLog } from '@/platform/log'
import { createVideoContextAdapter } from '@/platform/video-context'

export interface Stage0Clip {
  readonly mediaId: string
  readonly sourceUrl: string
  /**
   * Bound as 1 when absent.
   */
  readonly mediaGeneration?: number
}

export interface Stage0ProbeOptions {
  sampleTimeoutMs?: number
  /** The build that the log lines come from. */
  buildSha?: string
}

export type SequenceState = 'idle' | 'running' | 'passed' | 'failed'

// Testers look for these in a phone's log.
const LOG_SOURCE = 'features/consume/use-stage0-player-probe:76'
const ANDROID_TAG = 'LUMOStage0'

/** Binds one clip after another to the same player, and writes a line for each step to the log. */
export function useStage0PlayerProbe(clips: readonly Stage0Clip[], options: Stage0ProbeOptions = {}) {
  const { sampleTimeoutMs = 20_000, buildSha } = options
  const surface = shallowRef<VideoSurface | null>(null)
  const activeClip = shallowRef(0)
  const sequenceState = shallowRef<SequenceState>('idle')
  // Counts only the clips of the current run that reached a first frame: if the third bind fails,
  // it stays at 2.
  const sequenceCompleted = shallowRef(0)
  const sequenceTarget = shallowRef(0)
  const isDisposed = shallowRef(false)

  const adapter = createVideoPlayerAdapter({
    surfaceIdPrefix: 'stage0-video-player',
    renderSurface: (next) => (surface.value = next),
    createContext: createVideoContextAdapter,
  })
  const controller = new PlayerController(adapter)
  const snapshot = shallowRef(controller.getSnapshot())
  const probeSamples = createProbeSamples(sampleTimeoutMs, (sample) => write('sample', sample))
  const stopWatching = controller.subscribe(takeSnapshot)

  function write(type: string, fields: object): void {
    // `fields` is spread last, so a field named `type` or `atUnixMs` would replace the one set
    // here. An empty `buildSha` is logged as 'unknown' too.
    const event = { type, buildSha: buildSha || 'unknown', atUnixMs: Date.now(), ...fields }
    const message = `LUMO_STAGE0 ${JSON.stringify(event)}`
    writeLog({ level: 'info', source: LOG_SOURCE, message, androidTag: ANDROID_TAG })
  }

  function takeSnapshot(next: PlayerSnapshot): void {
    snapshot.value = next
    const { generation, firstFrameObserved, positionSeconds, state, failureCode } = next
    // The first frame is looked at before the state, so a snapshot that has both a first frame and
    // a failure counts as a first frame.
    if (firstFrameObserved) probeSamples.takeFirstFrame(generation, positionSeconds)
    else if (state === 'failed') probeSamples.end(generation, 'failed', failureCode ?? 'player_failed')
  }

  /** Throws only before it begins; from then on the sample tells what went wrong. */
  function bind(index: number, reason: BindReason): Promise<Stage0Sample> {
    if (isDisposed.value) throw new Error('stage0 probe is disposed')
    const clip = clips[index]
    if (!clip) throw new Error(`stage0 clip ${index} is unavailable`)
    // The older samples must end before the new one starts, or this call would end its own sample
    // as well.
    probeSamples.endAll('superseded')
    activeClip.value = index
    const { mediaId, sourceUrl, mediaGeneration = 1 } = clip
    // Relies on the controller raising its generation by one for each bind: at 4, the sample is
    // filed under 5. It starts before the bind, so a snapshot sent during the bind already finds
    // it.
    const generation = controller.getSnapshot().generation + 1
    const { sampleId, settled } = probeSamples.start({ reason, mediaId, generation })
    try {
      const bound = controller.bind({ mediaId, sourceUrl, mediaGeneration })
      write('bind', { sampleId, reason, mediaId: bound.mediaId, generation: bound.generation })
      // The video element comes with the next drawing.
      void nextTick(() => playIfCurrent(mediaId, generation))
    } catch {
      probeSamples.end(generation, 'failed', 'player_failed')
    }
    return settled
  }

  function playIfCurrent(mediaId: string, generation: number): void {
    // Another bind may have come before this tick. After `rapidSwitch`, the callback for clip 0
    // finds the generation of clip 1 and leaves the player alone.
    const current = controller.getSnapshot()
    if (current.generation === generation && current.mediaId === mediaId) controller.play()
  }

  function bindClip(index: number, reason: BindReason = 'manual'): void {
    // `bind` is not async, so its two early errors still reach the caller although the promise is
    // dropped.
    void bind(index, reason)
  }

  function rapidSwitch(): void {
    bindClip(0, 'rapid-switch')
    bindClip(1, 'rapid-switch')
  }

  /** Tells whether every clip showed a picture. */
  async function runSwitchSequence(count = 50): Promise<boolean> {
    // A second call during a run gives false at once and leaves the counters of that run as they
    // are.
    if (sequenceState.value === 'running') return false
    sequenceState.value = 'running'
    sequenceCompleted.value = 0
    sequenceTarget.value = count
    write('sequence-start', { count })
    const failureCode = await switchClips(count)
    sequenceState.value = failureCode ? 'failed' : 'passed'
    const result = { count, completed: sequenceCompleted.value, outcome: sequenceState.value }
    write('sequence-finish', failureCode ? { ...result, failureCode } : result)
    return !failureCode
  }

  /** Gives why it had to stop. */
  async function switchClips(count: number): Promise<string | undefined> {
    // The clips repeat in order: with three clips, index 4 binds clip 1.
    for (let index = 0; index < count; index += 1) {
      // `bind` throws once disposed, which would reject the run before its finish is logged.
      if (isDisposed.value) return 'disposed'
      // oxlint-disable-next-line no-await-in-loop -- one player shows one clip at a time
      const { outcome, failureCode } = await bind(index % clips.length, 'switch-sequence')
      if (outcome !== 'first-frame') return failureCode ?? outcome
      sequenceCompleted.value = index + 1
    }
    return undefined
  }

  function play(): void {
    write('command', { command: 'play', accepted: controller.play() })
  }

  function pause(): void {
    write('command', { command: 'pause', accepted: controller.pause() })
  }

  function restart(): void {
    const seekAccepted = controller.seek(0)
    // Without an accepted seek, play is not tried and is logged as not accepted.
    const playAccepted = seekAccepted && controller.play()
    write('command', { command: 'restart', seekAccepted, playAccepted })
  }

  function recordLifecycle(event: 'load' | 'show' | 'hide' | 'unload'): void {
    const { mediaId, generation, state } = snapshot.value
    write('lifecycle', { event, mediaId, generation, state })
  }

  function dispose(): void {
    if (isDisposed.value) return
    recordLifecycle('unload')
    // Set before the samples end, so that a sequence that goes on afterwards sees it and binds
    // nothing more.
    isDisposed.value = true
    probeSamples.endAll('disposed')
    // Stops listening first, so that snapshots sent while the controller shuts down no longer
    // change `snapshot` or the samples.
    stopWatching()
    controller.dispose()
  }

  return {
    surface,
    activeClip,
    snapshot,
    sequenceState,
    sequenceCompleted,
    sequenceTarget,
    samples: probeSamples.samples,
    bindClip,
    rapidSwitch,
    runSwitchSequence,
    play,
    pause,
    restart,
    recordLifecycle,
    dispose,
    isDisposed: () => isDisposed.value,
  }
}
