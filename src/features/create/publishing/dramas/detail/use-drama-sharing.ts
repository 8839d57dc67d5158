/*
 * Fetches the public card of a drama's online release and, once it proves to be the right one,
 * holds it and reports sharing as open. The drama comes from the caller and may change during the
 * request, so share compares it again afterwards.
 */
import { readonly, ref, shallowRef, type Ref } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import type { PageVisit } from '@/features/account/page-visit'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { fetchReleaseConsumption } from '@/features/consume/content/release-consumption'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { onHide } from '@/platform/page-host'
import type { DramaWorkDetail } from '../../../works/work-lists'
import { dramaPublishStatus } from '../drama-publish-status'

/** Shares the release that is online, as the public sees it. */
export function useDramaSharing(drama: Readonly<Ref<DramaWorkDetail | null>>, visit: PageVisit) {
  const card = shallowRef<PublicContentCard | null>(null)
  const isOpen = ref(false)

  const requests = createLatestRequestRunner()

  // Aborting comes with closing, or a late reply could open the card again on a hidden page.
  function close(): void {
    requests.abort()
    isOpen.value = false
  }
  onHide(close)

  async function share(): Promise<void> {
    const shared = drama.value
    const releaseId = shared?.publication?.online?.releaseId
    if (!shared || !releaseId || !dramaPublishStatus(shared).canShare) return
    const isVisit = visit.capture()
    const { current, value: release } = await requests.run(() => fetchReleaseConsumption(releaseId))
    // A reply counts only for the latest request, the same visit and the drama that share began
    // with.
    if (!current || !isVisit() || drama.value?.assetId !== shared.assetId) return
    const found = release.ok ? release.data.card : undefined
    // A missing card fails the first comparison, so contentKind is read only from a card that
    // exists.
    if (found?.releaseId !== releaseId || found.contentKind !== 'drama') {
      return showScopedToast('这部视频暂不可分享，请刷新详情后重试', isVisit)
    }
    card.value = found
    isOpen.value = true
  }

  return {
    card: readonly(card) as Readonly<Ref<PublicContentCard | null>>,
    isOpen: readonly(isOpen),
    close,
    share,
  }
}
