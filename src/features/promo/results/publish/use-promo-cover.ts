import { computed, readonly, shallowRef, type Ref } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { noteCoverUpload } from '@/features/create/publishing/covers/uploads-under-way'
import { promoReviewOf } from '@/features/create/works/promo-states'
import type { useImagePicker } from '@/features/images/use-image-picker'
import { titleInMarks } from '@/lib/work-title'
import { resolveCachedCoverSrc } from '@/platform/cover-file-cache'
import type { PageWays } from '@/platform/page-host'
import type { PromoVideoMeta } from '../../creations/promo-video'
import { restorePromoCover, uploadPromoCover } from './promo-cover'

type PendingCoverChoice = { kind: 'upload'; filePath: string } | { kind: 'original'; url: string }

const isOriginal = ({ originalCoverMediaId, coverMediaId }: PromoVideoMeta): boolean =>
  originalCoverMediaId !== undefined && originalCoverMediaId === coverMediaId

/** The cover of a video: the one it has, and the one its owner has chosen but not saved. */
export function usePromoCover(
  video: Readonly<Ref<PromoVideoMeta | undefined>>,
  picker: Pick<ReturnType<typeof useImagePicker>, 'chooseUploadImage'>,
  toast: PageWays['toast'],
) {
  const pending = shallowRef<PendingCoverChoice>()
  /** Null when there is none; nothing while it is looked for. */
  const saved = shallowRef<string | null>()
  const isSaving = shallowRef(false)
  /** The server may have a cover that never reached us. */
  let isUncertain = false

  const isOriginalShown = computed(() => {
    if (pending.value) return pending.value.kind === 'original'
    return video.value !== undefined && isOriginal(video.value)
  })
  const label = computed(() => {
    if (isOriginalShown.value) return '原封面'
    return pending.value ? '上传图片' : (video.value?.coverLabel ?? '')
  })
  const shown = computed(() => {
    if (!pending.value) return saved.value
    return pending.value.kind === 'upload' ? pending.value.filePath : pending.value.url
  })

  async function show(next: PromoVideoMeta): Promise<void> {
    const src = await resolveCachedCoverSrc(next.coverMediaId ?? undefined, next.coverUrl)
    if (video.value === next) saved.value = src ?? null
  }

  return {
    label,
    isOriginalShown,
    shown,
    pending: readonly(pending),
    isSaving: readonly(isSaving),
    show,
    upload(): void {
      const isCurrent = captureSessionCurrency()
      picker.chooseUploadImage({
        purpose: 'promo-cover',
        success(filePath) {
          if (isCurrent()) pending.value = { kind: 'upload', filePath }
        },
        fail({ errMsg, userMessage }) {
          if (/cancel/i.test(errMsg) || !isCurrent()) return
          if (userMessage) toast({ text: userMessage, durationMs: 3500 })
          else toast({ text: '无法打开相册或相机' })
        },
      })
    },
    selectOriginal(): void {
      if (!video.value) return
      const { originalCoverUrl: url } = video.value
      if (!url) return toast({ text: '这条宣发视频还没有原海报' })
      pending.value = isOriginal(video.value) && !isUncertain ? undefined : { kind: 'original', url }
    },
    /** The cover that was chosen on a page that was closed. If it fails, its owner hears of it from there. */
    async awaitEarlier(saving: Promise<unknown>): Promise<void> {
      isSaving.value = true
      await saving
      isSaving.value = false
    },
    /** Gives the video with its new cover; the same one when there is nothing to save, and nothing when it fails. */
    async save(): Promise<PromoVideoMeta | undefined> {
      const [owned, choice] = [video.value, pending.value]
      if (!owned || !choice) return owned
      if (isSaving.value || promoReviewOf(owned.reviewStatus).isLocked) return undefined
      const isCurrent = captureSessionCurrency()
      isSaving.value = true
      const isUpload = choice.kind === 'upload'
      const saving = isUpload ? uploadPromoCover(owned.assetId, choice.filePath) : restorePromoCover(owned.assetId)
      const result = await tellFailure(titleInMarks(owned.title || '宣发视频'), noteCoverUpload(owned.assetId, saving))
      isSaving.value = false
      isUncertain = !result.ok
      if (!isCurrent() || !result.ok) return undefined
      const { mediaId: coverMediaId, coverLabel, coverUrl } = result.data
      saved.value = isUpload ? choice.filePath : (coverUrl ?? choice.url)
      pending.value = undefined
      return { ...owned, coverMediaId, coverLabel, coverUrl }
    },
  }
}
