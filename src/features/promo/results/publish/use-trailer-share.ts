/*
 * Holds the state of the publishing page: the video as last read, the cover chosen for it, and how
 * far handing it in has got. Admission supplies the asset id and starts the first read; coming
 * back during a review or a change in the promo lists starts further ones. Handing in saves the
 * pending cover, reads the video again, checks it and then sends it, because the order carries the
 * version just read. Everything the template needs comes out through one computed view, and the
 * flags for saving and submitting keep the two from overlapping.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { findCoverUpload } from '@/features/create/publishing/covers/uploads-under-way'
import { promoReviewOf } from '@/features/create/works/promo-states'
import { onWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { useImagePicker } from '@/features/images/use-image-picker'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { titleInMarks } from '@/lib/work-title'
import { goUp, onShow, redirectPage, usePage, usePageWays } from '@/platform/page-host'
import { promoVideoActions } from '../../creations/list/promo-video-actions'
import type { PromoVideoMeta } from '../../creations/promo-video'
import { useResultAdmission } from '../use-result-admission'
import { readPromoVideo } from '../video-reading'
import { isPromoTitleReady, promoTitleProblem } from './promo-title'
import { isSubmitted, noteSubmitted, submitPromoVideo } from './submit-promo-video'
import { usePromoCover } from './use-promo-cover'

/** The page on which a promo video gets its cover and is handed in for review. Call it in the page's setup. */
export function useTrailerShare() {
  const page = usePage()
  const ways = usePageWays()
  const assetId = shallowRef('')
  const video = shallowRef<PromoVideoMeta>()
  const notice = shallowRef('')
  const reads = createLatestRequestRunner()
  const isSubmitting = shallowRef(false)
  /** The server may have the video without our knowing. */
  let isOutcomeOpen = false

  const picker = useImagePicker()
  const cover = usePromoCover(video, picker, ways.toast)

  // A chosen cover counts before it is saved, since submitForReview saves it ahead of sending the
  // video.
  const hasCover = computed(() => Boolean(cover.pending.value ?? video.value?.coverMediaId))
  const canPublish = computed(() => {
    if (!video.value) return false
    const mayPublish = promoVideoActions(video.value).some(({ kind, disabled }) => kind === 'publish' && !disabled)
    return mayPublish && isPromoTitleReady(video.value.title, hasCover.value)
  })

  const isAllowed = useResultAdmission((query) => {
    assetId.value = query.assetId?.trim() ?? ''
    // An upload begun on an earlier visit may end after the first read, so the video is read once
    // more when it settles. Until then the cover counts as saving, which blocks submitting.
    const earlierCover = findCoverUpload(assetId.value)
    void load()
    if (earlierCover) void cover.awaitEarlier(earlierCover).then(load)
  })

  const review = computed(() => (video.value ? promoReviewOf(video.value.reviewStatus) : undefined))
  const isReviewing = (): boolean => review.value?.isLocked === true
  // The review may have ended while its owner looked elsewhere.
  onShow(() => void (isReviewing() && load()))

  // An earlier visit may have begun to hand it in.
  const stopListening = onWorkListsChanged((kinds) => {
    // Saving or submitting here tells the lists too; those paths set the video themselves, so a
    // reload in the middle is skipped.
    if (kinds.includes('promos') && !isSubmitting.value && !cover.isSaving.value) void load()
  })
  onScopeDispose(stopListening)

  function show(next: PromoVideoMeta): void {
    // Must come before cover.show, which keeps the source it finds only if the video is still this
    // same object.
    video.value = next
    void cover.show(next)
  }

  async function load(): Promise<void> {
    const isCurrent = captureSessionCurrency()
    const { current, value: answer } = await reads.run(() => readPromoVideo(assetId.value))
    // Drops an answer that a newer read has overtaken, and one that arrives after the session has
    // changed.
    if (!current || !isCurrent()) return
    if (!answer.ok) {
      // A failed reread leaves the earlier video and its notice in place; the error is for a page
      // with nothing to show.
      if (video.value) return
      const isLost = answer.kind === 'context'
      notice.value = isLost ? '缺少宣发视频信息，请返回我的作品重新进入' : '发布信息读取失败，请返回后重试'
      return
    }
    show(answer.data)
    const { reviewReason } = answer.data
    notice.value = reviewReason ? `审核未通过：${reviewReason}` : ''
  }

  async function saveCover(): Promise<boolean> {
    // With nothing pending, save gives back the video itself, so this is true and submitting goes
    // on. Undefined means the save failed or was not allowed.
    const owned = await cover.save()
    if (owned) video.value = owned
    return owned !== undefined
  }

  const explainRefusal = ({ title }: PromoVideoMeta): string =>
    promoTitleProblem(title) ?? (hasCover.value ? '作品暂时无法发布，请返回查看进度' : '请先上传封面')

  /** Gives what went wrong, if anything did. Nothing is sent that the server may have already. */
  async function submit(isCurrent: () => boolean): Promise<string | undefined> {
    const latest = await readPromoVideo(assetId.value)
    if (!isCurrent()) return undefined
    if (!latest.ok) return '发布信息读取失败，请稍后重试'
    // Updates video.value, on which canPublish below depends, so the check applies to the fresh
    // state.
    show(latest.data)
    // After an unheard answer, a video that now reads as under way or published counts as handed
    // in, and no second order is sent.
    const isThere = isOutcomeOpen && isSubmitted(latest.data)
    if (!isThere && !canPublish.value) return explainRefusal(latest.data)

    const result = isThere ? noteSubmitted(latest.data) : await submitPromoVideo(latest.data)
    if (!isCurrent()) return undefined
    // Stays open only while the outcome is unknown; a plain refusal or a success closes it.
    isOutcomeOpen = !result.ok && result.isOpen
    return result.ok ? openShareCenter(result.video) : result.message
  }

  // Resolves to undefined, which submit passes on to mean that nothing went wrong.
  async function openShareCenter(submitted: PromoVideoMeta): Promise<undefined> {
    notice.value = ''
    video.value = submitted
    await ways.open('/pages/trailer/promo-share-center', { assetId: submitted.assetId })
  }

  return {
    isAllowed,
    picker,
    view: computed(() => {
      const { title = '', reviewStatus } = video.value ?? {}
      // A problem is explained only while the review offers publishing, so a published video shows
      // none.
      const isRefused = !canPublish.value && review.value?.offers === 'publishing'
      return {
        title,
        problem: video.value && isRefused ? explainRefusal(video.value) : undefined,
        reviewing: isReviewing(),
        loaded: video.value !== undefined,
        canPublish: canPublish.value,
        canSave: cover.pending.value !== undefined,
        submitting: isSubmitting.value,
        saving: cover.isSaving.value,
        coverLabel: cover.label.value,
        originalCover: cover.isOriginalShown.value,
        coverUrl: cover.shown.value,
        statusMessage: notice.value,
        reviewStatusLabel: isReviewing() || reviewStatus === 'unknown' ? review.value?.label : '',
      }
    }),
    uploadCover: cover.upload,
    selectOriginalCover: cover.selectOriginal,
    async saveInfo(): Promise<void> {
      if (isSubmitting.value || !cover.pending.value) return
      if (await saveCover()) ways.toast({ text: '已保存' })
    },
    /** Goes on to its end also when its owner leaves, who then hears of a failure wherever they are. */
    async submitForReview(): Promise<void> {
      if (isSubmitting.value || cover.isSaving.value || !canPublish.value) return
      const isCurrent = captureSessionCurrency()
      isSubmitting.value = true
      // A failed cover save ends the deed with undefined, since cover.save has already reported
      // the failure through tellFailure.
      const deed = async () => ((await saveCover()) && isCurrent() ? submit(isCurrent) : undefined)
      await tellFailure(titleInMarks(video.value?.title || '宣发视频'), deed())
      isSubmitting.value = false
    },
    back(): void {
      // In place of this page: the way back from there would lead here again.
      if (assetId.value) void goUp('/pages/trailer/trailer-done', { assetId: assetId.value })
      else void redirectPage(page, '/pages/me/my-novels')
    },
  }
}
