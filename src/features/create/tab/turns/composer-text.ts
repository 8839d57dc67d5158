import { readonly, shallowRef } from 'vue'

export type ComposerText = ReturnType<typeof createComposerText>

/** What is being written. The revision tells a text from the same words typed again. */
export function createComposerText() {
  const draft = shallowRef('')
  const draftRevision = shallowRef(0)
  const calls = shallowRef(0)
  let wasKept = false

  function replaceDraft(text: string, isKept = false): void {
    if (text === draft.value) return
    wasKept = isKept
    draft.value = text
    draftRevision.value += 1
  }

  return {
    /** Grows when its owner is asked to write. */
    calls: readonly(calls),
    call: (): void => void (calls.value += 1),
    draft: readonly(draft),
    draftRevision: readonly(draftRevision),
    replaceDraft,
    /** The words were kept on the phone, and nobody has written here since. */
    isKept: (): boolean => wasKept,
    /** Exactly the words of a text go, which is written down now. What its writer has added meanwhile stays, wherever it stands. */
    letGo(text: string): void {
      const written = draft.value
      const start = written.length - written.trimStart().length
      let same = 0
      while (same < text.length && text[same] === written[start + same]) same += 1
      const others = text.slice(same)
      const rest = written.slice(start + same)
      const added = others ? rest.trimEnd() : rest
      if (added.endsWith(others)) replaceDraft(added.slice(0, added.length - others.length).trimStart())
    },
  }
}
