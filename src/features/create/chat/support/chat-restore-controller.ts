/*
 * Shares one restore between the calls and visits that can use it, and starts another when it is
 * stale, failed or already shown. `start` picks or launches a flight, `follow` records how it
 * ends, and `present` shows it to the page. A flight may outlast the visit that began it, while a
 * presentation is bound to one epoch. Since session, selection and restore version can change
 * during a wait, `isCurrent` is asked again after it.
 */
import { ref, shallowRef, type Ref } from 'vue'
import { runDetached } from '../requests/detached'
import type { ChatRecord, ChatMessagePage } from '../api/chat-records'
import type { RestoreOutcome } from '../conversation/conversation-types'
import type { ChatSelection, ChatWindowScope } from '../records/chat-window-scope'
import type { ChatHistoryCache } from './chat-history-cache'

/** What this needs of the conversation. */
export interface RestorableConversation {
  readonly principalUserId: Readonly<Ref<string>>
  readonly currentChatId: Readonly<Ref<string | null>>
  currentRestoreVersion(): number
  restore(options: {
    selection?: ChatSelection
    isSessionCurrent: () => boolean
    onChatResolved: (pointer: unknown, selection: ChatSelection | undefined) => void
    readHistory?: (
      owner: string,
      chat: ChatRecord,
      read: (signal?: AbortSignal) => Promise<ChatMessagePage>,
    ) => Promise<ChatMessagePage>
  }): Promise<RestoreOutcome>
}

export interface RestoreSession {
  key: string
  ownerId: string
  /** False where every visit must see the server's newest state. */
  cacheHistory: boolean
}

export interface ChatRestoreOptions {
  conversation: RestorableConversation
  /** `epoch` grows whenever the page is shown. */
  page: { readonly epoch: number; readonly active: boolean }
  /**
   * Asked anew at each check: another key ends the flight, while no session before and after
   * counts as the same.
   */
  session: () => RestoreSession | undefined
  windowScope: ChatWindowScope
  cache: () => ChatHistoryCache
  onLoading: () => void
  /** The chat is restored. After each wait, ask `isLive` before going on. */
  onReady: (isLive: () => boolean) => unknown
  onError: (error: unknown) => void
}

/** One restore, from its start until something else takes its place. */
interface Flight {
  readonly session: RestoreSession | undefined
  selection: ChatSelection | undefined
  /**
   * The conversation's restore version just after this restore began. Another number later means
   * that a different restore has taken over.
   */
  version: number
  state: 'loading' | 'ready' | 'superseded' | 'failed'
  result: Promise<RestoreOutcome>
  /** Set when the history came through the cache. */
  forgetCache?: () => void
}

