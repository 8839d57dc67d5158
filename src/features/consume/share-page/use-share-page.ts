import { computed, shallowRef } from 'vue'
import { onHide, onLoad, onUnload, openPage, redirectPage } from '@/platform/page-host'
import { fetchReleaseConsumption, type ReleaseConsumption } from '../content/release-consumption'
import { createPromoPreview, NO_PREVIEW } from './promo-preview'

const DETAIL_PAGES: Readonly<Record<string, string>> = {
  novel: '/pages/consume/novel-detail',
  promo_video: '/pages/consume/promo-video-detail',
  drama: '/pages/consume/drama-detail',
}
const SHARE_PAGE = '/pages/h5/share-page'

/** What a shared link opens: the work itself in a browser, and the way to its own page in the app. */
export function useSharePage() {
  const access = shallowRef<ReleaseConsumption | null>(null)
  const phase = shallowRef<'loading' | 'ready' | 'error'>('loading')
  let releaseId = ''
  let shareToken: string | null = null
  let loads = 0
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
    const isKnown = result.ok && result.data.card.contentKind in DETAIL_PAGES
    access.value = isKnown ? result.data : null
    phase.value = isKnown ? 'ready' : 'error'
    if (isPromo.value && access.value?.card.availability !== 'available') preview.message.value = NO_PREVIEW
    openDetail()
  }

  /** In the app this page is only a stop on the way. */
  function openDetail(): void {
    const page = DETAIL_PAGES[kind.value]
    if (__PHONE__ && access.value && page) {
      void redirectPage(page, { releaseId: access.value.card.releaseId, t: shareToken })
    }
  }

  onLoad((query) => {
    releaseId = query.releaseId ?? query.id ?? ''
    shareToken = query.t || null
    void load()
  })
  onHide(preview.close)
  onUnload(() => {
    loads += 1
    preview.close()
  })

  const openDownload = (): void => void openPage('/pages/h5/app-download', { from: 'share-page' })

  return {
    access,
    phase,
    preview,
    canPlay: computed(() => {
      const isAvailable = access.value?.card.availability === 'available'
      return isPromo.value && isAvailable && !preview.isLoading.value && !preview.message.value
    }),
    isLight: computed(() => !preview.opened.value && (kind.value === 'novel' || kind.value === 'promo_video')),
    load: () => void load(),
    play(): void {
      if (isPromo.value && access.value) void preview.play(access.value.card)
    },
    openDownload,
    // Whoever has the app finds the way into it on the same page as everybody else.
    openApp: () => (__PHONE__ ? openDetail() : openDownload()),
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
