import { shallowRef } from 'vue'
import type { PlayerAdapter, SurfaceEvent } from '@/components/consume/player-types'
import { createVideoPlayerAdapter } from '@/components/consume/video-player-adapter'
import type { VideoSurface } from '@/components/consume/video-surface'
import { serverNowMs } from '@/platform/clock'
import { createVideoContextAdapter } from '@/platform/video-context'
import type { DramaPreviewDescriptor } from './drama-preview'

/** So long before a lease ends, the next one is asked for. */
const RENEWAL_MS = 30_000

interface PreviewWishes {
  /** The lease is about to end. */
  refresh(): void
  /** The video can't go on. */
  fail(): void
}

/** Plays leased videos. A renewed lease goes on in the same second, playing or paused as before. */
export function createOwnerPreviewPlayer(wishes: PreviewWishes) {
  const surface = shallowRef<VideoSurface | null>(null)
  let adapter: PlayerAdapter | undefined
  let lease: DramaPreviewDescriptor | undefined
  let generation = 0
  let timers: ReturnType<typeof setTimeout>[] = []
  let wantsToPlay = true
  let positionSeconds = 0
  /** Where a new video has to begin before it tells where it is. */
  let startSeconds = 0

  function bind(next: DramaPreviewDescriptor): void {
    const isRenewal = lease?.mediaId === next.mediaId && lease.generation === next.generation
    if (!isRenewal) {
      wantsToPlay = true
      positionSeconds = 0
    }
    startSeconds = positionSeconds
    lease = next
    release()
    generation += 1
    const own = createVideoPlayerAdapter({
      surfaceIdPrefix: `drama-owner-preview-${generation}`,
      renderSurface: (shown) => (surface.value = shown),
      createContext: createVideoContextAdapter,
    })
    adapter = own
    own.subscribe((event) => {
      if (adapter === own) take(event, own)
    })
    const { mediaId, sourceUrl, expiresAt } = next
    own.bind({ mediaId, sourceUrl, expiresAt, generation: next.generation, mediaGeneration: next.generation })
    watchLease(Math.max(0, Date.parse(expiresAt) - serverNowMs()), isRenewal)
  }

  function take(event: SurfaceEvent, player: PlayerAdapter): void {
    switch (event.type) {
      case 'ready':
        if (startSeconds > 0) player.seek(startSeconds)
        startSeconds = 0
        if (wantsToPlay) player.play()
        return
      case 'playing':
        wantsToPlay = true
        return
      case 'paused':
      case 'ended':
        wantsToPlay = false
        return
      case 'progress':
      case 'seeked':
        if (startSeconds === 0) positionSeconds = event.positionSeconds
        return
      case 'failed':
        return wishes.fail()
      case 'buffering':
      case 'first-frame':
        return
    }
  }

  function watchLease(remainingMs: number, isRenewal: boolean): void {
    // Where leases are short, or the phone's clock is ahead, one request would follow the other and nothing would play.
    const pauseMs = isRenewal ? remainingMs / 2 : 0
    const end = (): void => {
      adapter?.pause()
      wishes.fail()
    }
    timers = [setTimeout(wishes.refresh, Math.max(pauseMs, remainingMs - RENEWAL_MS)), setTimeout(end, remainingMs)]
  }

  function release(): void {
    for (const timer of timers) clearTimeout(timer)
    timers = []
    const released = adapter
    adapter = undefined
    released?.dispose()
  }

  return { surface, bind, dispose: release, wantsToPlay: () => wantsToPlay }
}
