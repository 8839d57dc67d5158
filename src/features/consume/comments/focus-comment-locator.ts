import { onScopeDispose, ref, shallowRef, type Ref } from 'vue'
import { isBlocking, type CommentError } from './comment-failures'
import type { CommentItem } from './comment-records'
import { listComments } from './comment-service'

/** The comment that somebody was notified of, and the one its thread began with, which may be the same. */
export interface FocusCommentThread {
  readonly root: CommentItem
  readonly target: CommentItem
}

export interface FocusCommentLocator {
  readonly thread: Readonly<Ref<FocusCommentThread | null>>
  readonly loading: Readonly<Ref<boolean>>
  /** Why there is no thread; empty when there is nothing to say. */
  readonly message: Readonly<Ref<string>>
  readonly retryable: Readonly<Ref<boolean>>
  locate(releaseId: string, focusCommentId: string): Promise<FocusCommentThread | null>
  clear(): void
  /** Gives up what was found, and says why. */
  dismiss(reason: string): void
}

const MALFORMED: CommentError = { kind: 'invalid', message: '暂时无法定位评论，请重试', retryable: true }

/** Finds one comment wherever it stands in the list. `onBlocked` hears that the work itself can't be shown. */
export function useFocusCommentLocator(onBlocked: (message: string) => void): FocusCommentLocator {
  const thread = shallowRef<FocusCommentThread | null>(null)
  const loading = ref(false)
  const message = ref('')
  const retryable = ref(false)
  let request = 0

  function clear(): void {
    request += 1
    thread.value = null
    loading.value = false
    message.value = ''
    retryable.value = false
  }

  async function locate(releaseId: string, focusCommentId: string): Promise<FocusCommentThread | null> {
    clear()
    if (!releaseId || !focusCommentId) return null
    const own = request
    loading.value = true
    const answer = await listComments(releaseId, { focusCommentId })
    if (own !== request) return null
    loading.value = false
    if (!answer.ok) explain(answer.error)
    else if (answer.data.items.length === 0) message.value = '这条评论已不可见'
    else thread.value = readThread(answer.data.items, releaseId.trim(), focusCommentId) ?? explain(MALFORMED)
    return thread.value
  }

  function explain(error: CommentError): null {
    if (isBlocking(error)) {
      onBlocked(error.message)
      return null
    }
    const isOdd = error.kind === 'invalid'
    message.value = isOdd ? MALFORMED.message : error.message
    retryable.value = isOdd || error.retryable
    return null
  }

  function dismiss(reason: string): void {
    clear()
    message.value = reason
  }

  onScopeDispose(clear)
  return { thread, loading, message, retryable, locate, clear, dismiss }
}

/** The comment that was asked for comes second, unless it is the one that its thread began with. */
function readThread(
  [root, reply, ...others]: readonly CommentItem[],
  releaseId: string,
  focusCommentId: string,
): FocusCommentThread | null {
  const target = reply ?? root
  if (!root || !target || others.length > 0 || root.parentId || (reply && !reply.parentId)) return null
  const isAskedFor = target.commentId === focusCommentId && root.releaseId === releaseId
  return isAskedFor && target.releaseId === releaseId ? { root, target } : null
}
