/*
 * Reports to the metrics when a review begins, when it is complete and when somebody comes back to
 * confirmed summaries, and holds the key of the hint that stands. One watcher follows the project
 * and settles both reports and hint, the other follows what the drawer shows. What should happen
 * once per owner is asked of markReviewSeen under its own key.
 */
import { computed, shallowRef, watch } from 'vue'
import { creationMetrics } from '../../chat/requests/creation-metrics'
import type { CreationProject } from '../../project/creation-project'
import { activeReviewItem, reviewMetricDetail, reviewProgress } from '../../project/review-items'
import { markReviewSeen } from '../../project/review-seen'
import type { AssetsDrawer } from './assets-drawer'
import type { StoryTalk } from './story-talk'

/** So many summaries of one asset are better read at once. */
const MANY = 6

/** Follows how somebody goes through the summaries, and offers once to read many of them together. */
export function useReviewHint(
  talk: Pick<StoryTalk, 'ownerId' | 'isActive'>,
  project: () => CreationProject | null,
  drawer: Pick<AssetsDrawer, 'isOpen' | 'view'>,
) {
  /** What the hint is about, while it stands. */
  const hintedKey = shallowRef<string | null>(null)

  function report(kind: string, read: CreationProject): void {
    creationMetrics.report({ kind, storyId: read.storyId, detail: reviewMetricDetail(read) }, { immediate: true })
  }

  watch(project, (read) => {
    if (!read?.reviewLedger || !talk.isActive()) return
    const { reviewId } = reviewMetricDetail(read)
    const { confirmed, total } = reviewProgress(read)
    // Asking marks the key as seen, so this stands last in the conditions below. Asked earlier, it
    // would use up the key before the review is complete or the list long enough.
    const isFirst = (key: string): boolean => markReviewSeen(talk.ownerId(), key)
    if (isFirst(`start:${reviewId}`)) report('review_started', read)
    if (total > 0 && confirmed === total && isFirst(`complete:${reviewId}`)) report('review_completed', read)
    const item = activeReviewItem(read)
    const key = item && [read.storyId, item.stage, item.assetRevisionId].join(':')
    // The hint falls when another summary becomes the active one. After a dismissal the mark keeps
    // the same hint from coming back.
    if (key !== hintedKey.value) hintedKey.value = null
    // Confirmed summaries of the stage count too: seven in all bring the hint, six do not.
    const ofStage = read.reviewLedger.items.filter(({ stage }) => stage === item?.stage)
    if (key && ofStage.length > MANY && isFirst(`hint:${key}`)) hintedKey.value = key
  })

  // Somebody reads again what they have said yes to.
  watch(
    () => (drawer.isOpen.value ? drawer.view.value : null),
    (view, previous) => {
      const read = project()
      // A closed drawer gives null, so opening the same stage again counts as a new visit, while a
      // fresh view object with equal story and stage does not.
      const isSame = view?.storyId === previous?.storyId && view?.stage === previous?.stage
      if (!read || !view || isSame || view.storyId !== read.storyId) return
      for (const { id: itemId, stage, status, assetRevisionId, scriptHash } of read.reviewLedger?.items ?? []) {
        if (stage !== view.stage || status !== 'confirmed') continue
        const detail = { ...reviewMetricDetail(read), itemId, assetRevisionId, scriptHash }
        const event = { kind: 'review_asset_revisited', storyId: read.storyId, stage, detail }
        creationMetrics.report(event, { immediate: true })
      }
    },
  )

  return {
    isShown: computed(() => hintedKey.value !== null),
    dismiss: (): void => void (hintedKey.value = null),
    noteAllOpened(): void {
      const read = project()
      if (!read) return
      const stage = activeReviewItem(read)?.stage
      const event = { kind: 'review_all_opened', storyId: read.storyId, stage, detail: reviewMetricDetail(read) }
      creationMetrics.report(event, { immediate: true })
    },
  }
}
