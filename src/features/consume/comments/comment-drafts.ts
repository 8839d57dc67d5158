import { watch, type Ref } from 'vue'
import { commentPlace, keptComments } from './kept-comments'

/** The draft that a reset ends; the others stay. */
export interface ClearedDraft {
  readonly revision: number
  readonly target: string
}

export interface DraftOwner {
  /** What is being written now. */
  draft: Ref<string>
  /** The comment that is answered, "" for none. */
  target(): string
  /** The work that is talked about. Without one nothing outlives the composer. */
  releaseId(): string
  /** Grows when a text was sent, or when nobody is left to answer. */
  resetRevision(): number
  /** Without one for the new revision all drafts end. */
  clearedDraft(): ClearedDraft | null | undefined
  /** Drafts are kept as long as it holds. */
  isOpen(): boolean
  onCleared(): void
}

/**
 * Keeps a draft for each person who is answered, so that no text ever reaches the wrong one. It waits for its writer until it is
 * sent.
 */
export function useCommentDrafts(owner: DraftOwner): void {
  const { draft, target, releaseId, resetRevision, clearedDraft, isOpen, onCleared } = owner
  const kept = new Map<string, string>()
  const read = (answeredId: string): string =>
    kept.get(answeredId) ?? (releaseId() && keptComments.read(commentPlace(releaseId(), answeredId))) ?? ''
  if (isOpen()) draft.value = read(target())

  // At once: the app may be closed after any letter.
  watch(
    draft,
    (text) => {
      if (!isOpen() || !releaseId()) return
      const place = commentPlace(releaseId(), target())
      if (text) keptComments.keep(text, place)
      else keptComments.forget(place)
    },
    { flush: 'sync' },
  )

  function forget(revision: number): void {
    const cleared = clearedDraft()
    if (cleared?.revision !== revision) return kept.clear()
    kept.delete(cleared.target)
    if (releaseId()) keptComments.forget(commentPlace(releaseId(), cleared.target))
  }

  watch(isOpen, (open) => {
    kept.clear()
    draft.value = open ? read(target()) : ''
  })
  watch(releaseId, () => {
    kept.clear()
    if (isOpen()) draft.value = read(target())
  })
  watch([target, resetRevision], ([current, revision], [last, lastRevision]) => {
    const isCleared = revision > lastRevision
    if (isOpen()) kept.set(last, draft.value)
    if (isCleared) forget(revision)
    draft.value = isOpen() ? read(current) : ''
    if (isCleared) onCleared()
  })
}
