/*
 * Keeps one mark, `isOwed`, for any number of changes, and pays it with a single refresh once the
 * page is seen and no load is running. Changes set the mark through `owe`; showing the page and
 * the end of a load try again through `run`.
 */
import { onScopeDispose, watch, type Ref } from 'vue'
import { hasConsumerSession } from '@/features/account/session-guard'
import { onStoryShareRecorded } from '@/features/share/story-share-actions'
import { onHide, onShow } from '@/platform/page-host'
import { dramaPlayQualifiedListeners } from '../content/consumption-qualification'
import { engagementCache } from '../content/engagement-cache'

export interface QuietRefreshOptions {
  releaseId(): string
  isSample(): boolean
  isLoading: Readonly<Ref<boolean>>
  refresh(): void
}

/** Reads the counts anew after the viewer did something that changes them: once, and only while the page is seen. */
export function useQuietRefresh({ releaseId, isSample, isLoading, refresh }: QuietRefreshOptions) {
  let isShown = false
  let isOwed = false

  function run(): void {
    if (!isOwed || !isShown || isLoading.value) return
    // The mark goes before the refresh starts, so a change during the refresh can owe another one.
    isOwed = false
    refresh()
  }

  function owe(changedId = releaseId()): void {
    if (isSample() || changedId !== releaseId()) return
    isOwed = true
    run()
  }

  onShow(() => {
    isShown = true
    run()
  })
  // What is done on the page on top may change the counts, so each hiding owes a reading for the
  // return.
  onHide(() => {
    isShown = false
    owe()
  })
  watch(isLoading, run)

  dramaPlayQualifiedListeners.add(owe)
  const removers = [
    () => void dramaPlayQualifiedListeners.delete(owe),
    onStoryShareRecorded(owe),
    engagementCache.subscribeToMutations((changedId, kind) => {
      if (kind === 'favorite' && hasConsumerSession()) owe(changedId)
    }),
  ]
  onScopeDispose(() => removers.forEach((remove) => remove()))

  return { forget: () => void (isOwed = false) }
}