/** Restores the chat once for each visit of the page, and tells the page when it can be shown. */
export function createChatRestoreController(options: ChatRestoreOptions) {
  const { conversation, page, windowScope } = options
  // Set by a restore that ended on a hidden page, and cleared once the page has scrolled to the
  // chat or on `reset`.
  const preview = shallowRef<{ ownerId: string; chatId: string } | null>(null)
  const pending = ref(false)
  let revision = 0
  let flight: Flight | undefined
  let running: { epoch: number; flight: Flight; promise: Promise<void> } | undefined
  // Stays true through later restores until `reset`. These then run without the cache, the loading
  // state and the error display.
  let isPresented = false

  const isCurrent = (own: Flight): boolean =>
    own === flight &&
    own.version === conversation.currentRestoreVersion() &&
    own.session?.key === options.session()?.key &&
    own.selection?.isCurrent() !== false

  function reset(): void {
    revision += 1
    flight = undefined
    running = undefined
    preview.value = null
    pending.value = false
    isPresented = false
  }

  function sync(): void {
    if (flight && !isCurrent(flight)) reset()
  }

  function launch(): Flight {
    const session = options.session()
    // Once the chat has been shown, another restore reads past the cache to get the newest state.
    const cache = session?.cacheHistory && !isPresented ? options.cache() : undefined
    const own: Flight = {
      session,
      selection: session && windowScope.captureSelection(session.ownerId),
      version: 0,
      state: 'loading',
      result: Promise.resolve('superseded'),
    }
    flight = own
    pending.value = true
    // `reset` raises this too, so replacing a stale flight adds 2. Only the change has a meaning,
    // not the size of the step.
    revision += 1
    const restored = conversation.restore({
      selection: own.selection,
      isSessionCurrent: () => session?.key === options.session()?.key,
      // The restore may settle on another selection than it began with, and from then on that one
      // decides whether the flight is current.
      onChatResolved: (_pointer, selection) => void (own.selection = selection),
      readHistory: session && cache && readThrough(own, session, cache),
    })
    // Read after the call, so that a version raised by `restore` itself counts as that of this
    // flight.
    own.version = conversation.currentRestoreVersion()
    own.result = follow(own, restored)
    runDetached(() => own.result)
    return own
  }

  async function follow(own: Flight, restored: Promise<RestoreOutcome>): Promise<RestoreOutcome> {
    try {
      const outcome = await restored
      own.state = outcome === 'applied' ? 'ready' : 'superseded'
      if (outcome === 'applied' && isCurrent(own) && !page.active && !isPresented) notePreview()
      return outcome
    } catch (error) {
      own.state = 'failed'
      throw error
    } finally {
      // An older flight that ends late must not hide that a newer one is still loading.
      if (own === flight) pending.value = false
    }
  }

  /** The chat was restored while the page was hidden. The next visit finds it ready. */
  function notePreview(): void {
    const [ownerId, chatId] = [conversation.principalUserId.value, conversation.currentChatId.value]
    if (ownerId && chatId) preview.value = { ownerId, chatId }
  }

  // A visit that ends during a wait leaves `isPresented` false, so the next one can present the
  // same flight again.
  async function present(own: Flight, isLive: () => boolean): Promise<void> {
    try {
      if ((await own.result) !== 'applied' || !isLive()) return
      await options.onReady(isLive)
      if (!isLive()) return
      isPresented = true
      // The cached page is dropped only after it was shown; until then a further visit may still
      // need it.
      own.forgetCache?.()
    } catch (error) {
      // A failed refresh leaves the chat on the screen as it is, without an error.
      if (isLive() && !isPresented) options.onError(error)
    }
  }

  function start(): Promise<void> {
    sync()
    const { epoch } = page
    const isUsable = flight?.state === 'loading' || flight?.state === 'ready'
    // Repeated calls within one visit share a promise, so `onReady` doesn't run twice for it.
    if (isUsable && running?.epoch === epoch && running.flight === flight) return running.promise
    const isShown = flight?.state === 'ready' && isPresented
    // Shown but not yet scrolled to: a further restore now would disturb the chat that is being
    // placed.
    if (isShown && preview.value) return Promise.resolve()
    // If the page is hidden in epoch 1 while loading and shown again in epoch 2, the same flight
    // is used. The presentation of epoch 1 finds itself no longer live and stops, and a new one
    // waits for the result.
    const own = flight && isUsable && !isShown ? flight : launch()
    if (own.state === 'loading' && !isPresented) options.onLoading()
    const promise = present(own, () => page.active && page.epoch === epoch && isCurrent(own)).finally(() => {
      // A later visit may have put its own entry here, which has to stay.
      if (running?.promise === promise) running = undefined
    })
    running = { epoch, flight: own, promise }
    return promise
  }

  return {
    start,
    sync,
    reset,
    /** The page has scrolled to the restored chat. */
    positioned: (): void => void (preview.value = null),
    preview,
    pending,
    /** Grows whenever another restore takes over. */
    get revision(): number {
      return revision
    },
  }
}

function readThrough(own: Flight, session: RestoreSession, cache: ChatHistoryCache) {
  return (owner: string, chat: ChatRecord, read: (signal?: AbortSignal) => Promise<ChatMessagePage>) => {
    // A history of somebody other than the session's owner goes around the cache, and
    // `forgetCache` stays unset.
    if (owner !== session.ownerId) return read()
    own.forgetCache = () => cache.forgetPresented(session.key, owner, chat.chatId)
    return cache.read(session.key, owner, chat, read)
  }
}
