/*
 * Empties and refills the page when the session changes. The visitor callbacks and `check` both
 * renew the lease through `enter`; `check` does so only once the old lease has lapsed. What was
 * open stays in `memory`, so the same episode can be loaded for the next viewer.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { hasConsumerSession } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import type { EpisodeNeighbours } from './episode-neighbours'
import { UNKNOWN_ENGAGEMENT, type PlayerPageCore } from './player-page-core'
import type { ProgressTracking } from './progress-tracking'

interface SessionParts {
  neighbours: EpisodeNeighbours
  progress: ProgressTracking
  /** Reads what is the viewer's own while the episode plays on. */
  readViewer(): Promise<void>
}

/** Nothing that one viewer has seen stays for the next. */
export function usePlayerSession(core: PlayerPageCore, { neighbours, progress, readViewer }: SessionParts) {
  const { view, memory, playback } = core

  function enter(): void {
    view.isSignedIn.value = hasConsumerSession()
    memory.lease = getConsumerSession().captureSession()
  }

  useVisitor({
    read() {
      enter()
      if (!isOpen()) return
      const { status } = playback.snapshot.value.descriptorState
      // With a model and a usable descriptor, playback is left alone and just the viewer's own
      // data is read; any other status loads everything again.
      if (view.model.value && (status === 'available' || status === 'refreshing')) void readViewer()
      else core.reload()
    },
    forget() {
      enter()
      reset()
    },
  })

  const isOpen = (): boolean => view.isReady.value && memory.releaseId !== '' && !memory.isUnloaded

  /** A session may also end without a word. */
  function check(reloads: boolean): void {
    view.isSignedIn.value = hasConsumerSession()
    if (memory.lease.isCurrent()) return
    // The new lease has to be in place before the reload, or its work would start under the lapsed
    // one.
    enter()
    reset()
    if (reloads && isOpen()) core.reload()
  }

  // `releaseId` and `episodeId` are left as they are: `isOpen` and the reload after this depend on
  // them.
  function reset(): void {
    memory.accessLease = null
    neighbours.forgetDirection()
    neighbours.forgetDenied()
    view.model.value = null
    view.card.value = null
    view.filingNumber.value = null
    view.isSelectorOpen.value = false
    view.isShareOpen.value = false
    core.closeComments()
    view.jumpTargetId.value = null
    memory.nextEpisodeId = null
    // This still flushes a last position, but the reporter asks the session check it captured at
    // its start before it submits.
    progress.dispose()
    Object.assign(view.engagement, { like: UNKNOWN_ENGAGEMENT, favorite: UNKNOWN_ENGAGEMENT })
    neighbours.reset()
    memory.access = null
  }

  return { check }
}
