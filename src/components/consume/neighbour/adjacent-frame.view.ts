/*
 * Lays a canvas with a video's first picture over its card and decides, with each binding, whether
 * the present canvas stays, adapts or makes way. A new search listens for a prepared video, looks
 * for one already there, then tries the image address and last a decode of its own. Whatever draws
 * first ends the search and frees the other sources. One frame is current at a time, and release,
 * which its own timers and listeners also call, takes it out of there.
 */
import { serverNowMs } from '@/platform/clock'
import type { ViewContext, ViewModule } from '@/platform/view-link'
import { createLocalOpening } from './local-opening.view'
import { neighborDecodeQueueOf } from './neighbor-video-pool.view'
import { isConnectionConstrained } from './next-video-bridge.view'
import type { MediaIdentity } from './next-video-task'
import { drawOpening } from './opening-canvas.view'
import {
  findOpening,
  isSameMedia,
  PLAYBACK_PAINTED,
  videoRegionOf,
  WARM_OPENING,
  type WarmOpening,
} from './opening-mark'

const IMAGE_LIMIT_MS = 1800
const WARM_LIMIT_MS = 8000
/**
 * Beyond this, a setTimeout delay overflows and fires at once, so a far-off end would drop the
 * frame immediately.
 */
const LONGEST_TIMER_MS = 2_147_483_647

export interface FrameTask extends MediaIdentity {
  readonly sourceUrl: string
  readonly expiresAtMs: number
  readonly frameExpiresAtMs?: number
  readonly firstFramePath?: string
}

export interface FrameBinding {
  readonly hostId: string
  readonly task: FrameTask | null
  readonly imageUrl: string | null
  /** Whether the video itself may be decoded for its picture. */
  readonly allowLocalDecode: boolean
  /** The card's video is being prepared, and will have the picture. */
  readonly warm: boolean
  readonly selected: boolean
  readonly mediaId: string | null
  readonly mediaGeneration: number | null
}

const frameExpiryOf = ({ frameExpiresAtMs, expiresAtMs }: FrameTask): number => frameExpiresAtMs ?? expiresAtMs

interface ShownFrame {
  readonly isPainted: boolean
  allowDecode(isAllowed: boolean): void
  showCanvas(): void
  extend(task: FrameTask): void
  release(): void
}

