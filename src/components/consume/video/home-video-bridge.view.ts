/*
 * Turns the surfaces that a component sets into one bound video in its page. A surface is
 * announced to the component, waits as pending until its mount root is in the page, and is then
 * bound, with a video from the page's pool if it asks for that and the pool has one. The command
 * and the rate are kept apart from the video, so they may arrive before it and are applied once a
 * new one is bound. A video ends in destroyVideo, which clears the binding before it gives the
 * element back.
 */
import { writeLog } from '@/platform/log'
import type { ViewContext, ViewModule } from '@/platform/view-link'
import { recordNextVideoEvent } from '../neighbour/next-video-events.view'
import { neighborVideoPoolOf } from '../neighbour/neighbor-video-pool.view'
import { releaseVideo } from '../neighbour/pooled-video'
import type { NumberedSurfaceCommand } from '../surface-commands'
import { bindVideo, type BoundVideo, type SurfaceReceipt } from './bound-video.view'
import { hideControlsIn } from './configure-video.view'
import { leaveLastPicture } from './last-picture.view'
import type { HomeVideoCalls, HomeVideoWatched, RenderRate, RenderSurface } from './render-surface'

const MOUNT_RETRY_MS = 16
const NO_OWNER = 'LUMO_HOME_VIDEO 当前运行未注入 ViewContext.call（view 模块未绑定），video surface 已禁用'

