/*
 * Plays a film through a video controller or a sound through an audio player, and tells of both in
 * one snapshot. Each binding clears the one before, then starts playback; reports from the video
 * pass through `takeVideo`, those from the sound through `takeSound`. A video that is sent to
 * another place is on a journey, kept in `journey`, and shows as buffering instead of playing
 * until a reported position proves that it is there. `dispose` ends the listening as well as the
 * playback.
 */
import { shallowRef, type ShallowRef } from 'vue'
import { PlayerController } from '@/components/consume/player-controller'
import { isTapAwaited } from '@/components/consume/player-states'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { createVideoSurfaceBinding, type VideoSurfaceBinding } from '@/components/consume/video-surface-binding'
import { createAudioPlayer, type AudioPlayer, type AudioPlayerEvent } from '@/platform/audio-player'
import { monotonicNowMs } from '@/platform/clock'
import type { StagePlayerSnapshot } from './live-controller-types'
import type { ProgramMediaIdentity } from './media-source-decode'

export interface StageSource {
  kind: 'video' | 'audio'
  sourceUrl: string
  /** A stream that is still being made. */
  isGrowing?: boolean
}

export interface PremiereStagePlayer extends Pick<VideoSurfaceBinding, 'surface' | 'command'> {
  readonly snapshot: Readonly<ShallowRef<StagePlayerSnapshot>>
  /** Plays at once. Nothing before `startAtSeconds` is ever taken for its picture. */
  bind(identity: ProgramMediaIdentity, source: StageSource, startAtSeconds: number): void
  /** There is a film to be seen, but it can't be had. */
  bindNothing(identity: ProgramMediaIdentity, reason: string): void
  unbind(): void
  play(): void
  /**
   * A video's snapshot goes on telling the reported position, not the wished one, until it has
   * arrived.
   */
  seek(second: number): void
  dispose(): void
}

/**
 * Also the mark of an unbound player: `unbind` compares the snapshot with this very object, so an
 * equal copy would not do.
 */
const IDLE: StagePlayerSnapshot = {
  identity: null,
  audioBound: false,
  state: 'idle',
  positionSeconds: 0,
  durationSeconds: 0,
  firstFrameObserved: false,
  unavailableReason: null,
  isTapAwaited: false,
}

const SOUND_STATES = {
  ready: 'audio-ready',
  playing: 'audio-playing',
  progress: 'audio-playing',
  waiting: 'audio-buffering',
  paused: 'audio-paused',
  stopped: 'audio-paused',
  ended: 'audio-ended',
  failed: 'audio-failed',
} as const satisfies Record<AudioPlayerEvent, StagePlayerSnapshot['state']>

/** Where the film is on its way to. Until it is there, its position is only a wish. */
interface Journey {
  /**
   * Null at the start of a film, when no place has been reported that it could be leaving.
   */
  fromSecond: number | null
  toSecond: number
  sinceMs: number
}

