import { readonly, shallowRef } from 'vue'

export type ComposerText = ReturnType<typeof createComposerText>

/** What is being written. The revision tells a text from the same words typed again. */
export function createComposerText() {
  const draft = shallowRef('')
  const draftRevision = shallowRef(0)
  const calls = shallowRef(0)

  return {
    /** Grows when its owner is asked to write. */
    calls: readonly(calls),
    call: (): void => void (calls.value += 1),
    draft: readonly(draft),
    draftRevision: readonly(draftRevision),
    replaceDraft(text: string): void {
      if (text === draft.value) return
      draft.value = text
      draftRevision.value += 1
    },
  }
}
