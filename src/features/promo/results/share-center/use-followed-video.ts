import { computed, readonly, shallowRef, type Ref } from 'vue'
import type { PageVisit } from '@/features/account/page-visit'
import type { KnownCover } from '@/features/consume/detail/detail-prefetch'
import { promoReviewOf, promoVodOf } from '@/features/create/works/promo-states'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { onHide, onUnload } from '@/platform/page-host'
import type { PromoVideoMeta } from '../../creations/promo-video'
import { createVideoPolling, readPromoVideo, type VideoAnswer } from '../video-reading'

/** After so many answers without an address, asking again and again is no use. */
const MOST_MISSES = 3

/** After one of these, the video and what belongs to it may not be shown any more. */
const FORBIDDEN: readonly string[] = [
  'not_found',
  'unauthorized',
  'forbidden',
  'refresh_failed',
  'refresh_token_expired',
  'refresh_replay_detected',
]

const isReadyWithoutAddress = ({ vodState, assetUrl }: PromoVideoMeta): boolean => vodState === 'ready' && !assetUrl

const isUnderWay = ({ reviewStatus, vodState }: PromoVideoMeta): boolean =>
  promoReviewOf(reviewStatus).phase === 'under-way' || promoVodOf(vodState).isUnderWay

/** Every answer may name another address of the same cover, which would then be drawn anew. */
function keepCover<Shown extends KnownCover>(next: Shown, shown: Shown): Shown {
  const isSame = Boolean(next.coverMediaId) && next.coverMediaId === shown.coverMediaId
  return isSame && shown.coverUrl ? { ...next, coverUrl: shown.coverUrl } : next
}

function keepCovers(next: PromoVideoMeta, shown: PromoVideoMeta): PromoVideoMeta {
  const [story, shownStory] = [next.originalStory, shown.originalStory]
  const kept = keepCover(next, shown)
  if (story?.state !== 'ready' || shownStory?.state !== 'ready') return kept
  return { ...kept, originalStory: { ...story, card: keepCover(story.card, shownStory.card) } }
}

interface FollowedVideoListeners {
  /** `isNews` is false for what the page has asked for itself. */
  shown(video: PromoVideoMeta, isNews: boolean): void
  forbidden(kind: string): void
}

/** One promo video, followed while the server reviews it or makes it ready to be played. */
export function useFollowedVideo(assetId: Readonly<Ref<string>>, visit: PageVisit, listeners: FollowedVideoListeners) {
  const video = shallowRef<PromoVideoMeta>()
  /** A video that was shown once stays, also after a later failure. */
  const status = shallowRef<'loading' | 'ready' | 'failed'>('loading')
  const misses = shallowRef(0)
  const requests = createLatestRequestRunner()
  const polling = createVideoPolling(() => assetId.value, takeNews)
  onHide(polling.stop)
  onUnload(polling.stop)

  function show(next: PromoVideoMeta, isNews: boolean): void {
    if (!isReadyWithoutAddress(next)) misses.value = 0
    else if (isNews) misses.value += 1
    const shown = isNews && video.value ? keepCovers(next, video.value) : next
    video.value = shown
    listeners.shown(shown, isNews)
  }

  function isWorthAsking(): boolean {
    if (!video.value) return false
    return isUnderWay(video.value) || (isReadyWithoutAddress(video.value) && misses.value < MOST_MISSES)
  }

  function takeNews(answer: VideoAnswer): void {
    if (answer.ok) show(answer.data, true)
    else if (FORBIDDEN.includes(answer.kind)) listeners.forbidden(answer.kind)
    if (!answer.ok || !isWorthAsking()) polling.stop()
  }

  return {
    video: readonly(video) as Readonly<Ref<PromoVideoMeta | undefined>>,
    status: readonly(status),
    isAddressMissing: computed(() => misses.value >= MOST_MISSES),
    stop: polling.stop,
    /** Gives whether the video could be read; nothing when the answer came too late. */
    async load(): Promise<boolean | undefined> {
      if (status.value !== 'ready') status.value = 'loading'
      const isVisit = visit.capture()
      const { current, value: answer } = await requests.run(() => readPromoVideo(assetId.value))
      if (!current || !isVisit()) return undefined
      if (answer.ok) {
        misses.value = 0
        status.value = 'ready'
        show(answer.data, false)
        if (isWorthAsking()) polling.start()
        else polling.stop()
        return true
      }
      if (FORBIDDEN.includes(answer.kind)) listeners.forbidden(answer.kind)
      if (status.value !== 'ready') status.value = 'failed'
      return false
    },
  }
}
