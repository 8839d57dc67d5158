import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { useVisitor } from '@/features/account/use-visitor'
import type { PlaybackDescriptor } from '../content/playback-descriptor'
import type { ContentCardState, PublicContentCard } from '../content/public-content-card'
import { fetchPromoVideo, type PromoDetail } from './promo-load'

interface PromoVideo {
  phase: 'loading' | 'ready' | 'empty' | 'error'
  card: PublicContentCard | null
  /** The story that the video was made from. */
  originalStory?: ContentCardState
  message: string
  playbackMessage: string
  videoUrl: string | null
  posterUrl: string | null
  /** Where the video starts when it is shown. */
  startSeconds: number
}

const NOTHING: PromoVideo = {
  phase: 'loading',
  card: null,
  originalStory: undefined,
  message: '',
  playbackMessage: '',
  videoUrl: null,
  posterUrl: null,
  startSeconds: 0,
}
const REFUSALS = {
  gone: '视频已下架或暂不可访问',
  foreign: '该作品不是可查看的宣发视频',
  failed: '详情暂时无法加载，请重试',
}

type Preview = Awaited<ReturnType<typeof fetchPromoVideo>>['preview']

export interface PromoVideoOptions {
  releaseId: () => string
  /** The viewer came to watch: the video goes on where it was left. */
  keepsPlace: () => boolean
  isShown: () => boolean
  /** What is shown was somebody's who has left. */
  onForget: () => void
}

/** One promo video with the address that it plays from, which is asked for anew each time the page is shown. */
export function usePromoVideo(options: PromoVideoOptions) {
  const video = shallowRef(NOTHING)
  const isLoading = ref(false)
  const canPlay = computed(() => video.value.phase === 'ready' && video.value.videoUrl !== null && !isLoading.value)
  /** Moves whenever what is under way may answer in vain. */
  let request = 0
  let place: { mediaId: string; generation: number; seconds: number } | null = null

  const change = (changes: Partial<PromoVideo>): void => void (video.value = { ...video.value, ...changes })

  /** A quiet load leaves the video alone, which may be playing. */
  async function load({ isQuiet = false } = {}): Promise<void> {
    const own = ++request
    const isSameSession = captureSessionCurrency()
    if (!isQuiet) {
      isLoading.value = true
      change({ message: '', playbackMessage: '', ...(!video.value.card && { phase: 'loading' }) })
    }
    const { detail, preview } = await fetchPromoVideo(options.releaseId())
    if (own !== request || !isSameSession()) return
    isLoading.value = false
    if (detail.kind === 'ready' && !isQuiet) showVideo(detail, preview)
    else if (detail.kind === 'ready') showAround(detail)
    else if (!isQuiet || detail.kind !== 'failed') explain(detail.kind)
  }

  const showAround = ({ release }: Extract<PromoDetail, { kind: 'ready' }>): void =>
    change({ card: release.card, originalStory: release.originalStory })

  function showVideo({ release }: Extract<PromoDetail, { kind: 'ready' }>, preview: Preview): void {
    const { card, originalStory } = release
    const videoUrl = (preview.ok && preview.data.sources[0]?.url) || null
    const missing = preview.ok ? '暂无可播宣发预览' : '播放资源暂不可用，请重试'
    change({
      phase: 'ready',
      card,
      originalStory,
      videoUrl,
      posterUrl: (preview.ok && preview.data.posterUrl) || card.coverUrl,
      playbackMessage: videoUrl ? '' : missing,
      ...(preview.ok && options.keepsPlace() && { startSeconds: findPlace(preview.data) }),
    })
  }

  function findPlace({ mediaId, generation }: PlaybackDescriptor): number {
    const isSame = place?.mediaId === mediaId && place.generation === generation
    if (!place || !isSame) place = { mediaId, generation, seconds: 0 }
    return place.seconds
  }

  function explain(kind: keyof typeof REFUSALS): void {
    const message = REFUSALS[kind]
    // What is shown already stays while the server is in trouble.
    if (kind === 'failed' && video.value.card) return change({ videoUrl: null, message })
    place = null
    video.value = { ...NOTHING, phase: kind === 'failed' ? 'error' : 'empty', message }
  }

  /** The page is left, or covered by another. Gives up what is under way and the address. */
  function pause(): void {
    request += 1
    isLoading.value = false
    change({ videoUrl: null, posterUrl: null })
  }

  const { isKnown } = useVisitor({
    read: () => void (options.isShown() && load({ isQuiet: video.value.videoUrl !== null })),
    forget() {
      pause()
      options.onForget()
      place = null
      video.value = NOTHING
    },
  })
  onScopeDispose(() => void (request += 1))

  return {
    isKnown,
    video,
    isLoading,
    canPlay,
    load,
    pause,
    rememberPlace(seconds: number): void {
      if (place && video.value.videoUrl && Number.isFinite(seconds)) place.seconds = seconds
    },
    fail: () => change({ videoUrl: null, playbackMessage: '视频暂时无法播放，请重试' }),
  }
}
