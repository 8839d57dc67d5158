/*
 * Holds the comment being answered, its draft and the sending. `open` picks the target, `submit`
 * sends the trimmed text and closes on success. Closing leaves the draft alone, and `forget`
 * resets the state when the user changes.
 */
import { ref, shallowRef } from 'vue'
import type { PageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { commentDraft } from '@/features/consume/comments/comment-draft'
import { sendComment } from '@/features/consume/comments/comment-sender'
import { showToast } from '@/platform/messages'
import type { InteractionItem } from './interaction-records'

/** Answers to comments. */
export function useCommentReply(visit: PageVisit) {
  const target = shallowRef<InteractionItem | null>(null)
  // Both ids are looked up through functions, so the draft follows whichever comment is the
  // target.
  const draft = commentDraft(
    () => target.value?.content?.releaseId ?? '',
    () => target.value?.comment?.commentId ?? '',
  )
  const sending = ref(false)
  const close = (): void => void (target.value = null)

  async function submit(text: string): Promise<void> {
    const item = target.value
    const body = text.trim()
    if (!item?.content || !item.comment || !body || sending.value) return
    // Captured before the wait, so that the answer can be matched with the user and the visit it
    // was sent from.
    const [isSameUser, isSameVisit] = [captureSessionCurrency(), visit.capture()]
    sending.value = true
    const { releaseId } = item.content
    const comment = { releaseId, body, kind: 'basic', parentId: item.comment.commentId } as const
    const result = await tellFailure('回复', sendComment(draft, comment))
    // For another user nothing may be touched: `forget` has reset `sending`, and it may be true
    // again for a reply of theirs.
    if (!isSameUser()) return
    sending.value = false
    // The reply may have been closed meanwhile, for instance by hiding the page.
    if (result.ok && target.value === item) close()
    if (result.ok && isSameVisit()) showToast({ text: result.state === 'visible' ? '回复已发送' : '回复已提交' })
  }

  return {
    target,
    draft,
    sending,
    close,
    submit,
    open(item: InteractionItem): void {
      // While one reply is on its way the target can't be swapped for another.
      if (!sending.value && item.content && item.comment) target.value = item
    },
    /** For the next user. */
    forget(): void {
      close()
      sending.value = false
    },
  }
}
