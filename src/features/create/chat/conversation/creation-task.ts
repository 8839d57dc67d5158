import type { ForegroundChat, MessageRequest, TurnResult } from '../api/chat-records'
import { decodeCreationTask, type ChatCreationTask } from '../history/creation-task'
import { runDetached } from '../requests/detached'
import { applyChatState } from './chat-state'
import type { CreationTaskContext } from './conversation-types'
import type { ConversationInput } from './input'
import type { ConversationCore } from './state'
import type { Errand, Errands } from './errands'

const POLL_INTERVAL_MS = 1000

/** Whatever can carry the work on a story. */
interface TaskCarrier {
  creationTask?: unknown
  foregroundChat?: ForegroundChat
  historyPrefix?: { chatId: string } | null
  receipt?: TurnResult
}

interface TaskParts {
  input: ConversationInput
  errands: Errands
  restore(): Promise<unknown>
  /** The reply that is waited for belongs to the chat that is left. */
  leaveTurns(): void
}

export type ConversationTask = ReturnType<typeof createConversationTask>

/**
 * When enough has been told, the server begins to write the story, and the conversation goes on in a new chat. Follows
 * that work and leads the page over, unless the user has begun something else.
 */
export function createConversationTask(core: ConversationCore, { input, errands, restore, leaveTurns }: TaskParts) {
  const { state, options } = core
  let poll: { key: string; timer?: ReturnType<typeof setTimeout> } | undefined
  let adoptions = 0

  function apply(record: TaskCarrier, context: CreationTaskContext): void {
    const task = decodeCreationTask(record.creationTask ?? record.receipt?.creationTask)
    if (state.isDisposed || !state.owner || !task) return
    if (context.requestId && context.requestId !== task.startRequestId) return
    const isOfPredecessor = !context.live && !context.requestId && record.historyPrefix?.chatId === task.publicChatId
    if (task.publicChatId !== context.chatId && !isOfPredecessor) return
    const tell = (live: boolean): void => runDetached(() => options.onCreationTask?.(task, { ...context, live }))
    if (context.chatId !== core.chatId()) return tell(false)

    // The user's own turn has started it, so the page may go with it.
    if (state.pinnedChatId === context.chatId && input.wasDispatchedNow(task.startRequestId)) state.pinnedChatId = null
    state.creationTaskChatId = context.chatId
    const known = state.creationTask
    if (known?.creationTaskId === task.creationTaskId && known.revision > task.revision) return
    state.creationTask = task
    tell(context.live)
    startPoll(task)
  }

  function stopPoll(): void {
    clearTimeout(poll?.timer)
    poll = undefined
  }

  function startPoll(task: ChatCreationTask): void {
    if (!options.delivery.fetchMessageRequest || core.chatId() !== task.publicChatId) return
    const key = JSON.stringify([state.owner, state.restoreVersion, task.creationTaskId, task.startRequestId])
    if (poll?.key === key) return
    stopPoll()
    const own: NonNullable<typeof poll> = { key }
    poll = own
    const isUnchanged = core.capture('owner', 'chat', 'restoreVersion')
    const isCurrent = (): boolean =>
      poll === own && isUnchanged() && state.creationTask?.creationTaskId === task.creationTaskId
    const askLater = (): void => {
      own.timer = setTimeout(async () => {
        await ask(task, isCurrent).catch(() => undefined)
        if (isCurrent()) askLater()
      }, POLL_INTERVAL_MS)
    }
    askLater()
  }

  async function ask({ publicChatId, startRequestId }: ChatCreationTask, isCurrent: () => boolean): Promise<void> {
    const query = { chatId: publicChatId, clientRequestId: startRequestId }
    const request: MessageRequest | undefined = await options.delivery.fetchMessageRequest?.(query)
    if (!request || !isCurrent()) return
    if (!(await core.isOwnerUnchanged())) return stopPoll()
    if (!isCurrent()) return
    apply(request, { chatId: publicChatId, requestId: startRequestId, live: false })
    const foregroundChat = request.foregroundChat ?? request.receipt?.foregroundChat
    if (state.creationTask?.foregroundStatus === 'ready') follow({ foregroundChat }, errands.find(startRequestId))
  }

  /** Whoever has begun to write meanwhile isn't led away. */
  function mayFollow(errand: Errand | undefined): boolean {
    if (state.pinnedChatId !== null) return false
    if (state.creationTask && input.wasDispatchedNow(state.creationTask.startRequestId)) return true
    const isUntouched = state.localInputToken !== state.inputToken
    if (!errand) return isUntouched
    return errands.isForeground(errand) || (isUntouched && errand.observationToken === state.inputToken)
  }

  function follow({ foregroundChat }: TaskCarrier, errand?: Errand): void {
    const chatId = core.chatId()
    if (!foregroundChat || state.isDisposed || foregroundChat.chatId === chatId || !mayFollow(errand)) return
    runDetached(() => adopt(foregroundChat))
  }

  async function adopt(foregroundChat: ForegroundChat): Promise<void> {
    stopPoll()
    const adoption = ++adoptions
    const { creationTask: task } = state
    const isSameChat = core.capture('owner', 'chat')
    state.foregroundAdopting = true
    state.adoptedChatId = foregroundChat.chatId
    state.historyRevision += 1
    leaveTurns()
    try {
      await restore()
    } finally {
      if (adoption === adoptions) {
        state.foregroundAdopting = false
        state.adoptedChatId = null
        // The network has gone. The old chat is still there, and the way to the new one is looked for again.
        if (task && isSameChat()) startPoll(task)
      }
    }
  }

  return {
    apply,
    follow,
    stopPoll,
    /** The chat is left, and with it the work that it has started. */
    reset(): void {
      stopPoll()
      adoptions += 1
      state.foregroundAdopting = false
      state.adoptedChatId = null
      state.creationTask = null
      state.creationTaskChatId = null
    },
    /** Whether the chat has gone on to writing while somebody spoke. */
    async refreshPreset(): Promise<boolean> {
      const chatId = core.chatId()
      if (state.isDisposed || !state.owner || !chatId) return false
      const isCurrent = core.capture('owner', 'chat', 'restoreVersion')
      const chat = await options.delivery.fetchChat(chatId).catch(() => null)
      const isWriting = chat?.activePreset === 'story-curator' || chat?.activePreset === 'novel-architect'
      if (!chat || !isCurrent() || chat.chatId !== chatId || !isWriting) return false
      applyChatState(state, chat)
      return true
    },
  }
}
