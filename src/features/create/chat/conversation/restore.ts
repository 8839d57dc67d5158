import { notePendingRequest, openMessages } from '../ledger/message-ledger'
import type { ReadAloudTarget } from '../messages/display-message'
import { resolveReadAloudRef } from '../messages/read-aloud-ref'
import { readChatPointer } from '../records/chat-pointer'
import type { ChatWindowTarget } from '../records/chat-window-target'
import type { ChatSelection } from '../records/chat-window-scope'
import { runDetached } from '../requests/detached'
import { applyChatState } from './chat-state'
import { pointerTo, type ChatCache, type ChatSearch, type ChatTarget, type TalkEnd } from './chat-target'
import type { RestoreOptions, RestoreOutcome } from './conversation-types'
import type { ConversationTask } from './conversation-task'
import type { Errands } from './errands'
import type { createChatSearch, FoundChat } from './find-chat'
import type { ChatHistory, HistoryRead } from './history'
import type { HistoryPrefix } from './history-prefix'
import type { ReadChatHistory } from './history-read'
import type { ConversationInput } from './input'
import type { MessageRecovery } from './message-recovery'
import { dedupeDeliveryEntries } from './rows'
import type { ConversationCore } from './state'

interface RestoreParts {
  input: ConversationInput
  errands: Errands
  target: ChatTarget
  history: ChatHistory
  prefix: HistoryPrefix
  task: ConversationTask
  findChat: ReturnType<typeof createChatSearch>
  startRead: ReadChatHistory
  recovery: MessageRecovery
  /** Another user has signed in. */
  leaveOwner(): void
  /** Another chat takes the place of the open one. */
  leaveTurns(): void
}

/** One attempt to open the chat. */
interface Run {
  readonly options: RestoreOptions
  readonly cache: ChatCache
  /** The chat from which the talk has gone on. */
  readonly leftChatId?: string | null
  selection: ChatSelection | undefined
  /** Nobody has begun to write since, nor anything else for which the chat has to stay. */
  isUntouched(): boolean
  isCurrent(): boolean
  early?: ReturnType<ReadChatHistory>
}

