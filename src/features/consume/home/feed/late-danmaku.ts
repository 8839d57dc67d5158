import { computed, shallowRef } from 'vue'
import { useLayer } from '@/platform/layers'
import type { DanmakuViewState } from '../../danmaku/use-episode-danmaku'
import { fetchLateParts, whenLatePartsCome } from '../load-late-parts'
import type { createHomeDanmaku } from './home-danmaku'
import type { HomeFeedCore } from './home-feed-core'

type HomeDanmaku = ReturnType<typeof createHomeDanmaku>

/** Nobody has switched danmaku off yet: that choice lasts until the app is closed. */
const NOT_YET: DanmakuViewState = Object.freeze({
  available: false,
  enabled: true,
  hydrated: true,
  composerOpen: false,
  draft: '',
  sending: false,
  clockAdvancing: false,
  items: [],
})

/** The feed's danmaku, which come after its first picture. Until then only a tap on their button brings them. */
export function createLateDanmaku(core: HomeFeedCore) {
  const danmaku = shallowRef<HomeDanmaku>()
  const isComposerWanted = shallowRef(false)
  let isOver = false
  let hasDraft = false

  function begin({ createHomeDanmaku: create }: Awaited<ReturnType<typeof fetchLateParts>>): void {
    if (danmaku.value || isOver) return
    danmaku.value = create(core)
    danmaku.value.bind()
    if (hasDraft) danmaku.value.restoreDraft()
  }

  async function compose(feedItemId?: string, needsLogin?: boolean): Promise<void> {
    const known = danmaku.value
    if (known) return known.compose(feedItemId, needsLogin)
    isComposerWanted.value = true
    // Who is asked whether to load the page anew may as well go on without them.
    const parts = await fetchLateParts().catch(() => undefined)
    if (parts) begin(parts)
    if (isComposerWanted.value) danmaku.value?.compose(feedItemId, needsLogin)
    isComposerWanted.value = false
  }

  // From the tap on there is something that a way back closes. It would leave the app.
  useLayer({ back: () => (isComposerWanted.value = false), isShown: () => isComposerWanted.value })

  whenLatePartsCome(begin)

  return {
    state: computed(() => danmaku.value?.state.value ?? NOT_YET),
    bind: () => danmaku.value?.bind(),
    reset: () => danmaku.value?.reset(),
    show: () => danmaku.value?.show(),
    hide: () => danmaku.value?.hide(),
    restoreDraft(): void {
      hasDraft = true
      danmaku.value?.restoreDraft()
    },
    compose,
    closeComposer: () => danmaku.value?.closeComposer(),
    updateDraft: (draft: string) => danmaku.value?.updateDraft(draft),
    submit: async (text: string) => danmaku.value?.submit(text),
    enable: () => danmaku.value?.enable(),
    disable: () => danmaku.value?.disable(),
    expired: (renderId: string) => danmaku.value?.expired(renderId),
    dispose(): void {
      isOver = true
      danmaku.value?.dispose()
    },
  }
}

export type LateDanmaku = ReturnType<typeof createLateDanmaku>
