import { computed, ref } from 'vue'
import { useNavigationBarAppearance } from '@/components/header/navigation-bar-appearance'
import { goUp, onHide, onLoad, onShow, onUnload, openPage, redirectPage, usePage } from '@/platform/page-host'
import { SCENE_PAGES, type PageScene } from './scene-pages'
import { usePremiereScenePage } from './use-premiere-scene-page'

export type ScenePage = ReturnType<typeof useScenePage>

/** What the pages of all scenes have in common. Their previews lead to each other in the order of the evening. */
export function useScenePage(scene: PageScene) {
  const { role, surfaceIdPrefix, backgroundColor } = SCENE_PAGES[scene]
  const page = usePage()
  const replacePage = (url: string) => redirectPage(page, url)
  const binding = usePremiereScenePage({ currentScene: scene, requestedRole: role, surfaceIdPrefix, replacePage })
  const { live, visualSeed, previewUrl } = binding
  const isShown = ref(false)
  let isFirstShow = true

  useNavigationBarAppearance(() => ({ foreground: 'light', backgroundColor }))
  onLoad((query) => void binding.load(query))
  onShow(() => {
    isShown.value = true
    // Loading has connected already.
    if (!isFirstShow) void binding.show()
    isFirstShow = false
  })
  onHide(() => {
    isShown.value = false
    binding.hide()
  })
  onUnload(binding.dispose)

  async function openPreview(next: PageScene): Promise<void> {
    const url = previewUrl(next)
    if (url) await openPage(url, {}, 'slide-in-right')
  }

  return {
    live,
    isShown,
    isPreview: visualSeed,
    message: computed(() => live.state.value.message),
    isConnecting: computed(() => !live.connected.value && !live.state.value.message),
    openPreview,
    async replaceWithPreview(next: PageScene): Promise<void> {
      const url = previewUrl(next)
      if (url) await replacePage(url)
    },
    /** To the page below, or to the scene before. `path` is where that stands without a premiere. */
    async goBackToPreview(previous: PageScene, path: string): Promise<void> {
      await goUp(previewUrl(previous) ?? path)
    },
  }
}
