/*
 * Turns bind, play, pause and seek calls into work on one current surface, and passes what
 * surfaces report on to subscribers. Binding makes a frozen surface and hands it to renderSurface;
 * its playback context is made by the first command that needs it and released on the next bind,
 * unbind or dispose. The handlers of a surface stamp events with their own media and generation,
 * so a late event from a replaced surface still goes out, under its old identity. Disposal is
 * final: a later bind throws and commands do nothing.
 */
import { createListeners } from '@/lib/listeners'
import { monotonicNowMs, readTimeOriginMs } from '@/platform/clock'
import type { BindingIdentity, PlayerAdapter, PlayerBinding, SurfaceEvent, SurfaceReport } from './player-types'
import { videoErrorCodeOf } from './video-error-code'
import {
  readProgressDetail,
  type FirstVisibleFrameReport,
  type SurfaceHandlers,
  type VideoSurface,
} from './video-surface'

/** Commands one surface. */
export interface PlaybackContext {
  play(): void
  pause(): void
  seek(positionSeconds: number): void
  stop?(): void
  seekAndPlay?(positionSeconds: number): void
}

export interface VideoPlayerAdapterOptions {
  surfaceIdPrefix: string
  /** Puts the surface where a view reads it; null when there is none. */
  renderSurface: (surface: VideoSurface | null) => void
  createContext: (surfaceId: string) => PlaybackContext
  /** Every report whose media and generation fit the surface that sent it. */
  onFirstVisibleFrame?: (report: FirstVisibleFrameReport) => void
  /** Once per binding, when its picture can be seen. */
  onVisibleFrame?: (identity: BindingIdentity) => void
}

/** Joins a player to the surface that a component shows. Each binding gets a surface of its own. */
export function createVideoPlayerAdapter(options: VideoPlayerAdapterOptions): PlayerAdapter {
  const listeners = createListeners<[event: SurfaceEvent]>()
  // Surfaces whose picture has been told to onVisibleFrame. Held weakly, so that a replaced
  // surface can be collected.
  const shown = new WeakSet<VideoSurface>()
  let isDisposed = false
  let surface: VideoSurface | null = null
  let context: PlaybackContext | undefined

  function bind(binding: PlayerBinding): void {
    if (isDisposed) throw new Error('video player adapter is disposed')
    // Checked before anything is released: a bad binding throws and leaves the current surface and
    // its context as they were.
    requireCompleteBinding(binding)
    releaseContext()
    // The prefix "feed" and generation 3 give the id "feed-3". The callback reads `next` only when
    // a report arrives, by which time it has been assigned.
    const next = createSurface(`${options.surfaceIdPrefix}-${binding.generation}`, binding, {
      emit,
      takeVisibleFrame: (report) => takeVisibleFrame(next, report),
    })
    // Set before rendering, so that a command given from inside renderSurface already reaches the
    // new surface.
    surface = next
    options.renderSurface(next)
  }

  function emit(event: SurfaceEvent): void {
    if (!isDisposed) listeners.tell(event)
  }

  function takeVisibleFrame(sender: VideoSurface, report: FirstVisibleFrameReport): void {
    if (isDisposed) return
    const { mediaId, generation, surfaceId } = sender
    if (report.mediaId !== mediaId || report.generation !== generation) return
    // A foreign surface id, a replaced sender or a repeat only withholds onVisibleFrame;
    // onFirstVisibleFrame below still gets the report.
    if (report.surfaceId === surfaceId && surface === sender && !shown.has(sender)) {
      shown.add(sender)
      options.onVisibleFrame?.({ mediaId, generation })
    }
    options.onFirstVisibleFrame?.(report)
  }

  function currentContext(): PlaybackContext | undefined {
    if (isDisposed || !surface) return undefined
    // `surface` is set by now, so the context belongs to the surface of the latest bind. Until the
    // next release, later commands reuse it.
    context ??= options.createContext(surface.surfaceId)
    return context
  }

  function releaseContext(): void {
    // Forgotten before it is stopped, so that a stop that throws cannot leave the old context in
    // use for the next surface.
    const released = context
    context = undefined
    try {
      if (released?.stop) released.stop()
      else released?.pause()
    } catch {
      // The surface is gone with its component.
    }
  }

  function clear(): void {
    releaseContext()
    surface = null
    options.renderSurface(null)
  }

  function seek(positionSeconds: number, playFromThere = false): void {
    // NaN, infinite and negative positions are dropped before a context is made for them. 0 is a
    // valid target.
    if (!Number.isFinite(positionSeconds) || positionSeconds < 0) return
    const target = currentContext()
    // One combined command is preferred; without it, seek goes first so that playing starts from
    // the new position.
    if (playFromThere && target?.seekAndPlay) return target.seekAndPlay(positionSeconds)
    target?.seek(positionSeconds)
    if (playFromThere) target?.play()
  }

  return {
    bind,
    unbind: () => {
      if (!isDisposed) clear()
    },
    play: () => currentContext()?.play(),
    pause: () => currentContext()?.pause(),
    seek,
    dispose() {
      if (isDisposed) return
      // Set before clear, so that events caused by stopping the context no longer reach the
      // listeners.
      isDisposed = true
      clear()
      listeners.clear()
    },
    subscribe: listeners.add,
  }
}