/** Opens the chat of the window: finds it, reads it, shows it, and takes up its unfinished turns. */
export function createChatRestore(core: ConversationCore, parts: RestoreParts) {
  const { state, options: settings } = core
  const { target, history, recovery, task } = parts
  let welcomeToken: number | undefined

  async function restore(options: RestoreOptions = {}): Promise<RestoreOutcome> {
    if (state.isDisposed) return 'superseded'
    state.restoreVersion += 1
    welcomeToken = undefined
    state.readable = null
    state.creationDeliveryRestore = null
    state.isLoadingOlder = false
    state.restoreState = 'loading'
    const isNewest = core.capture('restoreVersion')
    const isWanted = (): boolean => isNewest() && options.isSessionCurrent?.() !== false
    const wasWriting = parts.input.isOnItsWay()
    for (let selection = options.selection; isWanted(); selection = undefined) {
      const run: Run = {
        options,
        cache: new Map(),
        selection,
        isUntouched: core.capture('localInputToken'),
        isCurrent: () => isWanted() && run.isUntouched() && run.selection?.isCurrent() !== false,
      }
      try {
        if ((await open(run)) === 'applied') return 'applied'
      } catch (error) {
        if (run.isCurrent()) {
          state.restoreState = 'failed'
          recovery.takeUp({ isArriving: true })
          throw error
        }
      }
      // Nobody has written, so the selection is outdated: the caller begins anew with another one.
      if (!wasWriting && run.isUntouched() && run.selection === options.selection) break
      // Somebody has written, which may have opened a new chat. Their message goes first, then the rest is read.
      await parts.input.settled()
    }
    return 'superseded'
  }

  /**
   * The talk has gone on in another chat. The open one stays as it is, with its turns, until that has been read; nothing
   * changes when the way there breaks off.
   */
  async function moveOn(mayGo: () => boolean): Promise<RestoreOutcome> {
    const isNewest = core.capture('restoreVersion', 'session')
    const isSameChat = core.capture('owner', 'chat', 'localInputToken')
    const run: Run = {
      options: {},
      cache: new Map(),
      leftChatId: core.chatId(),
      selection: settings.windowScope?.captureSelection(state.owner),
      isUntouched: () => isSameChat() && mayGo(),
      isCurrent: () => isNewest() && run.isUntouched() && run.selection?.isCurrent() !== false,
    }
    return state.restoreState === 'loading' ? 'superseded' : open(run)
  }

  async function open(run: Run): Promise<RestoreOutcome> {
    const owner = await core.resolveOwner()
    if (!run.isCurrent() || (run.selection && run.selection.ownerId !== owner)) return 'superseded'
    if (state.owner && state.owner !== owner) {
      parts.leaveOwner()
      run.isUntouched = core.capture('localInputToken')
    }
    state.owner = owner
    for (const errand of parts.errands.all()) errand.observationToken = state.inputToken
    run.selection ??= settings.windowScope?.captureSelection(owner)
    await takeOver(run)
    if (!run.isCurrent()) return 'superseded'
    const shown = run.selection ? run.selection.target : target.readTarget()

    const search: ChatSearch = {
      isCurrent: run.isCurrent,
      cache: run.cache,
      onFound: (chat) => (run.early = parts.startRead(chat, run.options.readHistory)),
    }
    const isFirstVisit = !shown && !readChatPointer(owner) && openMessages(owner).length === 0
    if (settings.historySource && isFirstVisit) {
      const rows = await settings.historySource(owner)
      if (!run.isCurrent()) return 'superseded'
      state.history = dedupeDeliveryEntries(rows)
      history.projectCards()
      return finish()
    }
    const found = await parts.findChat(shown, search)
    const isElsewhere = run.leftChatId && !found?.chat.earlier?.includes(run.leftChatId)
    if (!run.isCurrent() || isElsewhere) return 'superseded'
    if (found) await readAndShow(run, found, shown)
    else leaveMissingChat()
    return run.isCurrent() ? finish() : 'superseded'
  }

  /** Texts of closed windows come along to where this one goes. A new window begins with "新聊天" if one waits there. */
  async function takeOver(run: Run): Promise<void> {
    const isNewWindow = run.selection?.target === null
    const place = target.place()
    await recovery.takeOver(isNewWindow ? { ...place, chosen: 'new' } : place)
    const conversationId = isNewWindow ? recovery.findUnsentConversation() : undefined
    if (!conversationId || !run.isCurrent()) return
    target.writeTarget(state.owner, { kind: 'new', conversationId })
    run.selection = settings.windowScope?.captureSelection(state.owner)
    runDetached(() => run.options.onChatResolved?.(null, run.selection))
  }

  function leaveMissingChat(): void {
    core.resetChat()
    task.reset()
    target.leaveTalk()
  }

  async function readAndShow(run: Run, { chat, isNew }: FoundChat, shown: ChatWindowTarget | null): Promise<void> {
    const { early } = run
    const isEnough = early?.chat.chatId === chat.chatId && early.chat.lastSeq >= chat.lastSeq && early.isFresh()
    let started = isEnough ? early : parts.startRead(chat, run.options.readHistory)
    let read = await started.read
    // An answer has come meanwhile, which this page may not hold yet.
    while (run.isCurrent() && !started.isFresh()) {
      started = parts.startRead(chat, undefined)
      read = await started.read
    }
    if (run.isCurrent()) await parts.prefix.prepare(chat, read.page, run.cache)
    // Before, only a chat of the talk was known, and another one may have been named by what was written.
    if (run.isCurrent()) await recovery.takeOver(target.placeIn(pointerTo(chat), shown))
    if (!run.isCurrent()) return
    show(run, chat, read, shown)
    await parts.prefix.setUp(chat, run.isCurrent, run.cache)
    if (isNew && run.isCurrent()) welcomeToken = state.inputToken
  }

  function show(run: Run, chat: TalkEnd, read: HistoryRead, shown: ChatWindowTarget | null): void {
    const { page } = read
    if (state.pointer && state.pointer.chatId !== chat.chatId) {
      parts.leaveTurns()
      parts.errands.leaveAnswers()
      core.resetChat()
    }
    notePendingRequest(state.owner, chat.chatId, page)
    const pointer = pointerTo(chat, page.lastSeq)
    target.commitPointer(pointer, shown)
    // What has kept the page in the chat before doesn't count in this one.
    run.isUntouched = core.capture('owner', 'chat', 'localInputToken')
    if (!shown) target.resolveDefaultDraft()
    // The window now names this chat, which is no reason to stop.
    run.selection = settings.windowScope?.captureSelection(state.owner, shown?.kind === 'new' ? pointer : undefined)
    runDetached(() => run.options.onChatResolved?.(pointer, run.selection))

    history.showLatest(chat.chatId, read, [chat, page])
    runDetached(() => settings.onAssessment?.(page.materialAssessment ?? null))
    // After an interview there is its curator.
    if (chat.earlier?.length) applyChatState(state, { assetCuratorAvailable: true })
    for (const record of [chat, page]) {
      applyChatState(state, record)
      task.apply(record, { chatId: chat.chatId, live: false })
    }
  }

  function finish(): RestoreOutcome {
    const chatId = core.chatId()
    state.isRestoredOnce = true
    state.readable = chatId ? { chatId, isCurrent: core.capture('session', 'restoreVersion') } : null
    state.restoreState = 'ready'
    task.arrive()
    recovery.takeUp({ isArriving: true })
    state.awaited = null
    parts.prefix.lookOn()
    if (chatId) runDetached(() => recovery.discover())
    return 'applied'
  }

  return {
    restore,
    moveOn,
    /** The welcome of a chat that nobody has written in yet, to be read aloud once. */
    takeInitialAutoReadTarget(): ReadAloudTarget | null {
      const isUntouched = !state.isDisposed && welcomeToken === state.inputToken
      const [welcome, ...others] = state.history
      welcomeToken = undefined
      return isUntouched && others.length === 0 && welcome?.kind === 'welcome' ? resolveReadAloudRef(welcome) : null
    },
  }
}
