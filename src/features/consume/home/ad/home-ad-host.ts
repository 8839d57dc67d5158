import { defineComponent, type PropType } from 'vue'
import { usePage } from '@/platform/page-host'
import type { useHomeFeedPage } from '../../use-home-feed-page'
import { measureAdSlot, placeAfterFirstWork, placeNone } from './ad-slot'
import { useHomeAdItem } from './use-home-ad-item'

/** What the home page may ask of the ad in its feed. */
export interface HomeAdHost {
  readonly swiperDuration: number
  settled(index: number): void
}

/** Brings the phone's own ad into the home feed. On the page itself it draws nothing. */
export default defineComponent({
  props: {
    feed: { type: Object as PropType<ReturnType<typeof useHomeFeedPage>>, required: true },
    isPageShown: { type: Boolean, required: true },
  },
  setup({ feed, isPageShown }, { expose }) {
    const page = usePage()
    feed.placeAd(placeAfterFirstWork)
    expose(
      useHomeAdItem({
        feed: { ...feed, skipHomeAdProbe: () => feed.placeAd(placeNone) },
        measureAdSlot: () => measureAdSlot(page),
        isPageShown,
      }),
    )
    return () => null
  },
})
