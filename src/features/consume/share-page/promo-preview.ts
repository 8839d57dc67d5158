/*
 * Fetches the promo video of a shared release and exposes it as an opened preview, a loading flag
 * and a message. play starts a request; close and fail end what is open or under way. A shared
 * request number decides whether a late answer still counts.
 */
import { shallowRef } from 'vue'
import type { ContentResult } from '../content/content-failure'
import type { PlaybackDescriptor } from '../content/playback-descriptor'
import type { PublicContentCard } from '../content/public-content-card'
import { fetchPromoPreview } from '../content/release-card'

export const NO_PREVIEW = '暂无可播宣发预览'

/** The video that lies over the page. */
export interface OpenPreview {
  readonly url: string
  readonly posterUrl: string | null
}

/** Plays the promo video of a shared link. What is asked for belongs to the page as it is now. */
export function createPromoPreview(shareToken: () => string | null) {
  const opened = shallowRef<OpenPreview | null>(null)
  const isLoading = shallowRef(false)
  const message = shallowRef('')
  let requests = 0

  function close(): void {
    // Disowns a request under way. play then returns early for it, so the loading flag has to be
    // cleared here.
    requests += 1
    opened.value = null
    isLoading.value = false
  }

  function take(result: ContentResult<PlaybackDescriptor>, { coverUrl }: PublicContentCard): void {
    if (!result.ok) {
      // These two statuses read as having no preview; other failures invite another try.
      const isRefused = result.status === 403 || result.status === 404
      message.value = isRefused ? NO_PREVIEW : '播放资源暂不可用，请重试'
      return
    }
    const { sources, defaultQuality, posterUrl } = result.data
    // If the default quality isn't among the sources, the first one is played.
    const source = sources.find(({ quality }) => quality === defaultQuality) ?? sources[0]
    if (source) opened.value = { url: source.url, posterUrl: posterUrl ?? coverUrl }
  }

  return {
    opened,
    isLoading,
    message,
    close,
    async play(card: PublicContentCard): Promise<void> {
      if (isLoading.value) return
      if (card.availability !== 'available') return void (message.value = NO_PREVIEW)
      requests += 1
      const own = requests
      isLoading.value = true
      message.value = ''
      const result = await fetchPromoPreview(card.releaseId, shareToken())
      if (own !== requests) return
      isLoading.value = false
      take(result, card)
    },
    fail(): void {
      // close leaves the message alone, so the text set next is what remains.
      close()
      message.value = '视频暂时无法播放，请重试'
    },
  }
}
