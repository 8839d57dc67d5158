import { computed, ref, watch } from 'vue'
import { keptText } from '@/features/account/kept-words'
import { hasConsumerSession } from '@/features/account/session-guard'
import type { CommentRow } from '@/features/consume/comments/comment-row'
import { claimDanmakuLoginIntent, stashDanmakuLoginIntent } from '@/features/consume/danmaku/danmaku-login-intent'
import { withQuery } from '@/lib/query'
import { INVALID_COMMAND, type LiveCommandResult } from '../../live/live-commands'
import type { LiveCommentEntry } from '../../live/live-controller-types'
import { tellVisitor, type RoomCore } from './room-core'
import type { RoomAdmission } from './use-room-admission'

const PREMIERE_COMMENT_SCOPE_PREFIX = 'premiere-comment:'
const scopeKeyOf = (premiereId: string): string => PREMIERE_COMMENT_SCOPE_PREFIX + premiereId

const refuse = (message: string): LiveCommandResult => ({ ok: false, kind: 'invalid', message })

const rowOf = ({ id, label, avatarUrl, content }: LiveCommentEntry): CommentRow => ({
  id,
  authorLabel: label,
  authorAvatarUrl: avatarUrl,
  body: content,
  createdAt: '',
})

/** The sheet of live comments. It closes with the clip, but what was written in it stays. */
export function useLiveComments(core: RoomCore, admission: RoomAdmission) {
  const { controller, isShown, isInteractive } = core
  const isOpen = ref(false)
  const draft = keptText('live-comment', () => controller.premiereId)
  /** Grows with each other person. */
  const writer = ref(0)
  const rows = computed(() => controller.commentStream.value.map(rowOf))

  async function askToSignIn(text: string): Promise<LiveCommandResult> {
    const { premiereId } = controller
    tellVisitor(core, '请先登录后参与评论')
    const returnRoute = withQuery('/pages/launch/conference-room', { premiereId, role: 'viewer' })
    await stashDanmakuLoginIntent({ scopeKey: scopeKeyOf(premiereId), draft: text, returnRoute })
    return refuse('premiere_comment_auth_required')
  }

  async function submit(text: string): Promise<LiveCommandResult> {
    if (!text.trim()) return INVALID_COMMAND
    if (!admission.isAdmitted.value) return refuse('检票后可参与评论')
    if (!hasConsumerSession()) return askToSignIn(text)
    const comment = admission.check.beginComment(() => controller.premiereId)
    const sending = draft.beginSending()
    const result = await controller.submitComment(text)
    if (result.ok) sending.hasArrived()
    comment.receive(result, isShown.value, core.visitor.value.ticketId)
    return result
  }

  /**
   * Who signed in to send their words finds them in the open sheet, once there is a film to talk about. Who comes back without having
   * signed in still has them there. The next person must not.
   */
  function restoreDraft(): void {
    if (!isShown.value || !isInteractive.value) return
    const intent = claimDanmakuLoginIntent(scopeKeyOf(controller.premiereId))
    if (!intent || isOpen.value || !hasConsumerSession()) return
    draft.value ||= intent.draft
    isOpen.value = true
  }

  watch([isShown, isInteractive], restoreDraft, { flush: 'sync' })

  return {
    isOpen,
    rows,
    draft,
    writer,
    submit,
    toggle: () => void (isOpen.value = !isOpen.value),
    close: () => void (isOpen.value = false),
    /** For another person. */
    reset(): void {
      isOpen.value = false
      writer.value += 1
    },
  }
}
