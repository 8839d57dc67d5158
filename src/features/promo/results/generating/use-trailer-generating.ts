/*
 * Follows an uploaded film by polling until it is ready or has failed, and lets its owner retry a
 * failed transcoding. Admission sets the id, takes a local preview that is waiting and starts the
 * polling. Answers from the polling and from the look after a retry both go through takeAnswer,
 * which updates the state and the cut that the next retry names. Whether polling may rest is
 * decided by isSettled, which also takes a retry of unknown outcome into account.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import type { PromoVodState } from '@/features/create/works/promo-states'
import { chineseTextOr } from '@/lib/chinese-text'
import { readUntil } from '@/lib/read-until'
import { showToast } from '@/platform/messages'
import { goUp, onShow, openPage } from '@/platform/page-host'
import { nextPromoVodAttempt, retryPromoVod, UNHEARD } from '../../creations/promo-video'
import { useResultAdmission } from '../use-result-admission'
import { createVideoPolling, readPromoVideo, type VideoAnswer } from '../video-reading'
import { onLocalPreview, takeLocalPreview, type TrailerLocalPreview } from './local-preview'
import { describeTrailerProgress } from './trailer-phase'

/** What a retry names, so that one failure is retried once. */
interface FinalCut {
  mediaId: string
  generation: number
  /**
   * The last attempt the server reported. A retry sends the one after it.
   */
  attempt: number
}