function requireCompleteBinding({ mediaId, sourceUrl, generation }: PlayerBinding): void {
  // Text of nothing but spaces counts as missing. For the generation, 0, 1.5 and 2 ** 53 all
  // throw.
  if (!mediaId.trim()) throw new Error('video binding mediaId is required')
  if (!sourceUrl.trim()) throw new Error('video binding sourceUrl is required')
  if (!Number.isSafeInteger(generation) || generation < 1) {
    throw new Error('video binding generation must be a positive safe integer')
  }
}

interface SurfaceOwner {
  emit: (event: SurfaceEvent) => void
  takeVisibleFrame: (report: FirstVisibleFrameReport) => void
}

function createSurface(surfaceId: string, binding: PlayerBinding, owner: SurfaceOwner): VideoSurface {
  const { mediaId, generation, sourceUrl, sourceSize, mediaGeneration, expiresAt, sourceOptions } = binding
  // The identity is spread last, so nothing in the event can override it.
  const report = (event: SurfaceReport): void => owner.emit({ ...event, mediaId, generation })
  return Object.freeze({
    surfaceId,
    sourceUrl,
    ...(sourceSize && { sourceSize }),
    mediaGeneration,
    ...(expiresAt && { expiresAt }),
    ...(sourceOptions && { sourceOptions }),
    mediaId,
    generation,
    boundAtMs: monotonicNowMs(),
    boundAtUnixMs: Date.now(),
    timeOriginMs: readTimeOriginMs(),
    handlers: createHandlers(report, owner.takeVisibleFrame),
  })
}

function createHandlers(
  report: (event: SurfaceReport) => void,
  firstVisibleFrame: SurfaceHandlers['firstVisibleFrame'],
): SurfaceHandlers {
  // Shared by timeUpdate and framePresented: whichever comes first makes the single first-frame
  // event of this surface.
  let hasFirstFrame = false
  const reportFirstFrame = (positionSeconds: number): void => {
    if (hasFirstFrame) return
    hasFirstFrame = true
    report({ type: 'first-frame', positionSeconds })
  }

  return Object.freeze<SurfaceHandlers>({
    ready: () => report({ type: 'ready' }),
    play: () => report({ type: 'playing' }),
    pause: () => report({ type: 'paused' }),
    // Some platforms hand over an event here.
    waiting: (position) =>
      report({ type: 'buffering', ...(typeof position === 'number' && { positionSeconds: position }) }),
    ended: () => report({ type: 'ended' }),
    error: (event, positionSeconds) =>
      report({
        type: 'failed',
        code: videoErrorCodeOf(event),
        ...(positionSeconds !== undefined && { positionSeconds }),
      }),
    timeUpdate(event) {
      const progress = readProgressDetail(event)
      report({ type: 'progress', ...progress })
      // Position 0 proves no picture here, while framePresented counts even at 0.
      if (progress.positionSeconds > 0) reportFirstFrame(progress.positionSeconds)
    },
    durationChange: (event) => report({ type: 'progress', ...readProgressDetail(event) }),
    seeked: (event) => report({ type: 'seeked', positionSeconds: readProgressDetail(event).positionSeconds }),
    framePresented: (positionSeconds) => reportFirstFrame(Math.max(0, positionSeconds)),
    firstVisibleFrame,
  })
}
