import type { ForegroundChat, MessageRequest, TurnResult } from '../api/chat-records'
import { decodeCreationTask, type ChatCreationTask } from '../history/creation-task'
import { runDetached } from '../requests/detached'
import { applyChatState } from './chat-state'
import type { CreationTaskContext } from './conversation-types'
import type { Errands } from './errands'
import type { ConversationInput } from './input'
import type { ConversationCore } from './state'

const LOOK_EVERY_MS = 1000

/** Everything that can tell of the work on a story, or of the chat in which the talk goes on. */
interface TaskCarrier {
  creationTask?: unknown
  foregroundChat?: ForegroundChat
  historyPrefix?: { chatId: string } | null
  receipt?: TurnResult
}

interface TaskParts {
  input: ConversationInput
  errands: Errands
  /** Opens the last chat of the talk, unless `mayGo` forbids it meanwhile. */
  moveOn(mayGo: () => boolean): Promise<unknown>
}

export type ConversationTask = ReturnType<typeof createConversationTask>

/**
 * When enough has been told, the server begins to write the story, and the talk goes on in a new chat. Follows that work,
 * and leads the page over as soon as nobody is in the middle of saying something.
 */
export function createConversationTask(core: ConversationCore, { input, errands, moveOn }: TaskParts) {
  const { state, options } = core
  const { delivery } = options
  let watch: { isSameChat(): boolean; timer?: ReturnType<typeof setTimeout> } | undefined
  let moves = 0

  function apply(record: TaskCarrier, context: CreationTaskContext): void {
    const task = decodeCreationTask(record.creationTask ?? record.receipt?.creationTask)
    if (state.isDisposed || !state.owner || !task) return
    if (context.requestId && context.requestId !== task.startRequestId) return
    const isOfPredecessor = !context.live && !context.requestId && record.historyPrefix?.chatId === task.publicChatId
    if (task.publicChatId !== context.chatId && !isOfPredecessor) return
    const tell = (live: boolean): void => runDetached(() => options.onCreationTask?.(task, { ...context, live }))
    if (context.chatId !== core.chatId()) return tell(false)

    state.creationTaskChatId = context.chatId
    const known = state.creationTask
    if (known?.creationTaskId === task.creationTaskId && known.revision > task.revision) return
    state.creationTask = task
    tell(context.live)
    if (task.publicChatId === context.chatId) keepLooking()
  }

  function stopLooking(): void {
    clearTimeout(watch?.timer)
    watch = undefined
  }

  /** Until the page has left the chat: a look that fails, or comes at a bad moment, is followed by the next one. */
  function keepLooking(): void {
    if (watch?.isSameChat()) return
    stopLooking()
    const own: NonNullable<typeof watch> = { isSameChat: core.capture('owner', 'chat') }
    watch = own
    const isCurrent = (): boolean => watch === own && own.isSameChat()
    const lookLater = (): void => {
      own.timer = setTimeout(async () => {
        await look(isCurrent).catch(() => undefined)
        if (isCurrent()) lookLater()
      }, LOOK_EVERY_MS)
    }
    lookLater()
  }

  async function look(isCurrent: () => boolean): Promise<void> {
    const chatId = core.chatId()
    const { creationTask: task } = state
    if (chatId === null) return
    const told = task?.publicChatId === chatId ? await askForTask(task, isCurrent) : undefined
    const foregroundChat = told ?? (isCurrent() ? (await delivery.fetchChat(chatId)).foregroundChat : undefined)
    if (isCurrent()) await follow({ foregroundChat })
  }

  async function askForTask(
    { publicChatId, startRequestId }: ChatCreationTask,
    isCurrent: () => boolean,
  ): Promise<ForegroundChat | undefined> {
    const query = { chatId: publicChatId, clientRequestId: startRequestId }
    const request: MessageRequest | undefined = await delivery.fetchMessageRequest?.(query)
    if (!request || !isCurrent()) return undefined
    if (!(await core.isOwnerUnchanged())) stopLooking()
    if (isCurrent()) apply(request, { chatId: publicChatId, requestId: startRequestId, live: false })
    return request.foregroundChat ?? request.receipt?.foregroundChat
  }

  /**
   * Nobody is led away while they speak, while a text is on its way, or while they wait for its reply. If their own words
   * have begun the story, there is nothing else to wait for.
   */
  function mayMove(): boolean {
    if (state.creationTask && input.wasDispatchedNow(state.creationTask.startRequestId)) return true
    return !input.isOnItsWay() && !errands.all().some(errands.isAwaited) && options.isSpeaking?.() !== true
  }

  async function follow({ foregroundChat }: TaskCarrier): Promise<void> {
    if (!foregroundChat || state.isDisposed || core.isInTalk(foregroundChat.chatId)) return
    keepLooking()
    if (state.foregroundAdopting || !mayMove()) return
    moves += 1
    const own = moves
    state.foregroundAdopting = true
    try {
      await moveOn(mayMove)
    } finally {
      if (own === moves) state.foregroundAdopting = false
    }
  }

  /** A chat was read to its end. An earlier way there that still hangs locks nothing any more. */
  function arrive(): void {
    moves += 1
    state.foregroundAdopting = false
  }

  return {
    apply,
    /** The page goes where the talk goes on, as soon as it may. */
    follow: (record: TaskCarrier): void => runDetached(() => follow(record)),
    arrive,
    /** The chat is left, and with it the work that it has started. */
    reset(): void {
      stopLooking()
      arrive()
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
