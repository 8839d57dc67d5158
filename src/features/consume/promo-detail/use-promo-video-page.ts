/*
 * Keeps the state of a page that shows one promo video and ties it to the page's lifecycle. The
 * query fills the refs on load, and usePromoVideo reads them through getters, so the load started
 * on show asks for the right release. Hiding the page gives up the video's address and closes the
 * layers, and each show asks for the video again.
 */
import { computed, ref } from 'vue'
import { navigateToLogin } from '@/features/account/session-guard'
import { withQuery } from '@/lib/query'
import { goBackOrSwitchTab, onHide, onLoad, onShow, openPage } from '@/platform/page-host'
import { usePromoVideo } from './use-promo-video'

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

  const promo = usePromoVideo({
    releaseId: () => releaseId.value,
    keepsPlace: () => isPlayMode.value,
    isShown: () => isShown.value,
    onForget: closeLayers,
  })
  const { video, canPlay } = promo
  const isOverlayShown = computed(() => isPlayMode.value || isPlayerOpen.value)
  // A comment id alone is not enough: the comments wait until there is a video to show them with.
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
    // A reload started by a change of visitor runs only while this is true.
    isShown.value = true
    void promo.load()
  })
  onHide(() => {
    isShown.value = false
    promo.pause()
    closeLayers()
  })

  const goBack = (): void => void goBackOrSwitchTab(HOME)

  return {
    releaseId,
    focusCommentId,
    isPlayMode,
    isShareOpen,
    isShown,
    isOverlayShown,
    isCommentsOpen,
    video,
    canPlay,
    isLoading: promo.isLoading,
    isKnown: promo.isKnown,
    goBack,
    load: () => void promo.load(),
    rememberPlace: promo.rememberPlace,
    play: () => void (isPlayerOpen.value = canPlay.value),
    // In play mode the overlay stays up whatever isPlayerOpen says, so closing has to leave the
    // page.
    closePlayer: () => (isPlayMode.value ? goBack() : void (isPlayerOpen.value = false)),
    takeVideoFailure(): void {
      isPlayerOpen.value = false
      promo.fail()
    },
    share: () => void (isShareOpen.value = true),
    openDetail(): void {
      // Outside play mode this page already is the detail, and a call that comes after hiding must
      // not open another.
      if (isPlayMode.value && isShown.value) void openPage(PROMO_DETAIL, { releaseId: releaseId.value })
    },
    openOriginalStory(): void {
      const { originalStory } = video.value
      if (originalStory?.state !== 'ready') return
      void openPage(NOVEL_DETAIL, { releaseId: originalStory.card.releaseId })
    },
    askForLogin(): void {
      const query = { releaseId: releaseId.value, commentId: focusCommentId.value }
      // The play flag is left out, so this address leads to the ordinary detail page.
      void navigateToLogin(withQuery(PROMO_DETAIL, query), { gate: true })
    },
  }
}
