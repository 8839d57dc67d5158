/*
 * Plays an episode in the phone's own player, which is addressed by a token. Orders go out as
 * direct calls; what happens there comes back through polling and is handed to the surface's
 * handlers by take. Commands, layout and speed are kept until the player says it is ready. Two
 * deadlines watch over the first picture and over progress. Every ending goes through dispose,
 * which stops the timers and releases the token, and the flag it sets turns later calls into
 * no-ops.
 */
import * as v from 'valibot'
import type { EntryLayout, EntryPaint } from '@/components/consume/entry-surface.view'
import type { PixelSize } from '@/components/consume/player-types'
import { commandsSince, type NumberedSurfaceCommand } from '@/components/consume/surface-commands'
import type { ProgressEvent, VideoSurface } from '@/components/consume/video-surface'
import { decode } from '@/lib/decode'
import { serverNowMs } from '@/platform/clock'
import type { EpisodeEntryVideoModule } from '@/platform/shell'
import { releaseEntryVideoToken } from '../../playback/entry-video/entry-warmup'

/**
 * Counted from start until both the player and the page have told of the picture; the player's
 * first frame alone doesn't stop it.
 */
const FIRST_FRAME_LIMIT_MS = 1600
/**
 * Runs only once there is a frame, and while the video should be playing or a jump is open. A
 * paused or waiting player may stand still for longer.
 */
const PROGRESS_LIMIT_MS = 5000
const POLL_MS = 250
const POLL_BEFORE_FRAME_MS = 32

/**
 * What happened, then position, duration and end of the buffer in ms, and with some events a size, an error's code or the
 * number of the command that is done.
 */
const eventsSchema = v.array(v.tupleWithRest([v.string(), v.number(), v.number(), v.number()], v.unknown()))
type NativeEvent = v.InferOutput<typeof eventsSchema>[number]

export interface EntryVideoOptions {
  readonly token: string
  readonly surface: VideoSurface
  readonly module: EpisodeEntryVideoModule | undefined
  /** How the first picture was noticed. */
  readonly frameSignal: string
  onVideoSize(size: PixelSize): void
  /** The page has to go on by itself: where the video was, when that is known. */
  onFallback(positionSeconds?: number): void
}