/** Covers a neighbouring card with the first picture of its video, until the video itself has painted there. */
export function adjacentFrameView({ page }: ViewContext<object>): ViewModule<{ frameBinding: FrameBinding }> {
  let current: { task: FrameTask; isWarm: boolean; frame: ShownFrame } | undefined

  function bind(binding: FrameBinding): void {
    const { task, warm, selected, allowLocalDecode } = binding
    // A card that has lost its task is judged by the task of the frame it shows, so a painted
    // picture outlives the task until its own end.
    const latest = task ?? current?.task
    const isValid = latest !== undefined && frameExpiryOf(latest) > serverNowMs()
    if (current && isValid && isKept(current, binding)) {
      if (task && frameExpiryOf(task) > frameExpiryOf(current.task)) {
        current.task = task
        current.frame.extend(task)
      }
      if (!selected) current.frame.showCanvas()
      return
    }
    if (current && task && isValid && isSameTask(current.task, task)) {
      // Without a picture yet, a change of warm needs a fresh search, because the running one
      // holds the binding it began with.
      if (current.frame.isPainted || warm === current.isWarm) return current.frame.allowDecode(allowLocalDecode)
    }
    current?.frame.release()
    current = undefined
    const host = page.find(binding.hostId)
    // A new search needs an address that has not ended, while a painted frame needs only its own
    // end: with an address until 5000 and a picture until 9000, a frame painted earlier stays at
    // 6000, but none is begun.
    if (!task || !isValid || !host || task.expiresAtMs <= serverNowMs() || !isEnvironmentGood()) return
    const frame = show(binding, task, host)
    // A prepared video can be painted at once, an old one given up at once.
    if (frame) current = { task, isWarm: warm, frame }
  }

  const isEnvironmentGood = (): boolean => page.visible() && !isConnectionConstrained(page)

  function show(binding: FrameBinding, task: FrameTask, host: HTMLElement): ShownFrame | undefined {
    const region = videoRegionOf(host)
    const listening = new AbortController()
    const stops: Array<() => void> = []
    let canvas: HTMLCanvasElement | undefined
    let isSearching = true
    let isReleased = false
    let isDecodeAllowed = binding.allowLocalDecode
    let hasImageFailed = false
    let image: HTMLImageElement | undefined
    let imageLimit: ReturnType<typeof setTimeout> | undefined
    let warmLimit: ReturnType<typeof setTimeout> | undefined
    let expiry: ReturnType<typeof setTimeout> | undefined

    const local = createLocalOpening({
      host,
      sourceUrl: task.sourceUrl,
      queue: neighborDecodeQueueOf(page),
      // The turn to decode can come much later, so leave and surroundings are asked again at that
      // moment.
      isEnvironmentGood: () => isSearching && isDecodeAllowed && isEnvironmentGood(),
      onPicture: paint,
      onFailed: release,
    })

    function watch(): void {
      const checkEnvironment = (): void => {
        // Hidden pages and slow networks end only a search. A picture already drawn stays.
        if (isSearching && !isEnvironmentGood()) release()
      }
      const { signal } = listening
      stops.push(page.onConnection(checkEnvironment), page.onVisible(checkEnvironment))
      // Removing any element above the host takes it away too, hence the whole document is
      // observed.
      const observer = new MutationObserver(() => {
        if (!host.isConnected) release()
      })
      observer.observe(document, { childList: true, subtree: true })
      stops.push(() => observer.disconnect())
      region?.addEventListener(PLAYBACK_PAINTED, takePainted as EventListener, { signal })
      region?.addEventListener(WARM_OPENING, takeWarmOpening as EventListener, { signal })
      // A warm card does not decode for itself, so without this limit it could wait until its
      // expiry for a video that never comes.
      if (binding.warm) warmLimit = setTimeout(release, WARM_LIMIT_MS)
      expireWith(task)
    }

    function takePainted({ detail }: CustomEvent<MediaIdentity>): void {
      if (!isSameMedia(detail, task)) return
      // Hiding keeps the canvas for showCanvas when the viewer moves on. With none drawn yet there
      // is nothing left to cover, and the search ends.
      if (canvas) canvas.style.visibility = 'hidden'
      else release()
    }

    function takeWarmOpening({ detail }: CustomEvent<WarmOpening>): void {
      if (isSameMedia(detail, task)) paint(detail.video)
    }

    function expireWith(latest: FrameTask): void {
      clearTimeout(expiry)
      expiry = setTimeout(release, Math.min(frameExpiryOf(latest) - serverNowMs(), LONGEST_TIMER_MS))
    }

    function search(): void {
      const prepared = region && findOpening(region, task)
      if (prepared) paint(prepared)
      if (!isSearching) return
      if (binding.imageUrl) loadImage(binding.imageUrl)
      else failImage()
    }

    function loadImage(url: string): void {
      const loading = new Image()
      image = loading
      loading.crossOrigin = 'anonymous'
      loading.onload = () => paint(loading)
      loading.onerror = failImage
      imageLimit = setTimeout(failImage, IMAGE_LIMIT_MS)
      loading.src = url
    }

    function failImage(): void {
      dropImage()
      // Remembered, because leave to decode may be given only after the image has failed.
      hasImageFailed = true
      decodeIfAllowed()
    }

    function decodeIfAllowed(): void {
      if (isDecodeAllowed && hasImageFailed && isSearching && !binding.warm) local.queueUp()
    }

    function dropImage(): void {
      clearTimeout(imageLimit)
      if (!image) return
      image.onload = null
      image.onerror = null
      image = undefined
    }

    function paint(source: HTMLVideoElement | HTMLImageElement): void {
      if (!isSearching) return
      canvas = drawOpening(source)
      // An image that cannot be drawn leaves its time limit running, and that moves the search on
      // to decoding.
      if (!canvas) return
      host.append(canvas)
      finishSearch()
    }

    function finishSearch(): void {
      isSearching = false
      clearTimeout(warmLimit)
      dropImage()
      local.stop()
    }

    function release(): void {
      if (isReleased) return
      isReleased = true
      finishSearch()
      listening.abort()
      stops.forEach((stop) => stop())
      clearTimeout(expiry)
      canvas?.remove()
      canvas = undefined
      if (current?.frame === frame) current = undefined
    }

    const frame: ShownFrame = {
      get isPainted() {
        return canvas !== undefined
      },
      allowDecode(isAllowed) {
        isDecodeAllowed = isAllowed
        if (isAllowed) decodeIfAllowed()
        else local.stop()
      },
      showCanvas() {
        if (canvas) canvas.style.visibility = ''
      },
      extend: expireWith,
      release,
    }
    watch()
    search()
    // Given up during watch or search, the frame was not yet current, so only this undefined tells
    // bind.
    return isReleased ? undefined : frame
  }

  return {
    change: (_name, binding) => bind(binding),
    destroy: () => current?.frame.release(),
  }
}

/** A painted frame stays as long as it is of the same video. */
function isKept({ task, frame }: { task: FrameTask; frame: ShownFrame }, binding: FrameBinding): boolean {
  if (!frame.isPainted) return false
  const isSameCard =
    (!binding.mediaId || binding.mediaId === task.mediaId) &&
    (binding.mediaGeneration === null || binding.mediaGeneration === task.generation)
  const next = binding.task
  // An end earlier than the present one breaks the match: after 9000, a task until 5000 gives up
  // the frame, one until 12000 extends it.
  return isSameCard && (!next || (isSameMedia(next, task) && frameExpiryOf(next) >= frameExpiryOf(task)))
}

/**
 * A renewed address or end counts as a new task, so an unpainted search starts over with it.
 */
function isSameTask(one: FrameTask, other: FrameTask): boolean {
  return isSameMedia(one, other) && one.sourceUrl === other.sourceUrl && frameExpiryOf(one) === frameExpiryOf(other)
}
