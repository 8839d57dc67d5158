import { shallowRef } from 'vue'
import { withQuery } from '@/lib/query'
import { onLoad, onUnload, redirectPage } from '@/platform/page-host'
import { exactStringOrNull } from './live-command-values'
import { createPremiereLiveController } from './live-controller'
import type { LiveRole } from './live-session'
import { placeFrom } from './live-shown'
import { conferenceRoomUrl, PREMIERE_SCENE_PAGES, type LiveScene } from './scenes'

const pages: Partial<Record<LiveScene, string>> = PREMIERE_SCENE_PAGES

interface ScenePage {
  scene: keyof typeof PREMIERE_SCENE_PAGES
  requestedRole: LiveRole
  surfaceIdPrefix: string
}

/**
 * A premiere is followed in its room, so a page of one scene hands over to it at once. Without a premiere the page says so;
 * with `visualSeed=1` it shows its scene on samples.
 */
export function usePremiereScenePage({ scene, requestedRole, surfaceIdPrefix }: ScenePage) {
  const live = createPremiereLiveController({ requestedRole, surfaceIdPrefix })
  const visualSeed = shallowRef(false)

  onLoad((query) => {
    visualSeed.value = query.visualSeed === '1'
    if (visualSeed.value) live.setComposition({ kind: 'preview', visualSeed: true })
    const place = placeFrom(query, { premiereId: '', releaseId: '', requestedRole })
    const roomUrl = conferenceRoomUrl(scene, { ...place, ticketId: exactStringOrNull(query.ticketId) ?? '' })
    return roomUrl && !visualSeed.value ? redirectPage(roomUrl) : live.bootstrap(query)
  })
  onUnload(live.dispose)

  /** Samples lead on to the samples of other scenes. */
  function previewUrl(next: LiveScene): string | null {
    const path = pages[next]
    const { premiereId, releaseId, requestedRole: role } = live
    if (!path || !visualSeed.value || !premiereId) return null
    return withQuery(path, { premiereId, releaseId, role, visualSeed: 1 })
  }

  return { live, visualSeed, previewUrl }
}
