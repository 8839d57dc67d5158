import * as v from 'valibot'
import { decodeOrNull, filledTrimmed } from '@/lib/decode'
import { storage } from '@/platform/storage'

export const storyTestScenarioSelectionKey = 'lumo.creation.storyTestScenario.selection.v1'

const selectionSchema = v.object({ ownerId: filledTrimmed, batchId: filledTrimmed })

/** The test batch that the create tab works on, and who has chosen it. */
export type ScenarioSelection = v.InferOutput<typeof selectionSchema>

/** Null when there is none, or it is somebody else's. Without an owner, anybody's counts. */
export function readScenarioSelection(ownerId?: string): ScenarioSelection | null {
  try {
    const selection = decodeOrNull(selectionSchema, storage.get(storyTestScenarioSelectionKey))
    return ownerId === undefined || selection?.ownerId === ownerId ? selection : null
  } catch {
    return null
  }
}

export function saveScenarioSelection(chosen: ScenarioSelection): void {
  const selection = decodeOrNull(selectionSchema, chosen)
  try {
    if (selection) storage.set(storyTestScenarioSelectionKey, selection)
  } catch {
    // The tester sees that nothing is selected, and chooses again.
  }
}

/** With a batch's id, only when that one is selected. */
export function clearScenarioSelection(batchId?: string): void {
  if (batchId !== undefined && readScenarioSelection()?.batchId !== batchId) return
  try {
    storage.remove(storyTestScenarioSelectionKey)
  } catch {
    // The create tab offers the way out as well.
  }
}
