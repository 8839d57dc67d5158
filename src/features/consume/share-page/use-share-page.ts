import { computed, shallowRef } from 'vue'
import { useVisitor } from '@/features/account/use-visitor'
import { withQuery } from '@/lib/query'
import { onHide, onLoad, onShow, onUnload, openPage, usePageWays } from '@/platform/page-host'
import { fetchReleaseConsumption, type ReleaseConsumption } from '../content/release-consumption'
import { dramaDetailScopeKey } from '../drama-detail/drama-detail-scope'
import { createDramaReviews } from '../drama-detail/drama-reviews'
import { createPromoPreview, NO_PREVIEW } from './promo-preview'

const DETAIL_PAGES: Readonly<Record<string, string>> = {
  novel: '/pages/consume/novel-detail',
  promo_video: '/pages/consume/promo-video-detail',
  drama: '/pages/consume/drama-detail',
}
const SHARE_PAGE = '/pages/h5/share-page'

/** What a shared link opens: the work itself in a browser, and the way to its own page in the app. */
export function useSharePage() {
  const ways = usePageWays()
  const access = shallowRef<ReleaseConsumption | null>(null)
  const phase = shallowRef<'loading' | 'ready' | 'error'>('loading')
  let releaseId = ''
  let shareToken: string | null = null
  let loads = 0
  const reviews = createDramaReviews(() => releaseId, dramaDetailScopeKey)
  const preview = createPromoPreview(() => shareToken)
  const kind = computed(() => access.value?.card.contentKind ?? '')
  const isPromo = computed(() => phase.value === 'ready' && kind.value === 'promo_video')

  async function load(): Promise<void> {
    preview.close()
    preview.message.value = ''
    loads += 1
    const own = loads
    phase.value = 'loading'
    const result = await fetchReleaseConsumption(releaseId, shareToken)
    if (own !== loads) return
    const found = result.ok && result.data.card.contentKind in DETAIL_PAGES ? result.data : null
    // In the app this page is only a stop on the way, and shows nothing that the next one shows again.
    if (__PHONE__ && found) await openDetail(found)
    if (own !== loads) return
    access.value = found
    phase.value = found ? 'ready' : 'error'
    if (kind.value === 'drama') void reviews.load()
    if (isPromo.value && found?.card.availability !== 'available') preview.message.value = NO_PREVIEW
  }

  function detailOf({ card }: ReleaseConsumption): string | undefined {
    const page = DETAIL_PAGES[card.contentKind]
    return page && withQuery(page, { releaseId: card.releaseId, t: shareToken })
  }

  async function openDetail(release: ReleaseConsumption): Promise<void> {
    const page = detailOf(release)
    if (page) await ways.replace(page)
  }

  onLoad((query) => {
    releaseId = query.releaseId ?? query.id ?? ''
    shareToken = query.t || null
    void load()
  })
  // Its viewer had gone on before it knew the way, and has come back.
  onShow(() => void (__PHONE__ && access.value && openDetail(access.value)))
  useVisitor({
    read() {
      // What stands already is for everybody.
      if (phase.value !== 'ready') void load()
      else if (kind.value === 'drama') reviews.reload()
    },
    forget() {
      access.value = null
      phase.value = 'loading'
      reviews.clear()
      preview.close()
    },
  })
  onHide(preview.close)
  onUnload(() => {
    loads += 1
    preview.close()
    reviews.clear()
  })

  const openDownload = (): void => void openPage('/pages/h5/app-download', { from: 'share-page' })

  return {
    access,
    phase,
    preview,
    reviews,
    canPlay: computed(() => {
      const isAvailable = access.value?.card.availability === 'available'
      return isPromo.value && isAvailable && !preview.isLoading.value && !preview.message.value
    }),
    isLight: computed(() => !preview.opened.value && (kind.value === 'novel' || kind.value === 'promo_video')),
    /** No sign-in leads back to this page, but one can lead to the work's own. */
    signInReturn: computed(() => access.value && detailOf(access.value)),
    load: () => void load(),
    play(): void {
      if (isPromo.value && access.value) void preview.play(access.value.card)
    },
    openDownload,
    // In a browser, the download page also leads into an app that is installed.
    openApp(): void {
      if (!__PHONE__) openDownload()
      else if (access.value) void openDetail(access.value)
    },
    read: () => void openPage('/pages/consume/novel-read-content', { releaseId, t: shareToken, shared: '1' }),
    openOriginal(): void {
      const story = access.value?.originalStory
      if (story?.state === 'ready') void openPage(SHARE_PAGE, { id: story.card.releaseId })
    },
    openAuthor(): void {
      const userId = access.value?.card.ownerUserId
      if (userId) void openPage('/pages/consume/user-profile', { userId })
    },
  }
}