/** Drives the phone's own player of an episode. A failure ends it for good, and calls `onFallback` once. */
export function createEntryVideoDriver(options: EntryVideoOptions) {
  const { token, surface, module, frameSignal, onVideoSize, onFallback } = options
  const { handlers } = surface
  let isDisposed = false
  let isReady = false
  let hasFrame = false
  let expectsProgress = false
  let lastPosition = 0
  // Number of the last command handed to the player. Only later ones are sent, which keeps
  // repeated calls of sendCommands harmless.
  let lastSequence = 0
  let layout: EntryLayout | undefined
  let paint: EntryPaint | undefined
  let command: NumberedSurfaceCommand | null = null
  let isFast = false
  /** A jump that the player hasn't confirmed yet. Until then it tells of the place before. */
  let seek: { readonly sequence: number; readonly positionSeconds: number } | undefined
  let pollTimer: ReturnType<typeof setTimeout> | undefined
  let frameDeadline: ReturnType<typeof setTimeout> | undefined
  let progressDeadline: ReturnType<typeof setTimeout> | undefined

  function dispose(): void {
    if (isDisposed) return
    isDisposed = true
    for (const timer of [pollTimer, frameDeadline, progressDeadline]) clearTimeout(timer)
    releaseEntryVideoToken(token)
  }

  // The target of an open jump comes first: at 12 s with a jump to 40 under way, the page goes on
  // at 40. Otherwise the place counts only after a frame was shown. The driver is disposed before
  // the owner is told, so whatever the owner then calls on it does nothing.
  function fallBack(positionSeconds?: number): void {
    if (isDisposed) return
    const known = hasFrame ? (positionSeconds ?? lastPosition) : undefined
    dispose()
    onFallback(seek?.positionSeconds ?? known)
  }

  function tryNative(call: (native: EpisodeEntryVideoModule) => void): void {
    if (isDisposed) return
    try {
      // Thrown inside the try, so that a phone without the module falls back in the same way as a
      // call that fails.
      if (!module) throw new Error('No native player')
      call(module)
    } catch {
      fallBack()
    }
  }

  function resetProgressDeadline(): void {
    clearTimeout(progressDeadline)
    if (isDisposed || !hasFrame || !(expectsProgress || seek)) return
    progressDeadline = setTimeout(() => fallBack(), PROGRESS_LIMIT_MS)
  }

  function expectProgress(isExpected: boolean): void {
    // An unchanged expectation leaves the running deadline alone; otherwise repeated 'play' events
    // would put it off without any progress.
    if (isExpected === expectsProgress) return
    expectsProgress = isExpected
    resetProgressDeadline()
  }

  const applyLayout = (): void => {
    if (!layout) return
    const { left, top, width, height, viewport } = layout
    tryNative((native) => native.layoutEntryVideo(token, left, top, width, height, viewport))
  }
  const applyRate = (): void => tryNative((native) => native.setEntryVideoFastPlayback(token, isFast))

  function sendCommands(): void {
    if (!isReady || !command) return
    const next = commandsSince(command, lastSequence).filter(({ surfaceId }) => surfaceId === surface.surfaceId)
    next.forEach(send)
  }

  function send({ type, positionSeconds, sequence }: NumberedSurfaceCommand): void {
    // An earlier command of the same batch may have failed and ended the driver.
    if (isDisposed) return
    lastSequence = sequence
    // A play with a position is a jump as well. Its deadline also runs while the video is paused,
    // since the confirmation is due either way.
    if (positionSeconds !== undefined && (type === 'seek' || type === 'play')) {
      seek = { sequence, positionSeconds }
      resetProgressDeadline()
    }
    // A seek leaves the expectation as it was; any other command than play ends it.
    if (type !== 'seek') expectProgress(type === 'play')
    // The player gets whole milliseconds, so 12.3456 s becomes 12346, and -1 says that no position
    // was given.
    const positionMs = positionSeconds === undefined ? -1 : Math.round(1000 * positionSeconds)
    tryNative((native) => native.commandEntryVideo(token, type, positionMs, sequence))
  }

  // The next poll is set only after the answer has been handled, so two never overlap. The try
  // also covers the handlers called from take: one that throws ends the native player too.
  async function poll(): Promise<void> {
    if (isDisposed) return
    try {
      const told = await module?.pollEntryVideo(token)
      // The driver can be disposed while the answer is on its way.
      if (isDisposed) return
      if (told) for (const event of decode(eventsSchema, JSON.parse(told))) take(event)
      else fail()
    } catch {
      return fallBack()
    }
    if (!isDisposed) pollTimer = setTimeout(() => void poll(), hasFrame ? POLL_MS : POLL_BEFORE_FRAME_MS)
  }

  // Turns milliseconds into seconds: a 'timeupdate' with 12500, 60000 and 20000 gives a time of
  // 12.5, a duration of 60 and a buffer up to 20. A negative position means that none was told,
  // and then fallBack uses the last known one. An event earlier in the same answer may have ended
  // the driver, hence the first check.
  function take([type, positionMs, durationMs, bufferedMs, extra]: NativeEvent): void {
    if (isDisposed) return
    const position = positionMs / 1000
    const told = positionMs >= 0 ? position : undefined
    const progress = {
      detail: { currentTime: position, duration: durationMs / 1000, bufferedUntil: bufferedMs / 1000 },
    }
    switch (type) {
      case 'unavailable':
        return fallBack()
      case 'rate-error':
        return fallBack(told)
      case 'error':
        return fail(told, extra)
      case 'video-size':
        return takeSize(extra)
      case 'ready':
        return takeReady()
      case 'first-frame':
        return takeFirstFrame(position)
      case 'seeked':
        return takeSeeked(position, progress, extra)
    }
    // While a jump is open, playing, pausing and time updates still belong to the place before it
    // and are dropped.
    if (!seek) takePlaying(type, position, progress)
  }

  function takeSize(extra: unknown): void {
    // '1280x720' gives 1280 and 720. A zero or any other text doesn't match and is ignored.
    const [, width, height] = /^([1-9]\d*)x([1-9]\d*)$/.exec(String(extra)) ?? []
    if (width && height) onVideoSize({ width: Number(width), height: Number(height) })
  }

  function takeReady(): void {
    // Set before handlers.ready, because a command issued from there is sent only when this is
    // true.
    isReady = true
    applyLayout()
    handlers.ready()
    // Sends what was kept from before; a command that handlers.ready has just brought is not sent
    // twice, thanks to lastSequence.
    sendCommands()
    if (isFast) applyRate()
  }

  function takeFirstFrame(position: number): void {
    hasFrame = true
    lastPosition = position
    handlers.framePresented(position)
    resetProgressDeadline()
    if (paint) reportFirstFrame(paint)
  }

  function takeSeeked(position: number, progress: ProgressEvent, extra: unknown): void {
    // A confirmation with another number belongs to an older jump, and one without a number
    // becomes NaN and matches none.
    if (!seek || Number(extra) !== seek.sequence) return
    seek = undefined
    lastPosition = position
    resetProgressDeadline()
    handlers.seeked(progress)
  }

  function takePlaying(type: string, position: number, progress: ProgressEvent): void {
    switch (type) {
      case 'play':
        expectProgress(true)
        return handlers.play()
      case 'pause':
      case 'ended':
        expectProgress(false)
        return handlers[type]()
      case 'waiting':
        expectProgress(false)
        return handlers.waiting(position)
      case 'timeupdate':
        if (!hasFrame) return handlers.durationChange(progress)
        // A repeated position doesn't renew the deadline, which is how a player that reports but
        // stands still is noticed.
        if (position !== lastPosition) {
          lastPosition = position
          resetProgressDeadline()
        }
        return handlers.timeUpdate(progress)
    }
  }

  /** Addresses that have ended are the owner's to renew; anything else is a reason to go on in the page. */
  function fail(position?: number, code?: unknown): void {
    const hasExpired = Date.parse(surface.expiresAt ?? '') <= serverNowMs()
    // A refusal keeps its own code whatever the clock says. With expired addresses any other
    // failure, even one without a code, becomes 'auth_expired'.
    const cause = code === 'http_403' ? 'http_403' : hasExpired ? 'auth_expired' : undefined
    if (!cause) return fallBack(position)
    dispose()
    // The place goes along with the error here, so onFallback is called without one.
    handlers.error({ detail: { errCode: cause } }, seek?.positionSeconds ?? position ?? lastPosition)
    onFallback()
  }

  /** The picture counts once both have told: the player that drew it, and the page that lets it be seen. */
  function reportFirstFrame({ timeOriginMs, receivedAtMs, receivedAtUnixMs, nowMs, unixMs }: EntryPaint): void {
    clearTimeout(frameDeadline)
    const { mediaId, generation, surfaceId, boundAtMs, boundAtUnixMs } = surface
    handlers.firstVisibleFrame({
      mediaId,
      generation,
      surfaceId,
      boundAtMs,
      boundAtUnixMs,
      frameSignal,
      logicTimeOriginMs: surface.timeOriginMs,
      renderTimeOriginMs: timeOriginMs,
      surfaceReceivedAtMs: receivedAtMs,
      surfaceReceivedAtUnixMs: receivedAtUnixMs,
      srcSetAtMs: 0,
      metadataAtMs: 0,
      playingAtMs: 0,
      firstVisibleAtMs: nowMs,
      firstVisibleAtUnixMs: unixMs,
      revealConfirmedAtMs: nowMs,
    })
  }

  return {
    start(webViewId: string, isCover: boolean): void {
      // Set before the native calls, because a failing call disposes at once and has to find this
      // timer to clear it.
      frameDeadline = setTimeout(() => fallBack(), FIRST_FRAME_LIMIT_MS)
      tryNative((native) => {
        native.setEntryVideoFit(token, isCover)
        native.attachEntryVideo(token, webViewId)
      })
      void poll()
    },
    command(next: NumberedSurfaceCommand | null): void {
      command = next
      sendCommands()
    },
    setFast(next: boolean): void {
      isFast = next
      if (isReady) applyRate()
    },
    setCover: (isCover: boolean) => tryNative((native) => native.setEntryVideoFit(token, isCover)),
    receiveLayout(next: EntryLayout): void {
      if (isDisposed) return
      layout = next
      if (isReady) applyLayout()
    },
    reportPaint(next: EntryPaint): void {
      // The first paint is the one that counts. If it comes before the player's first frame, it is
      // kept and takeFirstFrame reports it.
      if (isDisposed || paint) return
      paint = next
      if (hasFrame) reportFirstFrame(next)
    },
    hasFrame: () => hasFrame,
    dispose,
  }
}
