import { readonly, shallowRef } from 'vue'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { fetchReleaseConsumption } from '@/features/consume/content/release-consumption'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { showToast } from '@/platform/messages'

const isPublic = ({ contentKind, lifecycle, availability, accessPolicy }: PublicContentCard): boolean =>
  contentKind === 'promo_video' &&
  lifecycle === 'published' &&
  availability === 'available' &&
  ['public', 'anonymous'].includes(accessPolicy)

/** Shares a published promo video as everybody sees it. */
export function usePromoSharing() {
  const card = shallowRef<PublicContentCard | null>(null)
  const isOpen = shallowRef(false)
  /** The release that is being read. */
  const pendingId = shallowRef('')
  const requests = createLatestRequestRunner()

  return {
    card,
    isOpen,
    pendingId: readonly(pendingId),
    /** `showInstead` is for a video that isn't public, or not yet. */
    async share(releaseId: string, showInstead?: () => void): Promise<void> {
      if (pendingId.value === releaseId) return
      pendingId.value = releaseId
      const { current, value: release } = await requests.run(() => fetchReleaseConsumption(releaseId))
      if (!current) return
      pendingId.value = ''
      const found = release.ok ? release.data.card : undefined
      if (found?.releaseId !== releaseId || !isPublic(found)) {
        if (found && showInstead) showInstead()
        else showToast({ text: '分享信息暂不可用，请重试' })
        return
      }
      card.value = found
      isOpen.value = true
    },
    /** Also what is still being looked up. */
    close(): void {
      requests.abort()
      pendingId.value = ''
      isOpen.value = false
    },
  }
}
