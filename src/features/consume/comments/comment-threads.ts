import { shallowRef } from 'vue'
import { isBlocking, type CommentError } from './comment-failures'
import { mergeComments, readComments } from './comment-lists'
import type { CommentItem } from './comment-records'

/** The replies to one comment, as far as they are loaded. A change makes a new record. */
export interface CommentThread {
  readonly items: readonly CommentItem[]
  readonly cursor: string | null
  readonly isExpanded: boolean
  readonly isLoaded: boolean
  readonly isLoading: boolean
  /** What the last load asked for: the next page, or the first one. */
  readonly hasAskedForMore: boolean
  readonly error: string
  /** The list around it has been read again since. */
  readonly isStale: boolean
}

const NEW_THREAD: CommentThread = {
  items: [],
  cursor: null,
  isExpanded: true,
  isLoaded: false,
  isLoading: false,
  hasAskedForMore: false,
  error: '',
  isStale: false,
}

export interface ThreadLoad {
  more?: boolean
  /** Replaces a load that is under way. */
  force?: boolean
  /** Replies that are shown stay, without a word, when this load fails. */
  quiet?: boolean
}

export interface ThreadOwner {
  releaseId(): string
  /** The thread of a comment that somebody was notified of may hold other kinds of comments. */
  isFocusRoot(rootId: string): boolean
  onCount(rootId: string, count: number): void
  /** The work, or all its comments, can't be seen any more. */
  onBlocked(message: string): void
  /** The comment that the thread began with is gone, and the thread with it. */
  onGone(rootId: string, message: string): void
}

export function createCommentThreads(owner: ThreadOwner) {
  const threads = shallowRef<ReadonlyMap<string, CommentThread>>(new Map())
  /** The load that each thread waits for. All others answer in vain. */
  const loads = new Map<string, symbol>()

  function change(rootId: string, part: Partial<CommentThread>): void {
    const thread = { ...(threads.value.get(rootId) ?? NEW_THREAD), ...part }
    threads.value = new Map(threads.value).set(rootId, thread)
  }

  async function load(rootId: string, { more = false, force = false, quiet = false }: ThreadLoad = {}): Promise<void> {
    const { items, isLoading, cursor, isStale } = threads.value.get(rootId) ?? NEW_THREAD
    if ((isLoading && !force) || (more && !cursor)) return
    const own = Symbol(rootId)
    loads.set(rootId, own)
    change(rootId, { isLoading: true, isExpanded: true, error: '', hasAskedForMore: more })
    const answer = await readComments(owner.releaseId(), {
      filter: { threadRootId: rootId, kind: owner.isFocusRoot(rootId) ? undefined : 'basic' },
      cursor: more ? cursor : null,
      shownCount: items.length,
      isWanted: () => loads.get(rootId) === own,
    })
    if (loads.get(rootId) !== own) return
    if (!answer.ok) return fail(rootId, answer.error, quiet)
    change(rootId, {
      items: mergeComments((!answer.isWhole && threads.value.get(rootId)?.items) || [], answer.data.items),
      cursor: answer.data.nextCursor,
      isLoaded: true,
      isLoading: false,
      isStale: !answer.isWhole && isStale,
    })
    owner.onCount(rootId, answer.data.total)
  }

  function fail(rootId: string, error: CommentError, quiet: boolean): void {
    if (isBlocking(error)) return owner.onBlocked(error.message)
    if (error.kind === 'thread_unavailable') {
      keepOnly((id) => id !== rootId)
      return owner.onGone(rootId, error.message)
    }
    const isSilent = quiet && threads.value.get(rootId)?.isLoaded
    change(rootId, { isLoading: false, error: isSilent ? '' : '回复暂时无法加载，请重试' })
  }

  function keepOnly(isKept: (rootId: string) => boolean): void {
    for (const rootId of loads.keys()) if (!isKept(rootId)) loads.delete(rootId)
    threads.value = new Map([...threads.value].filter(([rootId]) => isKept(rootId)))
  }

  /** Takes single replies out, wherever they stand. */
  function remove(isGone: (reply: CommentItem) => boolean): void {
    for (const [rootId, { items }] of threads.value) {
      const left = items.filter((reply) => !isGone(reply))
      if (left.length < items.length) change(rootId, { items: left })
    }
  }

  /** Nobody waits for what is under way any more. */
  function interrupt(): void {
    loads.clear()
    for (const [rootId, { isLoading }] of threads.value) if (isLoading) change(rootId, { isLoading: false })
  }

  function clear(): void {
    loads.clear()
    threads.value = new Map()
  }

  return { threads, load, change, keepOnly, remove, interrupt, clear }
}
