/*
 * Joins the parts of a drama's page: its details, its reviews, the browser for the author's other
 * videos, sharing and the quiet refresh. `onLoad` takes the id from the query, puts in what is
 * already known and starts the loading; the parts read the id through getters, since it isn't
 * there yet when setup runs. A change of visitor either reads everything again or clears it, and
 * leaving the page clears it too. A sample page shows a demo card and stays away from reviews and
 * profiles.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useVisitor } from '@/features/account/use-visitor'
import { recordStoryShare } from '@/features/share/story-share-actions'
import { showToast } from '@/platform/messages'
import { onHide, onLoad, onShow, redirectPage, usePage, type BackOrigin } from '@/platform/page-host'
import type { PublicContentCard } from '../content/public-content-card'
import { fetchPublicProfile } from '../content/public-profile'
import { mergeRememberedCover, takeRememberedCover, type KnownCover } from '../detail/detail-prefetch'
import { layAside, opensAgain, type NewReview } from '../detail/new-review'
import { DEMO_FEED_CARDS } from '../home/feed/demo-feed'
import { getHomeFeedStore } from '../home/feed/home-feed-store'
import { CLOSED_BROWSER, createAuthorVideoBrowser } from './author-video-browser'
import { createDramaDestinations } from './drama-destinations'
import { createDramaDetail } from './drama-detail-loading'
import { dramaDetailScopeKey } from './drama-detail-scope'
import { NO_DRAMA } from './drama-detail-view'
import { createDramaReviews } from './drama-reviews'
import { useQuietRefresh } from './use-quiet-refresh'

/**
 * Kinds of cards that have a page of their own. A kind that isn't listed, or a card that isn't
 * there yet, finds no path and stays here.
 */
const OTHER_PAGES = new Map<string | undefined, string>([
  ['novel', '/pages/consume/novel-detail'],
  ['promo_video', '/pages/consume/promo-video-detail'],
])

