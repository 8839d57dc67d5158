import type { DramaWorkDetail } from '../../../works/work-lists'
import type { PendingScope } from '../pending-drama-operation'
import type { EditorState } from './drama-editor-core'

type TypedTexts = Pick<EditorState, 'title' | 'description' | 'releasePreset'>

interface UnsavedTexts extends PendingScope {
  metadataRevision: number
  texts: TypedTexts
}

let kept: UnsavedTexts | undefined

/** Keeps the typed texts while their author looks what became of a save, in case it never arrived. */
export function keepUnsavedTexts(scope: PendingScope, { drama, title, description, releasePreset }: EditorState): void {
  if (drama) kept = { ...scope, metadataRevision: drama.metadataRevision, texts: { title, description, releasePreset } }
}

/** Nothing when the drama was saved since. */
export function takeUnsavedTexts(scope: PendingScope, drama: DramaWorkDetail): TypedTexts | undefined {
  const found = kept
  kept = undefined
  const isSame = found?.accountId === scope.accountId && found.assetId === scope.assetId
  return isSame && found.metadataRevision === drama.metadataRevision ? found.texts : undefined
}
