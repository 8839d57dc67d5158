/*
 * Holds the playback state of one video as a frozen snapshot, which the owner's commands and the
 * adapter's reports replace. Play, pause and seek check the state first and answer false when it
 * doesn't fit; play and pause leave the snapshot alone until the surface reports back. Reports are
 * filtered by generation, media and state before they are worked into the snapshot. Changes are
 * announced at once, except for progress: it is stored immediately but announced through a
 * throttle. A pending announcement is therefore cancelled on binding, unbinding, failing and
 * disposing, where a newer one takes its place.
 */
import { createListeners } from '@/lib/listeners'
import { monotonicNowMs } from '@/platform/clock'
import { CONTROLLABLE_STATES, SEEKABLE_STATES } from './player-states'
import type {
  PlayerAdapter,
  PlayerBinding,
  PlayerBindingRequest,
  PlayerSnapshot,
  PlayerState,
  SurfaceEvent,
} from './player-types'
import { createProgressThrottle, type ProgressThrottle } from './progress-throttle'
import { START_REFUSED } from './video-error-code'

const PROGRESS_THROTTLE_MS = 250

/** The states in which each report of a surface counts. A player that failed stays so until its next binding. */
export const PLAYER_EVENT_ACCEPTANCE: Readonly<Record<SurfaceEvent['type'], readonly PlayerState[]>> = {
  ready: ['preparing'],
  playing: ['preparing', 'ready', 'paused', 'buffering', 'ended'],
  paused: ['preparing', 'ready', 'playing', 'buffering'],
  buffering: ['preparing', 'ready', 'playing', 'paused'],
  ended: ['playing', 'paused', 'buffering'],
  failed: ['preparing', 'ready', 'playing', 'paused', 'buffering', 'ended'],
  progress: ['preparing', 'ready', 'playing', 'paused', 'buffering', 'ended'],
  seeked: ['ready', 'playing', 'paused', 'buffering', 'ended'],
  'first-frame': ['preparing', 'ready', 'playing', 'paused', 'buffering'],
}

/**
 * Has no generation and no progressSequence: spread over a snapshot, it resets the source but lets
 * both counters run on.
 */
const UNBOUND = Object.freeze({
  state: 'idle',
  mediaId: null,
  mediaGeneration: null,
  firstFrameObserved: false,
  positionSeconds: 0,
  durationSeconds: 0,
  bufferedUntilSeconds: 0,
  isSeeking: false,
  failureCode: null,
} satisfies Partial<PlayerSnapshot>)

export interface PlayerControllerOptions {
  /**
   * Must count milliseconds, as its differences become setTimeout delays.
   */
  now?: () => number
  progressThrottleMs?: number
}

/**
 * One video, driven through an adapter. Every source that is bound gets a number, and what a surface reports under an
 * older number is dropped: a replaced source can never change the state of the present one.
 */
export class PlayerController {
  readonly #adapter: PlayerAdapter
  readonly #listeners = createListeners()
  readonly #progress: ProgressThrottle
  readonly #unsubscribe: () => void
  #snapshot: PlayerSnapshot = Object.freeze({ ...UNBOUND, generation: 0, progressSequence: 0 })

  constructor(adapter: PlayerAdapter, options: PlayerControllerOptions = {}) {
    const { now = monotonicNowMs, progressThrottleMs = PROGRESS_THROTTLE_MS } = options
    this.#adapter = adapter
    this.#progress = createProgressThrottle(progressThrottleMs, now, () => this.#notify())
    this.#unsubscribe = adapter.subscribe((event) => this.#receive(event))
  }

  getSnapshot(): PlayerSnapshot {
    return this.#snapshot
  }

