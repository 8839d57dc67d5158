/*
 * Keeps two separate states: which asset of the focused story is looked at, and whether the drawer
 * is open. `show` checks a wanted view against the project and writes it to the page cache. `open`
 * puts up a first view at once and lets the kept one replace it, provided nothing has changed
 * during the read. Watchers close the drawer for the contract and pass reading times to the
 * metrics.
 */
import { computed, shallowRef, watch } from 'vue'
import { showToast } from '@/platform/messages'
import { getPageCache, PAGE_CACHE_DOMAIN_CREATE_ASSETS_VIEW, PAGE_CACHE_LONG_TTL_MS } from '@/platform/page-cache'
import { creationMetrics } from '../../chat/requests/creation-metrics'
import { decodeAssetReadTarget, type AssetReadTarget } from '../../chat/writing/contract-card'
import { encodeOwnerSegment } from '../../chat/writing/owner-notes'
import { outlineChapterList } from '../../project/asset-details'
import { assetStageOrder, isNativeDirectionProject } from '../../project/asset-reading'
import type { AssetStage, CreationProject } from '../../project/creation-project'

const CACHE_VERSION = 1

function keepView(view: AssetReadTarget): void {
  const key = encodeOwnerSegment(view.storyId)
  const cache = getPageCache()
  // Not awaited: the view is on the screen without waiting for the cache.
  void cache.write(PAGE_CACHE_DOMAIN_CREATE_ASSETS_VIEW, key, CACHE_VERSION, view, PAGE_CACHE_LONG_TTL_MS)
}

async function readView(storyId: string): Promise<AssetReadTarget | null> {
  const key = encodeOwnerSegment(storyId)
  const kept = await getPageCache().read(PAGE_CACHE_DOMAIN_CREATE_ASSETS_VIEW, key, CACHE_VERSION)
  return decodeAssetReadTarget(kept?.data, storyId)
}

interface DrawerParts {
  focusedStoryId(): string | null
  project(): CreationProject | null
  /** Until the chat has been read, nobody knows which story is meant. */
  isRestoring(): boolean
  /** The contract for the whole story is on the screen. */
  hasContract?(): boolean
}

export type AssetsDrawer = ReturnType<typeof createAssetsDrawer>

/** Which asset somebody looks at. Looking never changes what the talk is about. */
export function createAssetsDrawer({ focusedStoryId, project, isRestoring, hasContract }: DrawerParts) {
  const isOpen = shallowRef(false)
  const view = shallowRef<AssetReadTarget | null>(null)
  /** What has been drafted is shown once by itself. */
  const shownDrafts = new Set<string>()

  const close = (): void => void (isOpen.value = false)
  const isOfFocused = (): boolean => view.value !== null && view.value.storyId === focusedStoryId()

  // The project at hand may belong to another story than the focused one. It then counts as
  // unknown, so its stages and chapters aren't used.
  function shownProject(storyId: string): CreationProject | null {
    const shown = project()
    return shown?.storyId === storyId ? shown : null
  }

  function show(stage: AssetStage, chapterId?: string): void {
    const storyId = focusedStoryId()
    if (!storyId) return
    // Without a project there is nothing to check against, and stage and chapter are taken as
    // asked.
    const known = shownProject(storyId)
    const isKnownStage = !known || assetStageOrder(known).includes(stage)
    const isKnownChapter = !known || outlineChapterList(known).some(({ id }) => id === chapterId)
    const isChapter = stage === 'outline' && Boolean(chapterId) && isKnownChapter
    // An unknown stage becomes `direction`. A chapter `c9` that the outline no longer has leaves
    // `{ storyId, stage: 'outline' }`, the list of chapters, and the toast below says so.
    const next = { storyId, stage: isKnownStage ? stage : 'direction', ...(isChapter && { chapterId }) } as const
    view.value = next
    keepView(next)
    if (chapterId && !isChapter) showToast({ text: '这章已不在当前大纲中，已返回目录。' })
  }

  async function open(): Promise<void> {
    if (isRestoring() || hasContract?.()) return
    const storyId = focusedStoryId()
    if (!storyId) return void showToast({ text: '先和Yarvi聊聊，确定想写的故事方向。' })
    isOpen.value = true
    // A view that is already set for this story wins over the kept one.
    if (isOfFocused()) return
    const first = { storyId, stage: shownProject(storyId)?.focus.stage ?? 'direction' } as const
    // Shown while the cache is read, so the open drawer has a view for this story from the start.
    view.value = first
    const last = await readView(storyId)
    // Compared by identity: each `show` sets a new object, so a choice made during the read isn't
    // overwritten. Nor is the kept view applied once the drawer is closed or another story has the
    // focus.
    if (last && isOpen.value && view.value === first && focusedStoryId() === storyId) show(last.stage, last.chapterId)
  }

  // What has made room for the contract doesn't come back by itself.
  watch(
    () => hasContract?.(),
    (isShown) => void (isShown && close()),
    { flush: 'sync' },
  )

  // How long somebody reads.
  watch(
    () => (isOpen.value && view.value ? `${view.value.storyId} ${view.value.stage}` : ''),
    () => {
      // Ends the previous reading before a new one is entered, and on closing just ends it.
      // Turning from one chapter to another leaves the key above the same, so the time runs on.
      creationMetrics.stopAssetRead()
      if (isOpen.value && view.value) creationMetrics.enterAssetRead(view.value.storyId, view.value.stage)
    },
  )

  return {
    isOpen: computed(() => isOpen.value),
    view: computed(() => view.value),
    show,
    open,
    openAt(stage: AssetStage): void {
      // Goes first, so that `open` finds a view of the focused story and leaves the cache alone.
      show(stage)
      void open()
    },
    close,
    back(): void {
      // From a chapter the way back leads to the outline; from anywhere else it closes the drawer.
      if (view.value?.chapterId) show('outline')
      else close()
    },
    /** Follows a notice in the chat. */
    showNoticed({ storyId, stage, chapterId }: AssetReadTarget): void {
      // While the contract is on the screen, a notice changes neither the view nor the drawer.
      if (hasContract?.()) return
      if (storyId !== focusedStoryId()) return void showToast({ text: '请先回到这条通知所属的故事。' })
      show(stage, chapterId)
      isOpen.value = true
    },
    /** Turns to a new background, and to new characters, the first time that they are there. */
    noticeDrafts(read: CreationProject): void {
      if (isNativeDirectionProject(read)) return
      const stages =
        read.assetFlow === 'five_assets' ? (['background', 'characters'] as const) : (['characters'] as const)
      for (const stage of stages) {
        // Stage and story together, so a draft in another story still gets its turn.
        const key = `${stage} ${read.storyId}`
        if (!read.assets[stage]?.draft || shownDrafts.has(key)) continue
        shownDrafts.add(key)
        // Changes the view but doesn't open the drawer. When both drafts are new in one read, the
        // characters come last and stay.
        if (view.value?.storyId !== read.storyId || view.value.stage !== stage) show(stage)
      }
    },
    // The next `open` reads the kept view again. `shownDrafts` is left as it is, so drafts shown
    // before don't turn the view a second time.
    forget(): void {
      close()
      view.value = null
    },
  }
}
