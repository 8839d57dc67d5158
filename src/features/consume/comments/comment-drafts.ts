import { watch, type Ref } from 'vue'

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
  /** Grows when a text was sent, or when nobody is left to answer. */
  resetRevision(): number
  /** Without one for the new revision all drafts end. */
  clearedDraft(): ClearedDraft | null | undefined
  /** Drafts are kept as long as it holds. */
  isOpen(): boolean
  onCleared(): void
}

/** Keeps a draft for each person who is answered, so that no text ever reaches the wrong one. */
export function useCommentDrafts({ draft, target, resetRevision, clearedDraft, isOpen, onCleared }: DraftOwner): void {
  const kept = new Map<string, string>()

  function forget(revision: number): void {
    const cleared = clearedDraft()
    if (cleared?.revision === revision) kept.delete(cleared.target)
    else kept.clear()
  }

  watch(isOpen, (open) => {
    if (open) return
    kept.clear()
    draft.value = ''
  })
  watch([target, resetRevision], ([current, revision], [last, lastRevision]) => {
    const isCleared = revision > lastRevision
    if (isOpen()) kept.set(last, draft.value)
    if (isCleared) forget(revision)
    draft.value = kept.get(current) ?? ''
    if (isCleared) onCleared()
  })
}
