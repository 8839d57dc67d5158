/*
 * Keeps the list of earlier chats, its paging and the form that renames one, as state that outside
 * code can read but not assign to. `open` ties the list to the current account, after which
 * `loadPage` reads from the top or goes on from `cursor`. At most one load counts at a time, and
 * it is dropped on closing, on a change of account or when a rename begins. A rename runs apart
 * from the loads: it outlives the closing of the list, and its answer still changes the title as
 * long as the account is the same.
 */
import * as v from 'valibot'
import { shallowReactive, shallowReadonly } from 'vue'
import { answerOf, readRows, type AnyFailure } from '@/components/list/read-rows'
import { tellFailure } from '@/features/account/tell-failure'
import { decode } from '@/lib/decode'
import { decodeChatHistoryPage, type ChatHistoryItem, type ChatHistoryPage } from './chat-history-page'
import { validateChatTitle } from './chat-title'

const PAGE_SIZE = 20
const RENAME_UNCERTAIN = '暂未确认是否保存，请重新打开历史对话核对'

interface ChatHistoryOptions {
  load(query: { limit: number; cursor?: string; signal: AbortSignal }): Promise<unknown>
  rename(change: { chatId: string; title: string }): Promise<unknown>
  /** Whose chats they are; null while there is nobody. */
  scope(): string | null
}

/**
 * Functions, so that both the initial state and each reset get fresh values. `loadPage` also uses
 * this one to clear the error flags after a success.
 */
const freshList = () => ({
  items: [] as readonly ChatHistoryItem[],
  loaded: false,
  /** Nothing could be loaded at all. */
  initialError: false,
  pageError: false,
  hasMore: false,
})
const freshRename = () => ({
  editingChatId: null as string | null,
  renameTitle: '',
  renameError: null as string | null,
  renameSaving: false,
})

const renamedSchema = v.object({ chatId: v.string(), title: v.pipe(v.string(), v.trim()) })

