import { onScopeDispose, shallowRef, watch } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { whileSame } from '@/lib/while-same'
import { downloadPremierePoster, type PosterDownload } from './poster-download'
import type { PostEventPoster } from './post-event-records'
import type { PosterPort } from './poster-port'

const imageKeyOf = (poster: PostEventPoster | null): string =>
  JSON.stringify(poster && [poster.premiereId, poster.assetUrl, poster.revision, poster.serverConfirmed])

/** The picture of the poster that is shown. It is loaded once, and stays while another app is looked at. */
export function usePosterImage(poster: () => PostEventPoster | null, isActive: () => boolean, port: PosterPort) {
  const image = shallowRef<PosterDownload | null>(null)
  const hasFailed = shallowRef(false)
  let isLoading = false
  let generation = 0

  function drop(): void {
    generation += 1
    isLoading = false
    hasFailed.value = false
    image.value?.release()
    image.value = null
  }

  async function load(): Promise<void> {
    const wanted = poster()
    if (!isActive() || !wanted?.assetUrl || isLoading || image.value?.current()) return
    hasFailed.value = false
    isLoading = true
    const isWanted = whileSame(() => generation)
    const isSameSession = captureSessionCurrency()
    const { assetUrl, premiereId, recipientRole } = wanted
    const options = { allowAnonymous: recipientRole === 'guest' }
    const download = await downloadPremierePoster(assetUrl, premiereId, port, options).catch(() => null)
    if (!isWanted()) return download?.release()
    isLoading = false
    // A guest has become known, who may ask in their own name.
    if (!download && !isSameSession()) return load()
    // The picture of before stays until then.
    image.value?.release()
    image.value = download
    hasFailed.value = download === null
  }

  watch(() => imageKeyOf(poster()), drop, { flush: 'sync' })
  // Whenever the poster was read again, a picture that has failed gets another chance.
  watch([poster, isActive], load, { immediate: true })
  onScopeDispose(drop)

  return {
    image,
    hasFailed,
    retry(): void {
      drop()
      void load()
    },
  }
}
