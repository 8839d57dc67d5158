/*
 * Deletes one promo video after a confirmation and leads to the owner's works once that has
 * succeeded. Asking and sending are separate steps, so a deletion that was confirmed before can be
 * sent again without a second question. Each attempt ends in a failure text or in the done flag,
 * and the redirect waits for that flag and for a page on show.
 */
import { readonly, shallowRef, watch } from 'vue'
import type { PageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { titleInMarks } from '@/lib/work-title'
import { showModal } from '@/platform/messages'
import { redirectPage, usePage } from '@/platform/page-host'
import { deletePromoVideo } from '../../uploads/delete-promo-video'

const QUESTION = {
  title: '删除宣发视频',
  content: '删除后将停止未完成上传，并从作品中移除该宣发视频。此操作不可撤销。',
  confirmText: '确认删除',
}
const NETWORK = '网络异常，删除失败，请重试'
const FAILURES: Readonly<Record<string, string>> = {
  promo_delete_locked: '当前状态不可删除宣发视频',
  promo_delete_busy: '上传正在收尾，请稍后重试',
  network: NETWORK,
  network_error: NETWORK,
  timeout: NETWORK,
  aborted: NETWORK,
  unheard: '还不知道有没有删除，请稍后再试',
}

/**
 * These are functions because they are read again after waiting, when id, title and state may have
 * changed.
 */
interface DeletedVideo {
  assetId(): string
  title(): string
  mayBeDeleted(): boolean
  isOnShow(): boolean
}

/** Deletes a video that nobody has seen yet, once its owner has said so twice. */
export function usePromoDeletion(video: DeletedVideo, visit: PageVisit) {
  const page = usePage()
  const isPending = shallowRef(false)
  const isDone = shallowRef(false)
  const failure = shallowRef('')

  // A hidden page leads on when it is shown again.
  watch(
    () => isDone.value && video.isOnShow(),
    (isToLeave) => isToLeave && void redirectPage(page, '/pages/me/my-novels'),
  )

  // Clearing `failure` first also keeps `takeMissing` from sending again while this attempt runs.
  async function send(): Promise<void> {
    const isSameSession = captureSessionCurrency()
    isPending.value = true
    failure.value = ''
    const deleting = deletePromoVideo(video.assetId()).then((result) =>
      result.ok ? '' : (FAILURES[result.kind] ?? '删除宣发视频失败，请重试'),
    )
    const problem = await tellFailure(titleInMarks(video.title()), deleting, () => true)
    isPending.value = false
    // After a change of session the outcome is not written here, but `isPending` has already been
    // released, so the page isn't left blocked.
    if (!isSameSession()) return
    failure.value = problem
    isDone.value = !problem
  }

  return {
    isPending: readonly(isPending),
    failure: readonly(failure),
    forgetFailure: () => void (failure.value = ''),
    async remove(): Promise<void> {
      if (!video.mayBeDeleted() || isPending.value) return
      const isVisit = visit.capture()
      // The video may have changed while the question stood open, so `mayBeDeleted` is asked a
      // second time.
      if ((await showModal(QUESTION)) === 'confirmed' && isVisit() && video.mayBeDeleted()) await send()
    },
    /** The server doesn't know the video any more. After a deletion that seemed to fail, that is its answer. */
    takeMissing: () => void (failure.value && send()),
  }
}
