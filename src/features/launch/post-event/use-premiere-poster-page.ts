/*
 * Joins the poster's data, its downloaded picture and the share panel into what the poster page
 * needs. The data is read first, its picture is downloaded from the address in it, and only a
 * picture that is current can be shared or saved. A sample takes its poster from the fixture and
 * downloads nothing.
 */
import { computed, shallowRef } from 'vue'
import { hasConsumerSession } from '@/features/account/session-guard'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { buildPublicShareUrl } from '@/lib/share-url'
import { showToast } from '@/platform/messages'
import { goBackOr, goUp, openPage } from '@/platform/page-host'
import { openLaunchTarget } from '../launch-targets'
import { runPosterAction, type PosterAction } from './poster-action'
import type { PosterDownload } from './poster-download'
import { defaultPosterPort } from './poster-port'
import { fetchPostEventPoster } from './post-event-api'
import { postEventDemoFixture } from './post-event-sample'
import { usePosterImage } from './use-poster-image'
import { postEventQuery, usePostEvent } from './use-post-event'

const PAGE = '/pages/launch/conference-premiere-poster'

/** The poster that is left of a premiere, to keep and to pass on. */
export function usePremierePosterPage() {
  const event = usePostEvent({ resource: 'poster', fetchResource: fetchPostEventPoster })
  const { premiereId, isSample, isActive, state, message } = event
  const poster = computed(() => (isSample ? postEventDemoFixture().poster : (state.value.data?.poster ?? null)))
  const port = defaultPosterPort()
  // Gets null for a sample, so the picture stays empty and the page shows the sample's own address
  // instead.
  const picture = usePosterImage(
    () => (isSample ? null : poster.value),
    () => isActive.value,
    port,
  )
  const sharing = useNativeSharePanel()
  const isBusy = shallowRef(false)

  // Works on the picture the panel was opened with. If another has taken its place since, or the
  // session has changed, nothing is done.
  async function act(action: PosterAction, image: PosterDownload): Promise<void> {
    const isShown = (): boolean => picture.image.value === image && image.current()
    if (!isActive.value || isBusy.value || !isShown()) return
    isBusy.value = true
    const outcome = await runPosterAction(action, image, port)
    // Needs no finally, because the action turns its failures into text instead of throwing them.
    isBusy.value = false
    // An empty outcome means there is nothing to add. The toast is also withheld when the page is
    // hidden or the picture has been replaced, as it would speak of something no longer in view.
    if (outcome && isActive.value && isShown()) showToast({ text: outcome })
  }

  function share(): void {
    // A sample has no downloaded picture, so the check below ends here after the toast and the
    // panel stays closed.
    if (isSample) showToast({ text: '预览模式：分享未执行' })
    const image = picture.image.value
    if (!isActive.value || isBusy.value || !image?.current()) return
    sharing.open({
      title: poster.value?.dramaTitle ?? '首映礼纪念海报',
      subtitle: '珍藏掌声与祝福，点击查看完整纪念海报',
      kindLabel: '首映纪念',
      shareUrl: buildPublicShareUrl(PAGE, { premiereId }) ?? '',
      posterSource: image.source,
      // Bound to this picture and not to whatever is shown later, which lets the action notice a
      // replacement.
      posterAction: (action) => act(action, image),
    })
  }

  return {
    poster,
    state,
    message,
    isBusy,
    sharing,
    hasFailedPicture: picture.hasFailed,
    source: computed(() => (isSample ? poster.value?.assetUrl : picture.image.value?.source) ?? ''),
    isCreator: computed(() => ['creator', 'admin'].includes(poster.value?.recipientRole ?? '')),
    share,
    retry(): void {
      // Starts at once from the poster already held, without waiting for the data that is read
      // again next to it.
      picture.retry()
      void event.load()
    },
    openReport: () => void openPage('/pages/launch/conference-report', postEventQuery(event), 'slide-in-right'),
    /** A page that a link has opened has none below it; without an account there is no room to go to, either. */
    back: () =>
      void (hasConsumerSession() && premiereId
        ? goUp('/pages/launch/conference-curtain-call', { premiereId })
        : goBackOr(() => openLaunchTarget({ kind: 'conference' }))),
  }
}
