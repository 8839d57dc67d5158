import { watch } from 'vue'
import { replacePageQuery, topPage, usePage } from '@/platform/page-host'
import type { PlayerPageView } from './player-page-core'

/** The address names the episode that is shown, so that the page opens it again after a reload. */
export function useEpisodeInAddress({ model, isVisible }: PlayerPageView): void {
  const page = usePage()

  watch([() => model.value?.episodeId, isVisible], ([episodeId]) => {
    if (!episodeId || episodeId === page.options.episodeId || topPage() !== page) return
    // The place to go on from belongs to the episode that the page was opened with.
    replacePageQuery({ ...page.options, episodeId, resumePositionMs: null })
  })
}
