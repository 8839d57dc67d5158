import { computed, ref, shallowRef } from 'vue'
import type { PageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { createCommentSender } from '@/features/consume/comments/comment-sender'
import { commentPlace, keptComments } from '@/features/consume/comments/kept-comments'
import { showToast } from '@/platform/messages'
import type { InteractionItem } from './interaction-records'

const placeOf = ({ content, comment }: InteractionItem): string => commentPlace(content?.releaseId, comment?.commentId)

/** Answers to comments. What was written to somebody stays theirs, and waits, until it is sent. */
export function useCommentReply(visit: PageVisit) {
  const target = shallowRef<InteractionItem | null>(null)
  const drafts = ref<Readonly<Record<string, string>>>({})
  const sending = ref(false)
  let send = createCommentSender()

  function write(place: string, text: string): void {
    drafts.value = { ...drafts.value, [place]: text }
    if (text) keptComments.keep(text, place)
    else keptComments.forget(place)
  }
  const read = (place: string): string => drafts.value[place] ?? keptComments.read(place) ?? ''
  const close = (): void => void (target.value = null)

  async function submit(text: string): Promise<void> {
    const item = target.value
    const body = text.trim()
    if (!item?.content || !item.comment || !body || sending.value) return
    const [isSameUser, isSameVisit] = [captureSessionCurrency(), visit.capture()]
    const forgetDraft = keptComments.beginSending(placeOf(item))
    sending.value = true
    const { releaseId } = item.content
    const result = await send({ releaseId, body, kind: 'basic', rating: null, parentId: item.comment.commentId })
    if (result.ok) forgetDraft()
    if (!isSameUser()) return
    sending.value = false
    if (result.ok) {
      write(placeOf(item), '')
      if (target.value === item) close()
    }
    if (!isSameVisit()) return
    if (result.ok) showToast({ text: result.state === 'visible' ? '回复已发送' : '回复已提交' })
    else showToast({ text: result.error.message })
  }

  return {
    target,
    sending,
    close,
    submit,
    draft: computed({
      get: () => (target.value ? read(placeOf(target.value)) : ''),
      set: (text) => void (target.value && write(placeOf(target.value), text)),
    }),
    open(item: InteractionItem): void {
      if (!sending.value && item.content && item.comment) target.value = item
    },
    /** For the next user. */
    forget(): void {
      close()
      drafts.value = {}
      sending.value = false
      send = createCommentSender()
    },
  }
}