/** The page of one published drama. Call it in the page's setup. */
export function useDramaDetailPage() {
  const page = usePage()
  const releaseId = ref('')
  const isSample = ref(false)
  const isShown = ref(false)
  const rememberedCover = shallowRef<KnownCover | null>(null)
  const sharing = { isOpen: ref(false), target: shallowRef<PublicContentCard | null>(null) }
  const authorVideos = shallowRef(CLOSED_BROWSER)

  const detail = createDramaDetail(() => releaseId.value, dramaDetailScopeKey)
  const { drama, phase, isLoading } = detail
  const reviews = createDramaReviews(() => releaseId.value, dramaDetailScopeKey)
  const browser = createAuthorVideoBrowser({
    // For a sample the profile fails at once, without a request.
    loadProfile: async (userId) => (isSample.value ? { ok: false } : fetchPublicProfile(userId)),
    changed: (state) => (authorVideos.value = state),
  })
  // Quiet readings go through the same `detail`, so its `isLoading` also holds back a refresh
  // while the first load runs.
  const refresh = useQuietRefresh({
    releaseId: () => releaseId.value,
    isSample: () => isSample.value,
    isLoading,
    refresh: () => void detail.load({ isQuiet: true }),
  })
  const shownCard = computed(() => mergeRememberedCover(drama.value.card, rememberedCover.value))

  function loadReviews(): void {
    if (!isSample.value) void reviews.load()
  }

  function load(): void {
    void detail.load()
    loadReviews()
  }

  // Used when a visitor is forgotten and when the page ends. The release id stays, so that the
  // page can read the same drama for the next visitor.
  function clear(): void {
    detail.clear()
    reviews.clear()
    refresh.forget()
    browser.close()
    sharing.isOpen.value = false
    sharing.target.value = null
    rememberedCover.value = null
  }

  onLoad((query) => {
    // `||` also passes over an id of blanks: with `releaseId` " " and `id` "rain" the result is
    // "rain".
    releaseId.value = query.releaseId?.trim() || query.id?.trim() || ''
    isSample.value = query.visualSeed === '1'
    rememberedCover.value = takeRememberedCover(releaseId.value)
    if (!releaseId.value) return isSample.value ? showSample() : detail.withhold('缺少作品标识')
    const { cards } = getHomeFeedStore().getSnapshot()
    // A card from the home feed goes in before the load starts, so the page has something to show
    // while the answer is on its way.
    const known = cards.find((card) => card.releaseId === releaseId.value)
    if (known) detail.change({ card: known, availability: known.availability })
    reviews.isWriting.value = opensAgain(reviews.draft)
    load()
  })

  function showSample(): void {
    const card = DEMO_FEED_CARDS[0]
    if (!card) return
    const { availability } = card
    const episodeIds = ['episode-1', 'episode-2']
    // `NO_DRAMA` comes first, so that the values after it replace its empty ones.
    detail.showSample({ ...NO_DRAMA, card, availability, episodeIds, episodeCount: 12, canPlay: true })
  }

  onShow(() => {
    isShown.value = true
    if (releaseId.value && !isSample.value) void recordStoryShare(releaseId.value)
  })
  onHide(() => {
    isShown.value = false
    browser.close()
  })
  // A drama that isn't for everybody any more is no way to its author's other works.
  watch(phase, (now) => now !== 'ready' && browser.close())

  // Notifications name any work in the same way, and lead here. Another page on top isn't replaced.
  watch(
    () => isShown.value && OTHER_PAGES.get(drama.value.card?.contentKind),
    (path) => void (path && redirectPage(page, path, { releaseId: releaseId.value })),
  )

  // `read` keeps what is open and only asks again; `forget` drops it all.
  useVisitor({
    read() {
      // Without an id there is nothing to ask for, and a sample doesn't depend on the visitor.
      if (!releaseId.value || isSample.value) return
      detail.reload()
      reviews.reload()
      browser.askAgain()
    },
    forget: clear,
  })
  onScopeDispose(clear)

  function share(card: PublicContentCard | null): void {
    if (!card) return
    sharing.target.value = card
    sharing.isOpen.value = true
  }

  function openVideoBrowser(): void {
    // The phase alone isn't enough, because a remembered drama is "ready" before the server has
    // confirmed it.
    if (phase.value === 'ready' && shownCard.value && detail.isConfirmed()) browser.open(shownCard.value)
  }

  function selectAuthorVideo(selectedId: string): void {
    // An id that the browser doesn't offer is ignored, and the browser stays open. For this page's
    // own drama, closing is all that happens.
    if (!browser.selection(selectedId)) return
    browser.close()
    if (selectedId === drama.value.card?.releaseId) return
    void redirectPage(page, '/pages/consume/drama-detail', { releaseId: selectedId })
  }

  function shareAuthorVideo(selectedId: string): void {
    const selected = browser.selection(selectedId)
    // For its own drama the page shares the card it has loaded, not the browser's copy. An id that
    // isn't offered gives no card, and `share` then does nothing.
    share(selected && selectedId === releaseId.value ? drama.value.card : selected)
  }

  function submitReview(review: NewReview): void {
    if (isSample.value) showToast({ text: '预览模式不发布剧评' })
    else void reviews.submit(review)
  }

  function closeReviewPanel(): void {
    // While a review is being sent its form has to stay, since a refusal leaves the text there for
    // another try.
    if (reviews.isSubmitting.value) return
    reviews.isWriting.value = false
    layAside(reviews.draft)
  }

  /** The author's other videos take the page's place. */
  function onBack(origin: BackOrigin): boolean {
    // Other origins than the user get false even while the browser is open, and leave it open.
    const isBrowsing = origin === 'user' && authorVideos.value.visible
    if (isBrowsing) browser.close()
    return isBrowsing
  }

  return {
    detail,
    reviews,
    sharing,
    authorVideos,
    shownCard,
    rememberedCover,
    isSample,
    load,
    loadReviews,
    submitReview,
    closeReviewPanel,
    onBack,
    openVideoBrowser,
    selectAuthorVideo,
    shareAuthorVideo,
    ...createDramaDestinations(() => drama.value),
    closeVideoBrowser: browser.close,
    retryAuthorVideos: () => void browser.retry(),
    share: () => share(drama.value.card),
  }
}