/** Plays one film or one sound at a time. */
export function createPremiereStagePlayer(surfaceIdPrefix: string): PremiereStagePlayer {
  const { adapter, surface, command } = createVideoSurfaceBinding(surfaceIdPrefix)
  const video = new PlayerController(adapter, { progressThrottleMs: 0 })
  const snapshot = shallowRef(IDLE)
  let sound: AudioPlayer | undefined
  let journey: Journey | null = null

  const change = (changes: Partial<StagePlayerSnapshot>) => void (snapshot.value = { ...snapshot.value, ...changes })

  // Starts from `IDLE` again, so nothing of the last film, such as its first frame or its reason,
  // is carried over.
  function begin(identity: ProgramMediaIdentity, changes: Partial<StagePlayerSnapshot>): void {
    unbind()
    snapshot.value = { ...IDLE, identity, ...changes }
  }

  function takeVideo(film: PlayerSnapshot): void {
    const { audioBound, identity, unavailableReason } = snapshot.value
    // The video may still report while a sound is bound, or when there is nothing to play; such
    // reports must not overwrite the snapshot.
    if (!identity || audioBound || unavailableReason || film.state === 'disposed') return
    const isMoving = film.state === 'playing' && film.firstFrameObserved && !film.isSeeking
    if (journey && isMoving) {
      if (hasArrived(journey, film.positionSeconds)) journey = null
      // Some browsers begin a film where they like.
      else if (journey.fromSecond === null) return travel(film.positionSeconds, journey.toSecond)
    }
    const { positionSeconds, durationSeconds } = film
    const state = journey && film.state === 'playing' ? 'buffering' : film.state
    // Either an object or false, and spreading false changes nothing. So `firstFrameObserved`
    // stays true through later seeks, until the next binding.
    const hasArrivedByNow = isMoving && !journey && { firstFrameObserved: true }
    change({ state, positionSeconds, durationSeconds, isTapAwaited: isTapAwaited(film), ...hasArrivedByNow })
  }

  function travel(fromSecond: number, toSecond: number): void {
    journey = { fromSecond, toSecond, sinceMs: monotonicNowMs() }
    // A seek that is refused leads nowhere; with the journey left in place the film could show as
    // buffering for good.
    if (!video.seek(toSecond, true)) journey = null
  }

  function takeSound(event: AudioPlayerEvent): void {
    // Also drops an event that comes while `createAudioPlayer` is still running, before `sound` is
    // set.
    if (!sound) return
    const state = SOUND_STATES[event]
    // A sound has no picture, so being ready takes the place of the first frame.
    const firstFrameObserved = snapshot.value.firstFrameObserved || event === 'ready'
    const [positionSeconds, durationSeconds] = [sound.positionSeconds(), sound.durationSeconds()]
    change({ state, positionSeconds, durationSeconds, firstFrameObserved })
  }

  function unbind(): void {
    const isBound = snapshot.value !== IDLE
    // The snapshot is emptied before the video is unbound: without an identity, `takeVideo`
    // ignores what the controller reports on the way out.
    snapshot.value = IDLE
    journey = null
    sound?.destroy()
    sound = undefined
    if (isBound) video.unbind()
  }

  const stopListening = video.subscribe(takeVideo)

  return {
    surface,
    command,
    snapshot,
    unbind,
    bindNothing: (identity, unavailableReason) => begin(identity, { state: 'unavailable', unavailableReason }),
    bind(identity, { kind, sourceUrl: url, isGrowing }, startAtSeconds) {
      if (kind === 'audio') {
        begin(identity, { audioBound: true })
        sound = createAudioPlayer({ url, startSeconds: startAtSeconds, listener: takeSound })
        if (sound) sound.play()
        else begin(identity, { state: 'unavailable', unavailableReason: 'audio_context_unavailable' })
        return
      }
      begin(identity, { state: 'preparing' })
      // Set after `begin`, which clears the journey, and before `video.bind`, so that the first
      // report already meets it. A start at 0 needs none, and could not arrive at exactly 0 by the
      // rule for starts.
      if (startAtSeconds > 0) journey = { fromSecond: null, toSecond: startAtSeconds, sinceMs: monotonicNowMs() }
      const { mediaId, mediaGeneration } = identity
      video.bind({ mediaId, mediaGeneration, sourceUrl: url, sourceOptions: { startAtSeconds, isGrowing } })
      video.play()
    },
    play: () => void (sound ? sound.play() : video.play()),
    seek(second) {
      if (sound) return sound.seek(second)
      travel(snapshot.value.positionSeconds, second)
    },
    dispose() {
      // Comes first, so that nothing the controller reports while it is taken down reaches the
      // snapshot.
      stopListening()
      unbind()
      video.dispose()
    },
  }
}

/** What a video tells late still speaks of the place that it left. */
function hasArrived({ fromSecond, toSecond, sinceMs }: Journey, second: number): boolean {
  // At a start, anything past half the way counts: for 42, a picture at 21 is too early and one at
  // 22 is taken.
  if (fromSecond === null) return second > toSecond / 2
  const passed = (monotonicNowMs() - sinceMs) / 1000
  // Asks which is nearer: the goal, or the place where the film would be had it simply played on.
  // From 30 to 90, half a second later, 30.5 is 59.5 from the goal and 0 from the old course, so
  // it is late news; 90.2 is 0.2 against 59.7 and has arrived. A tie counts as arrival.
  return Math.abs(second - toSecond) <= Math.abs(second - fromSecond - passed)
}
