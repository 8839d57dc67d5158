/*
 * Gathers what a page shows from the session state, the outlook, the player and the page's
 * address. Most values are computed and follow their sources by themselves; some refs of the
 * outlook and the player are handed through as they are. `placeFrom` reads the address into a
 * place, which then supplies the details of the room's address. A visual sample overrides role,
 * phase, connection and media message, so that it can be shown without a server.
 */
import { computed, type ShallowRef } from 'vue'
import type { LiveComposition, PremierePageQuery } from './live-controller-types'
import { exactStringOrNull } from '@/lib/safe-id'
import type { createLiveOutlook } from './live-outlook'
import { isStitchedProgram, type LiveRole, type LiveSessionState } from './live-session'
import { mediaKindOf, mediaMessageOf } from './live-values'
import { conferenceRoomUrl } from './scenes'
import type { PremiereStagePlayer } from './stage-player'

/** What the page's address asked for. */
export interface PremierePlace {
  premiereId: string
  releaseId: string
  requestedRole: LiveRole
}

/** What the address doesn't say stays as it was. */
export const placeFrom = (query: PremierePageQuery, before: PremierePlace): PremierePlace => ({
  premiereId: exactStringOrNull(query.premiereId) ?? before.premiereId,
  releaseId: exactStringOrNull(query.releaseId) ?? before.releaseId,
  requestedRole: query.role === 'viewer' || query.role === 'creator' ? query.role : before.requestedRole,
})

interface Sources {
  /**
   * Shown for a visual sample only; otherwise the role the server confirmed counts.
   */
  role: LiveRole
  state: Readonly<ShallowRef<LiveSessionState>>
  place: Readonly<ShallowRef<PremierePlace>>
  composition: Readonly<ShallowRef<LiveComposition>>
  outlook: ReturnType<typeof createLiveOutlook>
  player: PremiereStagePlayer
}

/** What a page can show, computed from what is known. Samples look connected. */
export function createShownValues({ role, state, place, composition, outlook, player }: Sources) {
  // Takes both: a preview without the seed shows the real session state.
  const visualFixture = computed(() => composition.value.kind === 'preview' && composition.value.visualSeed === true)
  const unavailableReason = computed(() => player.snapshot.value.unavailableReason)
  // An ended film is not yet the end of the playback: with separate items it closes just one of
  // them, so this is joined with the test for a stitched program below.
  const hasEnded = computed(() => player.snapshot.value.state === 'ended')

  return {
    state,
    surface: player.surface,
    surfaceCommand: player.command,
    playerSnapshot: player.snapshot,
    visualFixture,
    displayRole: computed(() => (visualFixture.value ? role : state.value.role)),
    displayPhase: computed(() => (visualFixture.value ? 'interactive' : outlook.displayPhase.value)),
    connected: computed(() => visualFixture.value || state.value.connected),
    stitchedPlaybackEnded: computed(() => hasEnded.value && isStitchedProgram(state.value.program)),
    screeningTailActive: outlook.isTail,
    screeningProgress: outlook.progress,
    scene: outlook.scene,
    sceneUrl: computed(() => {
      // The session's own premiere goes first, and the address fills in while the session has
      // none. Spread last below, it replaces the id in the place.
      const premiereId = state.value.premiereId || place.value.premiereId
      return conferenceRoomUrl(outlook.scene.value, { ...place.value, premiereId })
    }),
    mediaKind: computed(() => mediaKindOf(state.value, outlook.isTail.value)),
    mediaMessage: computed(() => (visualFixture.value ? null : mediaMessageOf(state.value, unavailableReason.value))),
  }
}
