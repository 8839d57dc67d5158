import { watch } from 'vue'
import * as v from 'valibot'
import { createKeptChanges } from '@/features/account/kept-changes'
import type { DramaWorkDetail } from '../../../works/work-lists'
import { resolveReleasePreset } from '../../release-presets'
import type { DramaEditorCore, EditorState } from './drama-editor-core'

export type TypedTexts = Pick<EditorState, 'title' | 'description' | 'releasePreset'>

export const keptDramaChanges = createKeptChanges<TypedTexts>(
  'drama-details',
  v.object({
    title: v.string(),
    description: v.string(),
    releasePreset: v.picklist(['public', 'friends', 'private', 'other']),
  }),
)

export const textsOf = (drama: DramaWorkDetail): TypedTexts => ({
  title: drama.draftTitle,
  description: drama.draftDescription,
  releasePreset: resolveReleasePreset(drama),
})

/** What was typed and chosen waits for the drama's owner until it is saved. */
export function useKeptDramaChanges({ assetId, state, isLocked }: DramaEditorCore): void {
  let base: TypedTexts | undefined
  watch(
    () => [state.isLoading, state.drama, state.title, state.description, state.releasePreset],
    () => {
      const { drama, title, description, releasePreset } = state
      if (state.isLoading || !drama || isLocked()) return
      // After a change elsewhere it still differs from the drama before.
      if (!base || !state.hasConflict) base = textsOf(drama)
      keptDramaChanges.keep({ title, description, releasePreset }, base, assetId)
    },
  )
}
