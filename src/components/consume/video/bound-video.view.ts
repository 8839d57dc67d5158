/*
 * Runs the video of one surface from binding to detach: it sets the element up, turns its media
 * events into reports for `call`, and carries out commands. The wish to play is kept by the
 * playback will, while the first-frame watch decides when a picture can be seen and then calls
 * reveal. The element is either new or taken over with its source already set, in which case ready
 * is told at once. A single abort signal removes the listeners and keeps pending asynchronous work
 * quiet after detach.
 */
import { createVideo } from '@/platform/video-sound'
import { findFailureCause, hasVideoSource, setVideoSource, videoFailureOf } from '@/platform/video-source'
import { unmarkOpening } from '../neighbour/opening-mark'
import type { PooledVideo } from '../neighbour/pooled-video'
import type { SurfaceCommand } from '../surface-commands'
import { configureVideo } from './configure-video.view'
import { createFirstFrameWatch } from './first-frame-watch'
import { mediaFailureCode } from './media-failure'
import { createPaintedSignal } from './painted-signal'
import { createPlaybackWill } from './playback-will'
import { createProgressReports, readProgress } from './progress-reports'
import type { HomeVideoCalls, RenderSurface, RenderVideoReport } from './render-surface'
import { createSizeReports } from './size-reports'

const HAVE_CURRENT_DATA = 2

/** When a surface arrived, and how it was counted. */
export interface SurfaceReceipt {
  readonly receivedAtMs: number
  readonly receivedAtUnixMs: number
  readonly callbackSequence: number
  readonly receivedSourceLength: number
}

interface BoundVideoOptions {
  surface: RenderSurface
  root: HTMLElement
  receipt: SurfaceReceipt
  taken: PooledVideo | null
  call: <Name extends keyof HomeVideoCalls>(method: Name, record: HomeVideoCalls[Name]) => void
}

export type BoundVideo = ReturnType<typeof bindVideo>