  /** After the end a new listener hears the final snapshot, once. */
  subscribe(listener: (snapshot: PlayerSnapshot) => void): () => void {
    if (this.#isDisposed()) {
      listener(this.#snapshot)
      return () => {}
    }
    // The wrapper reads the snapshot when it runs, so a throttled call shows the latest position
    // and not the one that asked for it.
    return this.#listeners.add(() => listener(this.#snapshot))
  }

  /** Listeners hear of the new generation before the surface changes. Throws on a source that can't be bound. */
  bind(request: PlayerBindingRequest): PlayerBinding {
    // Comes before any change, so a refused source leaves the present one as it is and uses up no
    // number.
    this.#requireBindable(request)
    const { mediaId, sourceUrl, sourceSize, mediaGeneration, expiresAt, sourceOptions } = request
    const binding: PlayerBinding = Object.freeze({
      mediaId,
      sourceUrl,
      ...(sourceSize && { sourceSize }),
      mediaGeneration,
      ...(expiresAt && { expiresAt }),
      ...(sourceOptions && { sourceOptions }),
      generation: this.#snapshot.generation + 1,
    })
    // A progress timer of the old source would otherwise announce the new snapshot a second time.
    this.#progress.cancel()
    // Position, length and failure start afresh. Listeners run inside this call and may bind,
    // unbind or dispose. The last two keep the number, which is why the state is checked as well.
    this.#change({ ...UNBOUND, state: 'preparing', mediaId, mediaGeneration, generation: binding.generation })
    // A listener may have bound something else already.
    if (this.#snapshot.generation !== binding.generation || this.#snapshot.state !== 'preparing') return binding
    try {
      this.#adapter.bind(binding)
    } catch (error) {
      this.#change({ state: 'failed', failureCode: 'bind_failed' })
      throw new Error('player adapter bind failed', { cause: error })
    }
    return binding
  }

  /**
   * Keeps the generation, so late reports are turned away by their media, which is now null here,
   * and by the state "idle", which accepts nothing.
   */
  unbind(): boolean {
    if (this.#isDisposed()) return false
    this.#adapter.unbind()
    this.#progress.cancel()
    this.#change(UNBOUND)
    return true
  }

  /**
   * True means that the adapter was asked, not that the video runs. It also works while preparing,
   * when a seek is still refused.
   */
  play(): boolean {
    const isAccepted = CONTROLLABLE_STATES.includes(this.#snapshot.state)
    if (isAccepted) this.#adapter.play()
    return isAccepted
  }

  pause(): boolean {
    const isAccepted = CONTROLLABLE_STATES.includes(this.#snapshot.state)
    if (isAccepted) this.#adapter.pause()
    return isAccepted
  }

  /** The new position shows at once, before the surface confirms it. */
  seek(positionSeconds: number, playFromThere = false): boolean {
    if (!SEEKABLE_STATES.includes(this.#snapshot.state)) return false
    if (!Number.isFinite(positionSeconds) || positionSeconds < 0) return false
    this.#adapter.seek(positionSeconds, playFromThere)
    // Stays marked as seeking until progress, "seeked" or a state report arrives. Until then first
    // frames and the positions in state reports don't replace the target.
    this.#change({ positionSeconds, isSeeking: true })
    return true
  }

  dispose(): void {
    if (this.#isDisposed()) return
    // Unsubscribing first keeps out what the adapter reports while it shuts down. Listeners are
    // cleared last, or they would miss "disposed".
    this.#unsubscribe()
    this.#adapter.dispose()
    this.#progress.cancel()
    this.#change({ state: 'disposed' })
    this.#listeners.clear()
  }

  #isDisposed(): boolean {
    return this.#snapshot.state === 'disposed'
  }

  #requireBindable({ mediaId, mediaGeneration, sourceUrl }: PlayerBindingRequest): void {
    if (this.#isDisposed()) throw new Error('player controller is disposed')
    if (!mediaId.trim()) throw new Error('player mediaId is required')
    if (!Number.isSafeInteger(mediaGeneration) || mediaGeneration < 1) {
      throw new Error('player mediaGeneration must be a positive safe integer')
    }
    if (!sourceUrl.trim()) throw new Error('player sourceUrl is required')
  }

  #receive(event: SurfaceEvent): void {
    const { state, generation, mediaId } = this.#snapshot
    if (event.generation !== generation || event.mediaId !== mediaId) return
    if (!PLAYER_EVENT_ACCEPTANCE[event.type].includes(state)) return
    if (event.type === 'progress') this.#takeProgress(event)
    else if (event.type === 'seeked') this.#change({ isSeeking: false, positionSeconds: event.positionSeconds })
    else if (event.type === 'first-frame') this.#takeFirstFrame(event.positionSeconds)
    else this.#takeState(event)
  }

  #takeProgress(event: Extract<SurfaceEvent, { type: 'progress' }>): void {
    // After a seek from 12 back to 5 this already holds 5, so a progress of 5.1 ends the
    // buffering.
    const before = this.#snapshot
    const durationSeconds = event.durationSeconds > 0 ? event.durationSeconds : before.durationSeconds
    // A surface that moves on has enough data again, whether it says so or not.
    const hasResumed = before.state === 'buffering' && event.positionSeconds > before.positionSeconds
    this.#set({
      state: hasResumed ? 'playing' : before.state,
      positionSeconds: event.positionSeconds,
      durationSeconds,
      bufferedUntilSeconds: Math.max(event.bufferedUntilSeconds, event.positionSeconds),
      isSeeking: false,
      progressSequence: before.progressSequence + 1,
    })
    this.#progress.request(hasResumed || durationSeconds !== before.durationSeconds)
  }

  #takeFirstFrame(positionSeconds: number): void {
    const { firstFrameObserved, isSeeking } = this.#snapshot
    if (firstFrameObserved) return
    // A frame at 0 or NaN says nothing about the place, and during a seek the target stays.
    const takesPosition = positionSeconds > 0 && !isSeeking
    this.#change({ firstFrameObserved: true, ...(takesPosition && { positionSeconds }) })
  }

  #takeState(
    event: Extract<SurfaceEvent, { type: 'ready' | 'playing' | 'paused' | 'buffering' | 'ended' | 'failed' }>,
  ) {
    // Null for other reports, so a start that works clears the code of a refused one.
    const failureCode = event.type === 'failed' ? event.code : null
    // What a tap can start has only paused.
    const state = failureCode === START_REFUSED ? 'paused' : event.type
    // Worked out before the snapshot changes, because it depends on isSeeking, which the next step
    // clears.
    const position = 'positionSeconds' in event ? this.#positionFrom(event.positionSeconds) : {}
    this.#set({ ...position, state, isSeeking: false, failureCode })
    // The state is already "failed" here, so a "paused" that the surface answers with is dropped
    // and can't hide the failure.
    if (state === 'failed') {
      this.#progress.cancel()
      this.#adapter.pause()
    }
    this.#notify()
  }

  /** A surface that lost its source reports 0: that is no position to go back to. */
  #positionFrom(positionSeconds: number | undefined): Partial<PlayerSnapshot> {
    // An empty result changes nothing when spread. From 12, a report of 0 is ignored; 14 is taken
    // and lifts a buffer end of 12 to 14, but leaves one of 20.
    const { isSeeking, positionSeconds: current, bufferedUntilSeconds } = this.#snapshot
    if (isSeeking || positionSeconds === undefined || !Number.isFinite(positionSeconds)) return {}
    if (positionSeconds < 0 || (positionSeconds === 0 && current !== 0)) return {}
    return { positionSeconds, bufferedUntilSeconds: Math.max(bufferedUntilSeconds, positionSeconds) }
  }

  #change(changes: Partial<PlayerSnapshot>): void {
    this.#set(changes)
    this.#notify()
  }

  #set(changes: Partial<PlayerSnapshot>): void {
    this.#snapshot = Object.freeze({ ...this.#snapshot, ...changes })
  }

  #notify(): void {
    this.#listeners.tell()
  }
}
