/*
 * Ties one scene's page to a live controller and decides when the page gives way to another. load
 * comes first and picks one of three ways: samples, a redirect to the room, or a connection where
 * no room address can be made. The flags isActive and hasLeft then guard the redirects that a
 * change of scene brings, so a hidden or already replaced page does not navigate.
 */
import { readonly, ref, watch } from 'vue'
import { withQuery } from '@/lib/query'
import { exactStringField } from '../../launch-targets'
import { createPremiereLiveController } from '../../live/live-controller'
import type { PremiereLiveController, PremiereLiveControllerOptions } from '../../live/live-controller-types'
import { conferenceRoomUrl, PREMIERE_SCENE_PAGES, type LiveScene } from '../../live/scenes'
import type { PageScene } from './scene-pages'

interface ScenePageOptions extends Pick<PremiereLiveControllerOptions, 'requestedRole' | 'surfaceIdPrefix'> {
  currentScene: PageScene
  replacePage: (url: string) => unknown
  createController?: (options: PremiereLiveControllerOptions) => PremiereLiveController
}

type PageQuery = Readonly<Record<string, unknown>>

/** A page for one scene. A real premiere is followed in its room, and this page leads there. */
export function usePremiereScenePage(options: ScenePageOptions) {
  const { currentScene, requestedRole, surfaceIdPrefix, replacePage } = options
  const { createController = createPremiereLiveController } = options
  const live = createController({ requestedRole, surfaceIdPrefix })
  const visualSeed = ref(false)
  let isActive = false
  let hasLeft = false

  function leaveFor(url: string): void {
    // Both flags are set before the controller is suspended, so a scene change during the
    // departure finds followScene closed and cannot start a second redirect.
    hasLeft = true
    isActive = false
    live.suspend()
    void replacePage(url)
  }

  /** The evening has gone on. */
  function followScene(): void {
    const [scene, url] = [live.scene.value, live.sceneUrl.value]
    // 'unavailable' is no destination: the page stays where it is.
    const isElsewhere = scene !== 'unavailable' && scene !== currentScene
    if (isActive && !hasLeft && !visualSeed.value && url && isElsewhere) leaveFor(url)
  }

  // Looks at the scene on both sides of the bootstrap: a state that already points elsewhere saves
  // the request, and a fresh answer may point elsewhere too. If the page was hidden during the
  // wait, isActive stops the second look.
  async function connect(query?: PageQuery): Promise<void> {
    followScene()
    if (hasLeft) return
    await live.bootstrap(query)
    followScene()
  }

  const stopFollowing = watch([live.scene, live.sceneUrl], followScene)

  return {
    live,
    /** The page shows samples, and asks no server. */
    visualSeed: readonly(visualSeed),
    async load(query: PageQuery): Promise<void> {
      visualSeed.value = query.visualSeed === '1'
      hasLeft = false
      isActive = true
      live.setComposition(visualSeed.value ? { kind: 'preview', visualSeed: true } : { kind: 'production' })
      if (visualSeed.value) return live.bootstrap(query)
      const asked = exactStringField(query, 'role')
      const isKnown = asked === 'viewer' || asked === 'creator'
      const room = conferenceRoomUrl(currentScene, {
        premiereId: exactStringField(query, 'premiereId'),
        releaseId: exactStringField(query, 'releaseId'),
        // A viewer's page hands on the role that its address names, or none: the room then asks the server who comes.
        requestedRole: asked && (isKnown || requestedRole === 'viewer') ? asked : requestedRole,
        ticketId: exactStringField(query, 'ticketId'),
      })
      // Without a usable premiere id there is no room address; connecting then lets the
      // controller's message say what is missing.
      if (room) leaveFor(room)
      else await connect(query)
    },
    async show(): Promise<void> {
      // After a redirect, connecting would wake the controller that leaveFor has suspended.
      if (hasLeft || visualSeed.value) return
      isActive = true
      await connect()
    },
    hide(): void {
      isActive = false
      live.suspend()
    },
    dispose(): void {
      isActive = false
      // The watcher stops before the controller is disposed of, so changes made on the way out are
      // not followed.
      stopFollowing()
      live.dispose()
    },
    /** The same premiere's page of another scene, on samples. */
    previewUrl(scene: LiveScene): string | null {
      // The `in` test backs the cast below: 'opening-ceremony' has no page and yields null instead
      // of a broken address.
      if (!visualSeed.value || !live.premiereId.trim() || !(scene in PREMIERE_SCENE_PAGES)) return null
      const { premiereId, releaseId, requestedRole: role } = live
      // The next page's load reads this visualSeed as '1', which keeps a preview among previews.
      return withQuery(PREMIERE_SCENE_PAGES[scene as PageScene], { premiereId, releaseId, role, visualSeed: 1 })
    },
  }
}