/** The page that follows an uploaded film until it can be played. It goes on while another page covers it. */
export function useTrailerGenerating() {
  const assetId = shallowRef('')
  const starringMode = shallowRef<'self' | 'ai'>('self')
  const vodState = shallowRef<PromoVodState>('none')
  const statusMessage = shallowRef('')
  const localPreview = shallowRef<TrailerLocalPreview>()
  const isRetrying = shallowRef(false)
  let cut: FinalCut = { mediaId: '', generation: 1, attempt: 0 }
  let isClosed = false
  /** Nobody has heard yet what became of a retry. */
  let isRetryOpen = false

  const polling = createVideoPolling(() => assetId.value, takeAnswer)
  // 'failed' is not final while a retry is open, because the server may have accepted that retry.
  const isSettled = (): boolean => vodState.value === 'ready' || (vodState.value === 'failed' && !isRetryOpen)

  function follow(): void {
    polling.start()
    polling.ask()
  }

  function takeAnswer(answer: VideoAnswer): void {
    // A failed read changes the message alone. The state and the cut stay, and polling goes on.
    if (!answer.ok) {
      // Only a film that is under way has a button for it.
      const isUnreadable = answer.message === 'promo_meta_decode_failed' && vodState.value !== 'failed'
      statusMessage.value = isUnreadable ? '处理进度读取失败，请点刷新' : '处理进度暂时读不到，正在重试…'
      return
    }
    const { data } = answer
    // Must come before isSettled() is asked below. Otherwise a film that failed again would count
    // as open and be polled without end.
    isRetryOpen = false
    statusMessage.value = ''
    vodState.value = data.vodState
    starringMode.value = data.starringMode ?? starringMode.value
    // Keeps what is known where the answer brings nothing usable. With a known generation of 3, an
    // answer of 0 or none leaves 3 in place.
    cut = {
      mediaId: data.finalCutMediaId ?? cut.mediaId,
      generation: data.mediaGeneration && data.mediaGeneration > 0 ? data.mediaGeneration : cut.generation,
      attempt: data.vodAttempt >= 0 ? data.vodAttempt : cut.attempt,
    }
    if (vodState.value === 'ready') dropPreview()
    if (isSettled()) polling.stop()
  }

  function takePreview(): void {
    const preview = takeLocalPreview(assetId.value)
    if (!preview) return
    // The page owns what it has taken, so the preview it held before is released first. One meant
    // for another video is not taken and stays on offer.
    dropPreview()
    localPreview.value = preview
    const { mediaId = cut.mediaId, generation = cut.generation } = preview
    cut = { ...cut, mediaId, generation }
  }

  function dropPreview(): void {
    const held = localPreview.value
    // Emptied before the release, so a second call finds nothing and the file is released once.
    localPreview.value = undefined
    held?.release()
  }

  // Before admission there is no id to match an offer with. An offer made until then waits, and is
  // taken when the page is admitted.
  const stopListening = onLocalPreview(() => isAllowed.value && takePreview())
  onScopeDispose(() => {
    isClosed = true
    stopListening()
    polling.stop()
    dropPreview()
  })

  const isAllowed = useResultAdmission((query) => {
    // Comes first, because both takePreview() and the polling look the id up.
    assetId.value = query.assetId?.trim() ?? ''
    starringMode.value = query.mode === 'ai' ? 'ai' : 'self'
    // This page opens only after the film was uploaded.
    vodState.value = 'uploaded'
    takePreview()
    follow()
  })
  // Picks up what leave() stopped. The check for running polling keeps a return from starting it
  // twice.
  onShow(() => {
    if (isAllowed.value && !isSettled() && !polling.isRunning()) follow()
  })

  /** Gives what went wrong, if anything did. */
  async function makeReadyAgain(): Promise<string | undefined> {
    // Captured before the request, so that an answer that arrives after a change of session is
    // dropped below.
    const isSameSession = captureSessionCurrency()
    const attempt = nextPromoVodAttempt('failed', cut.attempt)
    const result = await retryPromoVod(assetId.value, { ...cut, attempt })
    const isUnheard = !result.ok && result.kind === UNHEARD
    // After an unheard retry, a film that is still 'failed' with an older attempt proves nothing.
    // If attempt 3 was sent, 'failed' at 2 is read again, while 'failed' at 3 means that the retry
    // ran and failed too. After a refusal the first read is enough.
    const look = () =>
      readUntil(
        () => readPromoVideo(assetId.value),
        (read) => !isUnheard || !read.ok || read.data.vodState !== 'failed' || read.data.vodAttempt >= attempt,
      )
    const after = result.ok ? null : await look()
    // Before the session check, so that the button is freed even if the result is dropped.
    isRetrying.value = false
    if (!isSameSession()) return undefined
    // Set before takeAnswer(), which clears it once a read succeeds. The other way round, the
    // retry would stay open although its outcome is known.
    isRetryOpen = isUnheard
    // A refusal needs no second look, so one that fails is nobody's business.
    if (after && (after.ok || isUnheard)) takeAnswer(after)
    if (result.ok) vodState.value = result.data.vodState
    // Polling had stopped at the failure and has to begin again. A page closed in the meantime
    // must not start it, as nothing would stop it any more.
    if (!isSettled() && !isClosed) follow()
    const hasFailed = !result.ok && vodState.value === 'failed' && !isRetryOpen
    return hasFailed ? chineseTextOr(result.message, '重试转码失败，请稍后重试') : undefined
  }

  return {
    isAllowed,
    view: computed(() => ({
      ...describeTrailerProgress(vodState.value),
      starringMode: starringMode.value,
      message: statusMessage.value,
      retrying: isRetrying.value,
      localPath: localPreview.value?.tempFilePath,
    })),
    refresh: polling.ask,
    async retry(): Promise<void> {
      if (vodState.value !== 'failed' || isRetrying.value) return
      if (!cut.mediaId) return void showToast({ text: '缺少成片媒体，无法重试转码' })
      // Set before anything is awaited, so a second press in the same moment returns above.
      isRetrying.value = true
      await tellFailure('宣发视频', makeReadyAgain())
    },
    leave(): void {
      polling.stop()
      void openPage('/pages/me/my-novels')
    },
    editShare: () => void openPage('/pages/trailer/trailer-share', { assetId: assetId.value }),
    // In place of this page: the way back from there would lead here again.
    back: () => void goUp('/pages/trailer/trailer-settings'),
  }
}
