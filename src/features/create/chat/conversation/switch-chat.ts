import { newChatLocalId } from '../records/chat-local-id'
import type { ChatWindowTarget } from '../records/chat-window-target'
import { findLeftConversation, leaveNewConversation } from '../records/composer-draft'
import { saveCreationIntent } from '../records/creation-intent'
import type { ChatTarget } from './chat-target'
import type { ConversationOperations, InterruptReason, RestoreOutcome } from './conversation-types'
import type { ConversationTask } from './conversation-task'
import type { ConversationCore } from './state'

interface SwitchParts {
  target: ChatTarget
  task: ConversationTask
  /** A new conversation in which words wait that were never sent. */
  findUnsentConversation(): string | undefined
  interrupt(reason: InterruptReason): void
  leaveTurns(): void
  restore(): Promise<RestoreOutcome>
}

/** Lets the user open another chat in this window, or begin a new one. */
export function createChatSwitch(
  core: ConversationCore,
  { target, task, findUnsentConversation, interrupt, leaveTurns, restore }: SwitchParts,
): Pick<ConversationOperations, 'resumeChat' | 'createIndependentChat'> {
  const { state, options } = core

  function switchTo(next: ChatWindowTarget): Promise<RestoreOutcome> {
    // While the window still shows the chat that unsent texts belong to.
    interrupt('page-hide')
    target.writeTarget(state.owner, next)
    leaveTurns()
    task.reset()
    core.resetChat()
    target.leaveTalk()
    state.defaultDraftResolution = null
    state.isRestoredOnce = false
    return restore()
  }

  function assertWindow(): void {
    if (!options.windowScope || !state.owner) throw new Error('creation_chat_window_unavailable')
  }

  return {
    async resumeChat(chatId) {
      if (!chatId.trim()) throw new Error('creation_chat_identity_required')
      assertWindow()
      const previousChatId = core.publicChatId()
      const left = target.readTarget()
      if (left?.kind === 'new') leaveNewConversation(state.owner, left.conversationId)
      return switchTo({ kind: 'chat', chatId, ...(previousChatId && previousChatId !== chatId && { previousChatId }) })
    },
    async createIndependentChat() {
      assertWindow()
      const previousChatId = core.publicChatId()
      const stored = target.readTarget()
      // A new conversation that has no chat yet is as new as another one.
      const next: ChatWindowTarget =
        stored?.kind === 'new'
          ? stored
          : {
              kind: 'new',
              conversationId: findUnsentConversation() ?? findLeftConversation(state.owner) ?? newChatLocalId(),
              ...(previousChatId && { previousChatId }),
            }
      if (next.kind === 'new') saveCreationIntent(state.owner, next.conversationId)
      return switchTo(next)
    },
  }
}