/** One surface's video, from its binding to its end. It obeys commands and tells all that happens to it. */
export function bindVideo({ surface, root, receipt, taken, call }: BoundVideoOptions) {
  const { mediaId, generation, surfaceId } = surface
  const video = taken?.video ?? createVideo()
  // Its signal serves twice: it unhooks the listeners, and takeError and reveal read it after
  // their wait to learn whether the video was detached meanwhile.
  const listening = new AbortController()
  const timers: Array<ReturnType<typeof setTimeout>> = []
  let phases = startPhases(receipt)
  // The last size and time seen while playing; takeTime compares the next sample with it.
  let lastSample: { width: number; height: number; time: number } | undefined

  const emit = (report: RenderVideoReport): void => call('handleRenderVideoEvent', { ...report, mediaId, generation })
  // The given fields are spread last and win. That is how accept replaces the counts of the first
  // receipt with those of the repeated one.
  const diagnose = (stage: string, fields: Record<string, unknown> = {}): void =>
    call('handleRenderBridgeDiagnostic', {
      stage,
      mediaId,
      generation,
      ...describeVideo(video, root),
      ...receiptOf(receipt),
      ...fields,
    })

  const progress = createProgressReports((values) => emit({ type: 'timeupdate', ...values }))
  const size = createSizeReports({
    video,
    declared: surface.sourceSize,
    mayProbe: surface.preloadMode !== 'metadata',
    send: (values) => emit({ type: 'size', ...values }),
  })
  const will = createPlaybackWill({
    video,
    onRefused() {
      emit({ type: 'error', code: 'html5_play_rejected' })
      diagnose('play-rejected')
    },
  })
  const painted = createPaintedSignal({
    video,
    root,
    identity: { mediaId, generation: surface.mediaGeneration },
    onFrame: size.report,
  })
  const firstFrame = createFirstFrameWatch({ video, isWanted: will.isWanted, onFrame: size.report, onVisible: reveal })

  function start(): void {
    if (taken) unmarkOpening(video)
    configureVideo(video, surface, taken !== null)
    // Listening comes before the source is set, so that no event of the loading is missed.
    listen()
    root.append(video)
    painted.watch()
    // A taken video may have fired loadedmetadata before anyone listened here, so its earlier
    // times are copied and size, ready and duration are told from its present state.
    if (taken) {
      phases.srcSetAtMs = taken.srcSetAtMs
      phases.metadataAtMs = taken.metadataAtMs
      size.report()
      emit({ type: 'ready' })
      emit({ type: 'durationchange', ...readProgress(video) })
    } else {
      phases.srcSetAtMs = performance.now()
      setVideoSource(video, surface.sourceUrl, surface.sourceOptions)
    }
    // Two snapshots of the element, shortly after binding and after three seconds. Detach cancels
    // whichever is still pending.
    timers.push(setTimeout(() => diagnose('source-bound'), 50))
    timers.push(setTimeout(() => diagnose('after-3000ms'), 3000))
  }

  function listen(): void {
    const on = (type: keyof HTMLVideoElementEventMap, listener: () => void): void =>
      video.addEventListener(type, listener, { signal: listening.signal })
    // Makes a listener that flushes progress first, so that values still held back do not arrive
    // after the event they precede.
    const tell = (type: 'waiting' | 'durationchange' | 'seeked') => (): void => {
      progress.flush()
      emit({ type, ...readProgress(video) })
    }
    on('loadedmetadata', () => {
      phases.metadataAtMs = performance.now()
      size.report()
      emit({ type: 'ready' })
      will.apply()
    })
    on('resize', () => size.report())
    on('play', tellPlaying)
    on('playing', () => {
      phases.playingAtMs = performance.now()
      firstFrame.check()
      tellPlaying()
    })
    on('loadeddata', () => {
      // The check would reveal even a paused video once it has data, so one that loads while
      // paused is kept out here.
      if (!video.paused && video.readyState >= HAVE_CURRENT_DATA) firstFrame.check()
      will.apply()
    })
    on('canplay', will.apply)
    on('pause', () => {
      // A video pauses right before it says that it has ended, and one that failed is made to. Neither is a pause.
      if (!video.ended && !videoFailureOf(video)) emit({ type: 'pause' })
    })
    on('waiting', () => {
      // One that has only been woken waits for nothing but its viewer.
      if (!video.paused) tell('waiting')()
      diagnose('waiting')
    })
    on('ended', () => {
      will.forget()
      progress.flush()
      emit({ type: 'ended' })
    })
    on('error', () => void takeError())
    on('timeupdate', takeTime)
    on('durationchange', tell('durationchange'))
    // Time may jump in a seek, so a sample from before it must not vouch for one after it.
    // Clearing on both events also drops anything sampled in between.
    on('seeking', () => void (lastSample = undefined))
    on('seeked', () => void (lastSample = undefined))
    on('seeked', tell('seeked'))
  }

  /** One that has only been woken stands still again by now. */
  function tellPlaying(): void {
    if (!video.paused) emit({ type: 'play' })
  }

  function takeTime(): void {
    const { videoWidth: width, videoHeight: height, currentTime: time, readyState, paused, seeking } = video
    const hasPicture = readyState >= HAVE_CURRENT_DATA && time > 0
    if (hasPicture && !paused && !seeking) {
      // A size is stable when two samples in a row agree on it and time has moved on. With 960x540
      // at 0.5 s and again at 1 s, the first gives false and the second true. Without an earlier
      // sample the first comparison fails, so the rest is not evaluated.
      const isStable = lastSample?.width === width && lastSample.height === height && lastSample.time < time
      lastSample = { width, height, time }
      size.report(undefined, isStable)
    }
    if (hasPicture) firstFrame.check()
    // No new paint is scheduled while one still waits for its frame.
    if (hasPicture && !paused && width > 0 && height > 0 && !painted.isWaitingForFrame()) painted.schedule()
    progress.report(readProgress(video))
  }

  async function takeError(): Promise<void> {
    const failure = videoFailureOf(video)
    // An error event can arrive when the element has no failure to show for it. It is noted for
    // diagnosis and not told as an error.
    if (!failure) return diagnose('cleared-error-ignored')
    // Read before the wait below, during which the position could change.
    const { positionSeconds } = readProgress(video)
    // A browser draws a failed video black, over the picture behind it.
    video.style.opacity = '0'
    will.stop()
    progress.flush()
    const { code, message, status } = failure
    const cause = await findFailureCause(surface.sourceUrl, { code, message, status })
    // The search for a cause takes time. If the video was detached meanwhile, its error concerns
    // nobody any more.
    if (listening.signal.aborted) return
    emit({ type: 'error', code: mediaFailureCode(cause, surface.expiresAt), positionSeconds })
    diagnose('error')
  }

  // Called by the first-frame watch, with a frame if the browser presented one. The times are
  // taken at once, but the reports wait for the next animation frame, so that the change of
  // opacity can be drawn first.
  function reveal(frame: VideoFrameCallbackMetadata | undefined): void {
    phases.frameSignal = frame ? 'video-frame-callback' : 'dom-ready'
    phases.framePresentationAtMs = finiteOr0(frame?.presentationTime)
    // The browser gives this duration in seconds: 0.004 becomes 4 ms.
    phases.frameDecodeMs = finiteOr0((frame?.processingDuration ?? 0) * 1000)
    phases.firstVisibleAtMs = performance.now()
    phases.firstVisibleAtUnixMs = Date.now()
    requestAnimationFrame(() => {
      if (listening.signal.aborted) return
      phases.revealConfirmedAtMs = performance.now()
      const isMoving = !video.paused && video.currentTime > 0
      // Without a presented frame, only a video that plays and is past 0 counts as having a
      // picture to give.
      if (!painted.isWaitingForFrame() && (frame || isMoving)) painted.give()
      emit({ type: 'frame-presented', ...readProgress(video) })
      call('handleRenderFirstVisibleFrame', {
        mediaId,
        generation,
        surfaceId,
        boundAtMs: finiteOr0(surface.boundAtMs),
        boundAtUnixMs: finiteOr0(surface.boundAtUnixMs),
        logicTimeOriginMs: finiteOr0(surface.timeOriginMs),
        renderTimeOriginMs: finiteOr0(performance.timeOrigin),
        frameCallbackSupported: 'requestVideoFrameCallback' in video,
        ...phases,
      })
    })
  }

  // A negative position becomes 0.
  function seekTo(positionSeconds: number): void {
    try {
      video.currentTime = Math.max(0, positionSeconds)
    } catch {
      // Nothing is loaded yet, and a new start follows.
    }
  }

  start()
  return {
    video,
    root,
    // All three must match; the same media under a new generation is another surface.
    isFor: (other: RenderSurface): boolean =>
      other.surfaceId === surfaceId && other.mediaId === mediaId && other.generation === generation,
    isSurface: (id: string): boolean => id === surfaceId,
    hasSource: () => hasVideoSource(video),
    diagnose,
    /** The same surface came again, with another look at most. */
    accept(again: RenderSurface, nextReceipt: SurfaceReceipt): void {
      video.style.objectFit = again.fit === 'contain' ? 'contain' : 'cover'
      // The source is not set again. The phases start from the new receipt with the rest at 0, and
      // the restarted watch lets a later check report the first visible frame once more.
      phases = startPhases(nextReceipt)
      firstFrame.restart()
      diagnose('duplicate-surface-ignored', receiptOf(nextReceipt))
    },
    obey({ type, positionSeconds }: SurfaceCommand): void {
      // A seek without a finite position does nothing, while a play without one starts from where
      // the video stands.
      const hasPosition = positionSeconds !== undefined && Number.isFinite(positionSeconds)
      if (type === 'pause' || type === 'stop') will.stop()
      // Stop is a pause that also rewinds to 0.
      if (type === 'stop') seekTo(0)
      // Seeking comes before starting: a play with position 12.5 first sets currentTime to 12.5
      // and then plays from there.
      if ((type === 'seek' || type === 'play') && hasPosition) seekTo(positionSeconds)
      if (type === 'play') will.start()
    },
    setRate(rate: number): void {
      if (video.playbackRate !== rate) video.playbackRate = rate
    },
    /** From here on the video is silent towards its owner; whose it is then is another's matter. */
    detach(): void {
      // Aborted first, so that whatever the following steps do to the video is no longer reported.
      // The element keeps its source and its place in the document.
      listening.abort()
      will.forget()
      firstFrame.stop()
      painted.stop()
      size.stop()
      progress.stop()
      timers.forEach(clearTimeout)
    },
  }
}

