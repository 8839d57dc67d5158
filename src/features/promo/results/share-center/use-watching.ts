import { readonly, shallowRef } from 'vue'
import { showToast } from '@/platform/messages'

/** The owner watches their video over its page. `leave` goes back to where somebody came from who came to watch. */
export function useWatching(address: () => string | null | undefined, leave: () => void) {
  /** Later answers bring other addresses of the same video, which would begin it anew. */
  const previewUrl = shallowRef('')
  let cameToWatch = false
  let isPlayWanted = false

  const play = (): void => void (previewUrl.value = address() ?? '')

  function close(): void {
    previewUrl.value = ''
    if (!cameToWatch) return
    cameToWatch = false
    leave()
  }

  return {
    previewUrl: readonly(previewUrl),
    play,
    /** The address may have ended; the page has read the video again since. */
    retry: (): void => void (previewUrl.value = address() || previewUrl.value),
    close,
    begin: (isToPlay: boolean) => void (cameToWatch = isPlayWanted = isToPlay),
    /** The video has been read, or can't be. */
    takeAnswer(): void {
      if (!isPlayWanted) return
      isPlayWanted = false
      play()
      if (previewUrl.value) return
      showToast({ text: '视频暂不可播放，请稍后重试' })
      close()
    },
    /** The viewer stays on the video's page. */
    showDetail(): void {
      cameToWatch = false
      previewUrl.value = ''
    },
    pageHidden(): void {
      isPlayWanted = false
      previewUrl.value = ''
    },
  }
}
