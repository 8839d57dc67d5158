/*
 * Gives a page the report of a past event, taken either from a built-in sample or from the loaded
 * event state. Which of the two is settled once per call, and a sample then wins over anything
 * that the state holds. Until data is there, the report is null and the title is empty.
 */
import { computed } from 'vue'
import { goUp, openPage } from '@/platform/page-host'
import { fetchPostEventReport } from './post-event-api'
import { postEventDemoFixture } from './post-event-sample'
import { postEventQuery, usePostEvent } from './use-post-event'

const POSTER_PAGE = '/pages/launch/conference-premiere-poster'

/** What an author learns of their evening. */
export function usePremiereReportPage() {
  const event = usePostEvent({ resource: 'report', fetchResource: fetchPostEventReport, readsByItself: true })
  const { isSample, state, message } = event
  const sample = isSample ? postEventDemoFixture() : null

  return {
    state,
    message,
    report: computed(() => sample?.report ?? state.value.data?.report ?? null),
    dramaTitle: computed(() => (sample ? (sample.poster.dramaTitle ?? '') : (state.value.data?.dramaTitle ?? ''))),
    premiereDate: sample?.poster.premiereDate ?? '',
    // The promise is dropped on purpose: the page follows the outcome through `state` and
    // `message`.
    retry: () => void event.load(),
    openPoster: () => void openPage(POSTER_PAGE, postEventQuery(event), 'slide-in-right'),
    back: () => void goUp(POSTER_PAGE, postEventQuery(event)),
  }
}
