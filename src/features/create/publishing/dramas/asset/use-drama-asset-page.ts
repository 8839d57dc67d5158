/*
 * Loads one of the person's own stories with the promo videos made from its adopted version, and
 * gives the page its state and actions. The id comes from the query, and each showing of the page
 * loads again once access is allowed. The list gives the story, the confirmation gives the version
 * id, and the video summaries are filtered by that id. Each load carries a visit check, so a late
 * answer writes nothing into a newer visit.
 */
import { readonly, ref, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { useAdmission } from '@/features/account/use-admission'
import { chineseTextOr } from '@/lib/chinese-text'
import { goBackOrSwitchTab, onShow, openPage } from '@/platform/page-host'
import { createStoryInboxApi } from '../../../stories/inbox/story-inbox-api'
import { promoShareCenterUrl } from '../../../works/promo-list'
import type { WorkItem } from '../../../works/work-item'
import { loadMyNovels } from '../my-works'
import { fetchCreatorPromoSummaries, type CreatorPromoSummary } from '../promo-summaries'

export type PromoPhase = 'loading' | 'ready' | 'error'

/** What was made of a story as video. Call it in the page's setup. */
export function useDramaAssetPage() {
  const novelId = ref('')
  const novel = shallowRef<WorkItem | null>(null)
  const statusMessage = ref<string | null>(null)
  const isLoading = ref(true)
  const promos = shallowRef<readonly CreatorPromoSummary[]>([])
  const promoPhase = ref<PromoPhase>('loading')
  const visit = usePageVisit(forget)

  // Leaves the id from the query standing, so a later load still knows which story to read.
  function forget(): void {
    novel.value = null
    statusMessage.value = null
    promos.value = []
  }

  const isAllowed = useAdmission((query) => {
    novelId.value = query.novelId ?? ''
    if (novelId.value) return
    statusMessage.value = '缺少故事标识'
    isLoading.value = false
  })
  onShow(() => void (isAllowed.value && load()))

  async function load(): Promise<void> {
    if (!novelId.value) return
    const isCurrent = visit.begin()
    isLoading.value = true
    const found = await findNovel(novelId.value)
    // Checked before the first write, so a load that was overtaken doesn't end the loading state
    // of its successor.
    if (!isCurrent()) return
    isLoading.value = false
    if (!found.ok) {
      // A story that is there already stays.
      if (!novel.value) statusMessage.value = chineseTextOr(found.message, '作品资料暂不可用')
      return
    }
    novel.value = found.data
    statusMessage.value = found.data ? null : '未找到故事作品'
    if (found.data) await loadPromos(found.data, isCurrent)
  }

  async function loadPromos(story: WorkItem, isCurrent: () => boolean): Promise<void> {
    promoPhase.value = 'loading'
    try {
      // Both reads run side by side, and if either throws, the catch leaves the earlier videos in
      // place.
      const [versionId, summaries] = await Promise.all([findVersionId(story), fetchCreatorPromoSummaries()])
      if (!isCurrent()) return
      // No version empties the list and counts as an error, unlike a version without videos, which
      // is ready with none.
      promos.value = versionId ? summaries.filter(({ novelVersionId }) => novelVersionId === versionId) : []
      promoPhase.value = versionId ? 'ready' : 'error'
    } catch {
      if (isCurrent()) promoPhase.value = 'error'
    }
  }

  return {
    isAllowed,
    load,
    novel: readonly(novel) as Readonly<typeof novel>,
    statusMessage: readonly(statusMessage),
    isLoading: readonly(isLoading),
    promos,
    promoPhase: readonly(promoPhase),
    openPromo: (assetId: string) => void openPage(promoShareCenterUrl({ assetId })),
    /** Roles belong to a video; a story that has none yet has no roles either. */
    manageRoles(): void {
      const assetId = promos.value[0]?.assetId ?? novelId.value
      if (assetId) void openPage('/pages/cast/role-versions', { assetId })
    },
    back: () => void goBackOrSwitchTab('/pages/me/mine-home'),
  }
}

/** A story that was just finished isn't in the phone's copy of the list yet. */
async function findNovel(novelId: string) {
  const kept = await loadMyNovels()
  const isKnown = kept.ok && kept.data.some(({ assetId }) => assetId === novelId)
  // A second, forced read is made when the first succeeded without this id; a failed read is
  // passed on as it is.
  const list = isKnown || !kept.ok ? kept : await loadMyNovels({ forceRefresh: true })
  return list.ok ? { ok: true as const, data: list.data.find(({ assetId }) => assetId === novelId) ?? null } : list
}

/** Promo videos are made from the version that was adopted. */
async function findVersionId({ assetId, publishedVersionId }: WorkItem): Promise<string | null> {
  const confirmation = await createStoryInboxApi().getConfirmation(assetId)
  const isConfirmed = confirmation.ok && confirmation.data.state === 'confirmed'
  // Confirmed with 'v2' gives 'v2', even when 'v1' is published. Anything else, a failed read
  // included, falls back to the published id, which may be null.
  return (isConfirmed && confirmation.data.versionId) || publishedVersionId
}
