/*
 * Keeps the one lease that the preview plays from, and the index of its episode. Opening an
 * episode and renewing its lease take the same path: a request, a check that the reply is still
 * wanted, then the new descriptor. Hiding or unloading the page, losing the drama or a failing
 * video all end in close, which drops the lease.
 */
import { readonly, ref, shallowRef, watch, type Ref } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import type { PageVisit } from '@/features/account/page-visit'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { onHide, onUnload } from '@/platform/page-host'
import type { DramaWorkDetail } from '../../../works/work-lists'
import { fetchDramaEpisodePreview, type DramaPreviewDescriptor } from './drama-preview'

/** Leases the episodes that the owner watches, one after the other. The preview is open while there is a lease. */
export function useOwnerPreview(drama: Readonly<Ref<DramaWorkDetail | null>>, visit: PageVisit) {
  const descriptor = shallowRef<DramaPreviewDescriptor | null>(null)
  const isBusy = ref(false)
  const episodeIndex = ref(0)
  const requests = createLatestRequestRunner()

  function close(): void {
    requests.abort()
    descriptor.value = null
    isBusy.value = false
  }
  onHide(close)
  onUnload(close)
  // A drama that its reader may no longer see closes its preview, too.
  watch(drama, (shown) => {
    if (!shown) close()
  })

  async function open(index: number): Promise<void> {
    const { assetId, episodeIds } = drama.value ?? {}
    const episodeId = episodeIds?.[index]
    // A call while another is under way is ignored, not queued.
    if (!assetId || !episodeId || isBusy.value) return
    const isVisit = visit.capture()
    isBusy.value = true
    const { current, value: lease } = await requests.run(() => fetchDramaEpisodePreview(assetId, episodeId))
    // The page, the person or the drama may have changed during the wait; such a reply must not
    // open a preview.
    if (!current || !isVisit() || drama.value?.assetId !== assetId) return
    isBusy.value = false
    // The descriptor stays as it was, so a refused renewal doesn't take away the lease that is
    // still playing.
    if (!lease.ok) return showScopedToast(lease.message, isVisit)
    descriptor.value = lease.data
    // Set on success alone, so that refresh renews the episode that is really open and not one
    // whose request was refused.
    episodeIndex.value = index
  }

  return {
    descriptor: readonly(descriptor),
    isBusy: readonly(isBusy),
    episodeIndex: readonly(episodeIndex),
    open,
    close,
    refresh: () => open(episodeIndex.value),
    fail(): void {
      close()
      showScopedToast('视频暂时无法播放，请重新点击预览', visit.capture())
    },
  }
}