/** Shows the surfaces of one component as videos in its page, one at a time. */
export function homeVideoBridge({ call, page }: ViewContext<HomeVideoCalls>): ViewModule<HomeVideoWatched> {
  const pool = neighborVideoPoolOf(page)
  let bound: BoundVideo | undefined
  let pending: { surface: RenderSurface; receipt: SurfaceReceipt } | undefined
  let mountRetry: ReturnType<typeof setTimeout> | undefined
  let command: NumberedSurfaceCommand | null = null
  let rate: RenderRate | null = null
  let lastSequence = 0
  let surfaceCount = 0
  let hasWarned = false

  function changeSurface(surface: RenderSurface | null): void {
    surfaceCount += 1
    // Taken on arrival, so the times don't include the wait for the mount root.
    const receipt: SurfaceReceipt = {
      receivedAtMs: performance.now(),
      receivedAtUnixMs: Date.now(),
      callbackSequence: surfaceCount,
      receivedSourceLength: surface?.sourceUrl.length ?? 0,
    }
    // With nobody to hear of it a new surface is refused here, but null still goes on and takes
    // the old video away.
    if (!tellTransition(surface, receipt) && surface) return warnOfMissingOwner()
    // A retry left over from the former surface would run beside the one that mount may start now.
    clearTimeout(mountRetry)
    pending = surface ? { surface, receipt } : undefined
    if (surface) mount()
    else destroyVideo()
  }

  /** False when nobody is there to hear of the video. */
  function tellTransition(next: RenderSurface | null, receipt: SurfaceReceipt): boolean {
    // Called before anything is bound or destroyed, so hadVideo and the current fields describe
    // the video that is about to be replaced.
    return call('handleRenderSurfaceTransition', {
      callbackSequence: receipt.callbackSequence,
      nextPresent: next !== null,
      nextMediaId: next?.mediaId ?? null,
      nextGeneration: next?.generation ?? null,
      receivedSourceLength: receipt.receivedSourceLength,
      hadVideo: bound !== undefined,
      currentSourceLength: bound?.video.getAttribute('src')?.length ?? 0,
      currentVideoConnected: bound?.video.isConnected ?? false,
      rootConnected: next !== null && page.find(next.mountRootId) !== null,
    })
  }

  function warnOfMissingOwner(): void {
    if (!hasWarned) writeLog({ level: 'warning', source: 'components/consume/HomeWebviewVideo', message: NO_OWNER })
    hasWarned = true
  }

  function mount(): void {
    if (!pending) return
    const { surface, receipt } = pending
    const root = page.find(surface.mountRootId)
    if (!root) {
      // The surface may arrive before its root is drawn. The search goes on every 16 ms without a
      // limit, until the root is there or the timer is cleared; the old video stays bound
      // meanwhile.
      mountRetry = setTimeout(mount, MOUNT_RETRY_MS)
      return
    }
    pending = undefined
    bind(surface, root, receipt)
  }

  function bind(surface: RenderSurface, root: HTMLElement, receipt: SurfaceReceipt): void {
    // The same surface with a source keeps its video, so playback isn't torn down for a mere
    // update of the data.
    if (bound?.isFor(surface) && bound.hasSource()) return bound.accept(surface, receipt)
    destroyVideo()
    if (!surface.sourceUrl) return tellMissingSource(surface, receipt)
    hideControlsIn(root)
    const taken = surface.experimentalPrepare ? pool.take(surface, root) : null
    const own = bindVideo({ surface, root, receipt, taken, call })
    bound = own
    if (surface.experimentalPrepare) {
      // The pool may call back when another video is already bound; the comparison keeps that one
      // alive.
      pool.setForeground(own.video, surface, root, () => {
        if (bound === own) leaveCard()
      })
    }
    if (taken) {
      const { resource, task, video } = taken
      const { mediaId, generation } = task
      recordNextVideoEvent({ stage: 'bound-prepared', resource, mediaId, generation, currentTime: video.currentTime })
    }
    // Both read bound, so they have to come after it is set.
    applyCommand()
    applyRate()
  }

  function tellMissingSource({ mediaId, generation }: RenderSurface, receipt: SurfaceReceipt): void {
    const { callbackSequence, receivedSourceLength } = receipt
    const nothing = { readyState: 0, networkState: 0, paused: true, currentTime: 0, videoWidth: 0, videoHeight: 0 }
    const noSource = { errorCode: null, sourceLength: 0, hasSourceAttribute: false, hasCurrentSource: false }
    const identity = { mediaId, generation }
    const facts = { ...nothing, ...noSource, callbackSequence, receivedSourceLength }
    call('handleRenderBridgeDiagnostic', { stage: 'missing-source', ...identity, ...facts })
    call('handleRenderVideoEvent', { type: 'error', code: 'html5_missing_source', ...identity })
  }

  /** A command for a surface that isn't there yet waits for it. */
  function applyCommand(): void {
    // After number 4 was obeyed, another 4 is ignored and a 5 is carried out. A command for
    // another surface leaves lastSequence alone, so it can still run when that surface is bound.
    if (!command || !bound?.isSurface(command.surfaceId) || command.sequence <= lastSequence) return
    lastSequence = command.sequence
    bound.obey(command)
  }

  function applyRate(): void {
    // A rate meant for another surface doesn't carry over: the video then runs at 1.
    bound?.setRate(rate && bound.isSurface(rate.surfaceId) ? rate.rate : 1)
  }

  function destroyVideo(): void {
    const old = bound
    // Cleared first, so that a foreground callback during the release finds another value than its
    // own and doesn't come back in here.
    bound = undefined
    // The kept command may be obeyed once more by the next video, if that shows the same surface.
    lastSequence = 0
    if (!old) return
    old.detach()
    if (!pool.releaseForeground(old.video)) releaseVideo(old.video)
  }

  function leaveCard(): void {
    // The picture is drawn from the video, so this has to happen before the element is given up.
    if (bound) leaveLastPicture(bound.video, bound.root)
    destroyVideo()
  }

  const handlers: { [Name in keyof HomeVideoWatched]: (next: HomeVideoWatched[Name]) => void } = {
    surfaceState: changeSurface,
    commandState(next) {
      command = next
      applyCommand()
    },
    rateState(next) {
      rate = next
      applyRate()
    },
  }

  return {
    change: (name, next) => handlers[name](next),
    destroy() {
      // A retry that outlived the module would bind a video that nobody destroys.
      clearTimeout(mountRetry)
      pending = undefined
      leaveCard()
    },
  }
}
