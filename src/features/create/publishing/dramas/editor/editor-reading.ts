import type { DramaWorkDetail } from '../../../works/work-lists'
import { sameCanonical } from '@/lib/canonical'
import { readUntil } from '@/lib/read-until'
import { fetchOwnedDrama } from '../drama-service'
import {
  hasPendingDramaOperation,
  isPendingDramaOperationSettled,
  readPendingDramaOperation,
  settlePendingDramaOperation,
} from '../pending-drama-operation'
import type { DramaEditorCore } from './drama-editor-core'
import { detailsOf, keptDramaChanges } from './kept-drama-changes'

export type EditorReading = ReturnType<typeof createEditorReading>

const DETAILS = ['draftTitle', 'draftDescription', 'visibility', 'releasePreset'] as const

/** Reads the drama, and knows whether what is typed still fits it. */
export function createEditorReading(core: DramaEditorCore) {
  const { state } = core

  const adopt = (drama: DramaWorkDetail): void => void Object.assign(state, { drama, ...detailsOf(drama) })

  /** The drama tells what became of a change whose answer was lost. */
  function settle(drama: DramaWorkDetail): void {
    const scope = core.pendingScope()
    if (!scope) return
    settlePendingDramaOperation(scope, drama, { isForced: false, canPublish: false })
    state.isUnconfirmed = hasPendingDramaOperation(scope)
  }

  /** It was on its way while a save was answered, which nobody but this page has made. */
  const isOutdated = (drama: DramaWorkDetail): boolean =>
    state.drama !== null && drama.metadataRevision < state.drama.metadataRevision

  async function read(): Promise<DramaWorkDetail | null> {
    const isCurrent = core.capture()
    const result = await readUntil(
      () => fetchOwnedDrama(core.assetId),
      (answer) => !answer.ok || !isCurrent() || !isOutdated(answer.data),
    )
    if (!isCurrent()) return null
    if (result.ok) return isOutdated(result.data) ? null : result.data
    if ([401, 403, 404].includes(result.status ?? 0)) state.drama = null
    state.message = result.message
    return null
  }

  function isOwnSave(drama: DramaWorkDetail): boolean {
    const scope = core.pendingScope()
    if (!scope || readPendingDramaOperation(scope) !== 'metadata') return false
    const isSame = drama.draftTitle === state.title.trim() && drama.draftDescription === state.description.trim()
    return isSame && isPendingDramaOperationSettled(scope, drama)
  }

  /** With the names that the server has. False when it can't be read. */
  async function adoptLatest(): Promise<boolean> {
    const drama = await read()
    if (!drama) return false
    adopt(drama)
    settle(drama)
    return true
  }

  /** Leaves alone what is typed. False when the drama can't be read. */
  async function refresh(): Promise<boolean> {
    const drama = await read()
    if (!drama) return false
    const known = state.drama
    const hasChanged = known !== null && DETAILS.some((name) => known[name] !== drama[name])
    if (hasChanged && isOwnSave(drama)) adopt(drama)
    else {
      state.drama = drama
      state.hasConflict ||= hasChanged
    }
    settle(drama)
    return true
  }

  function takeUpChanges(drama: DramaWorkDetail): void {
    const received = detailsOf(drama)
    const { values, hasOverlap } = keptDramaChanges.takeUp(received, core.assetId)
    // Any other choice is dropped: a tap of long ago would let others in with the next save of a title.
    const letsNobodyIn = values.releasePreset === 'private' || received.releasePreset === 'public'
    const shown = letsNobodyIn ? values : { ...values, releasePreset: received.releasePreset }
    Object.assign(state, shown)
    if (hasOverlap && !sameCanonical(shown, received)) {
      core.notify('视频资料已在其他位置更新，你的修改已保留，请核对后保存')
    }
  }

  async function open(): Promise<void> {
    const isCurrent = core.capture()
    state.isLoading = true
    state.message = null
    await adoptLatest()
    if (!isCurrent()) return
    if (state.drama && !core.isLocked()) takeUpChanges(state.drama)
    state.isLoading = false
  }

  return { open, adoptLatest, refresh }
}
