import { watch } from 'vue'
import { createKeptChanges } from '@/features/account/kept-changes'
import type { StoryInfoCore } from './story-info-core'
import { storyValuesSchema, type StoryValues } from './story-values'

export const keptStoryChanges = createKeptChanges<StoryValues>('story-info', storyValuesSchema)

/** What was changed waits for its author until it is saved. */
export function useKeptStoryChanges({ state, route, savedValues }: StoryInfoCore): void {
  watch([() => state.form, () => state.saved], () => {
    const base = savedValues()
    // In review nothing can be changed, and the page shows what was handed in.
    if (base && state.reviewState !== 'reviewing') keptStoryChanges.keep(state.form, base, route.assetId)
  })
}
