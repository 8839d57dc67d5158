import { getConsumerSession } from '@/api/consumer-auth'
import { hasConsumerSession } from '@/features/account/session-guard'
import type { EpisodeNeighbours } from './episode-neighbours'
import { UNKNOWN_ENGAGEMENT, type PlayerPageCore } from './player-page-core'
import type { ProgressTracking } from './progress-tracking'

interface SessionParts {
  neighbours: EpisodeNeighbours
  progress: ProgressTracking
}

/** Nothing that one viewer has seen stays for the next. */
export function createPlayerSession(core: PlayerPageCore, { neighbours, progress }: SessionParts) {
  const { view, memory } = core
  const session = getConsumerSession()

  function check(reloads: boolean): void {
    view.isSignedIn.value = hasConsumerSession()
    if (memory.lease.isCurrent()) return
    memory.lease = session.captureSession()
    reset()
    if (reloads && view.isReady.value && memory.releaseId && !memory.isUnloaded) core.reload()
  }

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
    progress.dispose()
    Object.assign(view.engagement, { like: UNKNOWN_ENGAGEMENT, favorite: UNKNOWN_ENGAGEMENT })
    neighbours.reset()
    memory.access = null
  }

  return { check, dispose: session.subscribe(() => check(true)) }
}
