import { computed, ref } from 'vue'
import { navigateToLogin } from '@/features/account/session-guard'
import { withQuery } from '@/lib/query'
import { goBackOrSwitchTab, onHide, onLoad, onShow, openPage, type BackOrigin } from '@/platform/page-host'
import { usePromoVideo } from './promo-video'

const HOME = '/pages/consume/home'
const PROMO_DETAIL = '/pages/consume/promo-video-detail'
const NOVEL_DETAIL = '/pages/consume/novel-detail'

/** The page of one promo video. Call it in the page's setup. */
export function usePromoVideoPage() {
  const releaseId = ref('')
  const focusCommentId = ref('')
  /** The viewer came to watch, not to read about the video. */
  const isPlayMode = ref(false)
  const isPlayerOpen = ref(false)
  const isShareOpen = ref(false)
  const isShown = ref(false)
  const shareBackRequest = ref(0)
  const commentsBackRequest = ref(0)

  const promo = usePromoVideo({
    releaseId: () => releaseId.value,
    keepsPlace: () => isPlayMode.value,
    isShown: () => isShown.value,
    onReset: closeLayers,
  })
  const { video, canPlay } = promo
  const isOverlayShown = computed(() => isPlayMode.value || isPlayerOpen.value)
  const isCommentsOpen = computed(() => focusCommentId.value !== '' && video.value.phase === 'ready')

  function closeLayers(): void {
    isPlayerOpen.value = false
    isShareOpen.value = false
  }

  onLoad((query) => {
    releaseId.value = query.releaseId?.trim() ?? ''
    focusCommentId.value = query.commentId?.trim() ?? ''
    isPlayMode.value = query.play?.trim() === '1'
  })
  onShow(() => {
    isShown.value = true
    void promo.load()
  })
  onHide(() => {
    isShown.value = false
    promo.pause()
    closeLayers()
  })

  const goBack = (): void => void goBackOrSwitchTab(HOME)

  /** Closes one thing at a time. */
  function takeBack(origin: BackOrigin): boolean {
    if (isCommentsOpen.value) commentsBackRequest.value += 1
    else if (isShareOpen.value) shareBackRequest.value += 1
    else if (origin === 'user' && !isPlayMode.value && isPlayerOpen.value) isPlayerOpen.value = false
    else return false
    return true
  }

  return {
    releaseId,
    focusCommentId,
    isPlayMode,
    isShareOpen,
    isShown,
    shareBackRequest,
    commentsBackRequest,
    isOverlayShown,
    isCommentsOpen,
    video,
    canPlay,
    isLoading: promo.isLoading,
    goBack,
    takeBack,
    load: () => void promo.load(),
    rememberPlace: promo.rememberPlace,
    play: () => void (isPlayerOpen.value = canPlay.value),
    closePlayer: () => (isPlayMode.value ? goBack() : void (isPlayerOpen.value = false)),
    takeVideoFailure(): void {
      isPlayerOpen.value = false
      promo.fail()
    },
    share: () => void (isShareOpen.value = true),
    openDetail(): void {
      if (isPlayMode.value && isShown.value) void openPage(PROMO_DETAIL, { releaseId: releaseId.value })
    },
    openOriginalStory(): void {
      const { originalStory } = video.value
      if (originalStory?.state !== 'ready') return
      void openPage(NOVEL_DETAIL, { releaseId: originalStory.card.releaseId })
    },
    askForLogin(): void {
      const query = { releaseId: releaseId.value, commentId: focusCommentId.value }
      void navigateToLogin(withQuery(PROMO_DETAIL, query), { gate: true })
    },
  }
}