/** The earlier chats, as the history sheet shows them. What was asked for another account is dropped. */
export function createChatHistoryController({ load, rename, scope }: ChatHistoryOptions) {
  // Shallow: just assignments to its own fields are noticed. `items` must be replaced, not changed
  // in place.
  const state = shallowReactive({ visible: false, loading: false, ...freshList(), ...freshRename() })
  let cursor: string | null = null
  // The account that the list was loaded for. `scope()` tells who is there now, and the two can
  // differ until the next `open`.
  let owner: string | null = null
  let running: AbortController | undefined
  /** What the open form has sent. It goes on when the list is closed. */
  let renaming: object | undefined

  const isOwn = (): boolean => owner !== null && scope() === owner

  /** Only the newest request may change anything. Gives whether this one still may. */
  function begin(): { signal: AbortSignal; isCurrent(): boolean } {
    abort()
    const own = (running = new AbortController())
    const ownerThen = owner
    return {
      signal: own.signal,
      // Checks the request itself, the open list, the owner at the start and the account now.
      // Closing and reopening for the same account would pass all but the first.
      isCurrent: () => running === own && state.visible && owner === ownerThen && isOwn(),
    }
  }

  function abort(): void {
    running?.abort()
    running = undefined
    // Cleared here because the aborted request can't do it: its `end` finds that it is no longer
    // the running one.
    state.loading = false
  }

  /** Nothing runs any more, also when the answer came for somebody who has gone. */
  function end(signal: AbortSignal): void {
    // The comparison keeps a late, replaced request from stopping the newer one.
    if (running?.signal === signal) abort()
  }

  async function loadPage(isNext: boolean): Promise<void> {
    // Nothing loads while a rename form is open, so its row can't vanish beneath it.
    const isWanted = state.visible && !state.loading && state.editingChatId === null && isOwn()
    if (!isWanted || (isNext && !(state.hasMore && cursor))) return
    const { signal, isCurrent } = begin()
    state.loading = true
    if (isNext) state.pageError = false
    else state.initialError = false
    // Going on hands over the rows shown and their cursor. Without `above` it reads from the top,
    // with `rowCount` telling how many rows were there.
    const answer = await readRows<ChatHistoryPage, AnyFailure>(
      { keyOf: ({ chatId }) => chatId, read: ({ cursor: from }) => readPage(from, signal) },
      {
        rowCount: state.items.length,
        above: isNext ? { items: state.items, nextCursor: cursor } : undefined,
        isWanted: isCurrent,
      },
    )
    if (isCurrent()) {
      if (answer.ok) {
        // A failure leaves cursor and rows as they are, so the same page can be tried again.
        cursor = answer.data.nextCursor
        Object.assign(state, { ...freshList(), items: answer.data.items, loaded: true, hasMore: cursor !== null })
      } else if (isNext) state.pageError = true
      else state.initialError = state.items.length === 0
    }
    // Outside the check above, because `loading` must end even if the answer no longer counts.
    end(signal)
  }

  // Decoding is part of the promise, so a malformed page counts as a failed read. A null cursor is
  // left out of the query.
  const readPage = (from: string | null, signal: AbortSignal) =>
    answerOf(
      load({ limit: PAGE_SIZE, ...(from && { cursor: from }), signal }).then((reply) =>
        decodeChatHistoryPage(reply, from),
      ),
    )

  // Rows, cursor and owner stay, so the next `open` for the same account has something to show
  // while it reads. Dropping `renaming` cuts a running save off from the form, not from the list.
  function close(): void {
    state.visible = false
    abort()
    renaming = undefined
    Object.assign(state, freshRename())
  }

  function reset(): void {
    close()
    owner = null
    cursor = null
    Object.assign(state, freshList())
  }

  // A reply for another chat, or with a title that wouldn't pass here, counts as unconfirmed.
  async function send(chatId: string, title: string): Promise<v.InferOutput<typeof renamedSchema>> {
    const renamed = decode(renamedSchema, await rename({ chatId, title }))
    if (renamed.chatId === chatId && !validateChatTitle(renamed.title)) return renamed
    throw new Error('chat_rename_result_invalid')
  }

  async function saveRename(): Promise<void> {
    const { editingChatId: chatId } = state
    if (!state.visible || chatId === null || state.renameSaving || !isOwn()) return
    // Trimmed before the check, so a title of blanks is refused as empty, and '  红伞 ' is sent as
    // '红伞'.
    const title = state.renameTitle.trim()
    state.renameError = validateChatTitle(title)
    if (state.renameError) return
    abort()
    // An empty object is enough: it is compared by identity, to tell whether the form still
    // belongs to this save.
    const own = (renaming = {})
    const ownerThen = owner
    const isSameOwner = (): boolean => owner === ownerThen && isOwn()
    state.renameSaving = true
    // Sent once and used twice. `problem` turns a failure into a text and so doesn't reject, while
    // the `await` below still sees the error.
    const sending = send(chatId, title)
    const problem = sending.then(
      () => null,
      () => RENAME_UNCERTAIN,
    )
    void tellFailure(`「${title}」`, problem, () => renaming === own)
    try {
      const renamed = await sending
      if (!isSameOwner()) return
      // Done even if the form has gone; just the account has to be the same.
      state.items = state.items.map((item) => (item.chatId === chatId ? { ...item, title: renamed.title } : item))
      if (renaming === own) Object.assign(state, freshRename())
      if (!state.loading) return
      // The list was closed and opened again meanwhile. What is on its way may not know of the new title.
      abort()
      // Works only after the abort, since `loadPage` refuses while `loading` is true.
      void loadPage(false)
    } catch {
      // It may have been saved all the same.
      if (renaming === own && isSameOwner()) state.renameError = RENAME_UNCERTAIN
    } finally {
      // Also reached when the account has changed, so the form can't stay stuck in saving; a newer
      // form is left alone.
      if (renaming === own) state.renameSaving = false
    }
  }

  return {
    state: shallowReadonly(state),
    open(): void {
      const next = scope()
      // The same account keeps its rows. Another one starts empty, and with nobody signed in the
      // list is also closed.
      if (next === null || next !== owner) reset()
      if (next === null) return
      owner = next
      state.visible = true
      void loadPage(false)
    },
    close,
    reset,
    retry: (): void => void loadPage(false),
    loadMore: (): void => void loadPage(true),
    beginRename(chatId: string): void {
      const item = state.items.find((one) => one.chatId === chatId)
      if (!item || !state.visible || state.renameSaving || !isOwn()) return
      // Ends a load under way, which would otherwise go on behind the form. The cursor hasn't
      // moved, so `loadMore` can repeat it.
      abort()
      Object.assign(state, { ...freshRename(), editingChatId: chatId, renameTitle: item.title })
    },
    updateRenameTitle(text: string): void {
      // The text is frozen while it is being saved, so the form shows what was sent.
      if (state.editingChatId === null || state.renameSaving) return
      state.renameTitle = text
      state.renameError = null
    },
    saveRename,
    cancelRename(): void {
      if (!state.renameSaving) Object.assign(state, freshRename())
    },
  }
}
