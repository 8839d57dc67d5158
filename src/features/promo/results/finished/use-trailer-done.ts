/*
 * Reads one promo video when the page is admitted and turns the answer into what the page shows.
 * The admission callback keeps the query's values, and take() then either stores the video and
 * judges it or gives a message that says why there is no success. The refs it fills feed one
 * computed view, in which loading ends after the message is set, so that the page never shows a
 * finished state without its text.
 */
import { computed, shallowRef } from 'vue'
import { openWorkPicker } from '@/features/launch/open-work-picker'
import { goUp, openPage, redirectPage, usePage } from '@/platform/page-host'
import type { PromoVideoMeta } from '../../creations/promo-video'
import { useResultAdmission } from '../use-result-admission'
import { readPromoVideo, type VideoAnswer } from '../video-reading'

/**
 * An address is needed either way. If the query names a cut, that cut must also be 'ready';
 * without a named cut, a serverVersion of 1 or more is enough, whatever the vodState is.
 */
const isProven = ({ assetUrl, vodState, serverVersion }: PromoVideoMeta, finalMediaId: string): boolean =>
  Boolean(assetUrl) && (finalMediaId ? vodState === 'ready' : serverVersion >= 1)

/**
 * Rounds to a tenth of a second: 12.34 becomes 12.3, and 44.96 becomes 45. Null means that the
 * length is unknown, while a 0 that came this far would be written as a length.
 */
const secondsText = (seconds: number | null): string =>
  seconds === null ? '时长待确认' : `${Math.round(seconds * 10) / 10} 秒`

/** The page at the end of a promo video's making. It tells of success only what the server has confirmed. */
export function useTrailerDone() {
  const page = usePage()
  const assetId = shallowRef('')
  const video = shallowRef<PromoVideoMeta>()
  const starringMode = shallowRef<'self' | 'ai' | null>(null)
  const isLoading = shallowRef(true)
  const isSuccess = shallowRef(false)
  const statusMessage = shallowRef('')

  const isAllowed = useResultAdmission(async (query) => {
    // Has to be set before take() runs, which compares the answer's id with it. A missing id
    // becomes '', and back() then leads to the list of works instead of the settings page.
    assetId.value = query.assetId?.trim() ?? ''
    starringMode.value = query.mode === 'ai' || query.mode === 'self' ? query.mode : null
    const { finalMediaId = '' } = query
    statusMessage.value = take(await readPromoVideo(assetId.value), finalMediaId)
    isLoading.value = false
  })

  /** Gives what keeps the video from being a success. */
  function take(answer: VideoAnswer, finalMediaId: string): string {
    if (!answer.ok) {
      const isLost = answer.kind === 'context'
      return isLost ? '缺少宣发视频信息，请返回我的作品重新进入' : '成片状态读取失败，请返回后重试'
    }
    const { data } = answer
    // Matters only when the query names a cut. The return below comes before the video is stored,
    // so the title, poster and address of another cut never reach the view.
    const isOther = data.assetId !== assetId.value || data.finalCutMediaId !== finalMediaId
    if (finalMediaId && isOther) return '原制作的成片暂不可播放，请返回重新检查'
    video.value = data
    // What the video says replaces the mode from the query, which served until the answer came.
    starringMode.value = data.starringMode
    isSuccess.value = isProven(data, finalMediaId)
    return isSuccess.value ? '' : '成片暂不可用，请返回查看处理进度'
  }

  // The path is fixed when the action is made, but the id is read at the tap, so it is the one
  // that admission has set by then.
  const open = (path: string) => (): void => void openPage(path, { assetId: assetId.value })

  return {
    isAllowed,
    view: computed(() => ({
      context: {
        headline: '宣发视频结果',
        qualityLabel: '以服务端生成结果为准',
        costLabel: '以服务端账本为准',
        durationLabel: video.value ? secondsText(video.value.finalCutDurationSeconds) : '以服务端资产为准',
        styleLabel: '以作品参数为准',
      },
      starringMode: starringMode.value,
      title: video.value?.title ?? '宣发视频',
      assetUrl: video.value?.assetUrl,
      posterUrl: video.value?.coverUrl,
      loading: isLoading.value,
      showSuccess: isSuccess.value,
      statusMessage: statusMessage.value,
    })),
    editShare: open('/pages/trailer/trailer-share'),
    invite: open('/pages/cast/role-invite'),
    applyLaunch: () => void openWorkPicker(),
    back(): void {
      // In place of this page: the way back from there would lead here again.
      if (assetId.value) void goUp('/pages/trailer/trailer-settings')
      else void redirectPage(page, '/pages/me/my-novels')
    },
  }
}
