import { ref } from 'vue'
import { useCommentDrafts, type ClearedDraft } from './comment-drafts'
import type { AnsweredComment } from './comment-row'
import { useNativeCommentInput } from './use-native-comment-input'

export interface ComposerOwner {
  /** Whether the phone's own text field may be used. */
  allowsNative(): boolean
  isShown(): boolean
  replyTarget(): AnsweredComment | null | undefined
  /** The work that is talked about. Without one nothing outlives the composer. */
  releaseId?(): string
  isSending(): boolean
  resetRevision(): number
  clearedDraft(): ClearedDraft | null | undefined
  /** Drafts are kept as long as it holds. */
  keepsDrafts(isNative: boolean): boolean
  send(text: string): void
  clearReply(): void
}

/** What is being written in a sheet of comments, to whom, and by what means. */
export function useCommentComposer(owner: ComposerOwner) {
  const draft = ref('')
  /** The keyboard is wanted, or there. */
  const editing = ref(false)
  const target = (): string => owner.replyTarget()?.id ?? ''
  const { resetRevision, clearedDraft } = owner
  const input = useNativeCommentInput({
    draft,
    editing,
    target,
    resetRevision,
    enabled: owner.allowsNative,
    visible: owner.isShown,
    reply: () => owner.replyTarget()?.authorLabel ?? '',
    busy: owner.isSending,
    send: owner.send,
    clearReply: owner.clearReply,
  })
  useCommentDrafts({
    draft,
    target,
    releaseId: () => owner.releaseId?.() ?? '',
    resetRevision,
    clearedDraft,
    isOpen: () => owner.keepsDrafts(input.enabled.value),
    onCleared() {
      input.replaceDraft(draft.value)
      input.dismiss()
    },
  })
  return { ...input, draft, editing }
}