/**
 * The names match the fields of the first-visible-frame report, into which reveal spreads them. A
 * phase not reached stays 0, which stands for an unknown time.
 */
function startPhases({ receivedAtMs, receivedAtUnixMs }: SurfaceReceipt) {
  return {
    surfaceReceivedAtMs: receivedAtMs,
    surfaceReceivedAtUnixMs: receivedAtUnixMs,
    srcSetAtMs: 0,
    metadataAtMs: 0,
    playingAtMs: 0,
    firstVisibleAtMs: 0,
    firstVisibleAtUnixMs: 0,
    revealConfirmedAtMs: 0,
    frameSignal: '',
    framePresentationAtMs: 0,
    frameDecodeMs: 0,
  }
}

/**
 * Undefined, NaN and infinite values become 0; negative ones pass unchanged.
 */
const finiteOr0 = (value: number | undefined): number => (Number.isFinite(value) ? Number(value) : 0)

const receiptOf = ({ callbackSequence, receivedSourceLength }: SurfaceReceipt) => ({
  callbackSequence,
  receivedSourceLength,
})

/** Lengths instead of addresses: those are signed. */
function describeVideo(video: HTMLVideoElement, root: HTMLElement) {
  // The attribute as written, not the resolved address. A missing one and an empty one both have
  // length 0, so hasSourceAttribute tells them apart.
  const source = video.getAttribute('src')
  return {
    readyState: video.readyState,
    networkState: video.networkState,
    paused: video.paused,
    currentTime: finiteOr0(video.currentTime),
    videoWidth: video.videoWidth,
    videoHeight: video.videoHeight,
    errorCode: video.error?.code ?? null,
    sourceLength: source?.length ?? 0,
    hasSourceAttribute: source !== null,
    hasCurrentSource: Boolean(video.currentSrc),
    isConnected: video.isConnected,
    childCount: root.childElementCount,
  }
}
