import { watch } from 'vue'
import * as v from 'valibot'
import { createKeptChanges } from '@/features/account/kept-changes'
import type { DramaWorkDetail } from '../../../works/work-lists'
import { resolveReleasePreset } from '../../release-presets'
import type { DramaEditorCore } from './drama-editor-core'

const detailsSchema = v.object({
  title: v.string(),
  description: v.string(),
  // Some older versions haven't kept it.
  releasePreset: v.optional(v.picklist(['public', 'friends', 'private', 'other'])),
})
type DramaDetails = v.InferOutput<typeof detailsSchema>

export const keptDramaChanges = createKeptChanges<DramaDetails>('drama-details', detailsSchema)

export const detailsOf = (drama: DramaWorkDetail) => ({
  title: drama.draftTitle,
  description: drama.draftDescription,
  releasePreset: resolveReleasePreset(drama),
})

/** What was typed and chosen waits for the drama's owner until it is saved. */
export function useKeptDramaChanges({ assetId, state, isLocked }: DramaEditorCore): void {
  let base: DramaDetails | undefined
  watch(
    () => [state.isLoading, state.drama, state.title, state.description, state.releasePreset],
    () => {
      const { drama, title, description, releasePreset } = state
      if (state.isLoading || !drama || isLocked()) return
      // After a change elsewhere it still differs from the drama before.
      if (!base || !state.hasConflict) base = detailsOf(drama)
      keptDramaChanges.keep({ title, description, releasePreset }, base, assetId)
    },
  )
}
