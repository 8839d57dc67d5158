import { watch } from 'vue'
import * as v from 'valibot'
import { createKeptChanges } from '@/features/account/kept-changes'
import type { DramaWorkDetail } from '../../../works/work-lists'
import type { DramaEditorCore, EditorState } from './drama-editor-core'

export type TypedTexts = Pick<EditorState, 'title' | 'description'>

export const keptDramaChanges = createKeptChanges<TypedTexts>(
  'drama-details',
  v.object({ title: v.string(), description: v.string() }),
)

export const textsOf = (drama: DramaWorkDetail): TypedTexts => ({
  title: drama.draftTitle,
  description: drama.draftDescription,
})

/**
 * What was typed waits for the drama's owner until it is saved. Who may see it doesn't: a tap of long ago would let others in
 * with the next save of a title.
 */
export function useKeptDramaChanges({ assetId, state, isLocked }: DramaEditorCore): void {
  let base: TypedTexts | undefined
  watch(
    () => [state.isLoading, state.drama, state.title, state.description],
    () => {
      const { drama, title, description } = state
      if (state.isLoading || !drama || isLocked()) return
      // After a change elsewhere it still differs from the drama before.
      if (!base || !state.hasConflict) base = textsOf(drama)
      keptDramaChanges.keep({ title, description }, base, assetId)
    },
  )
}
