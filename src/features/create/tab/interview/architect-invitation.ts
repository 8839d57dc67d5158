import { computed, watch } from 'vue'
import type { CreateChatConversation, SendOptions } from '../../chat/conversation/conversation-types'
import type { M2HandoffRoom } from '../../chat/interview/use-m2-handoff'
import type { ComposerText } from '../turns/composer-text'
import type { TextTurn } from '../turns/text-turns'

type Chat = Pick<CreateChatConversation, 'currentChatId' | 'activePreset'>

/**
 * The curator hands over to the architect with the next word that is said to them. What is offered when somebody begins to
 * write is still meant when they send it.
 */
export function createInvitation(chat: Chat, handoff: M2HandoffRoom, composer: ComposerText) {
  const offered = computed(() => {
    const isOpen = chat.activePreset.value === 'story-curator' && !handoff.readFailed.value
    return isOpen ? handoff.state.value?.architectInvitationId : undefined
  })
  let meant: { chatId: string | null; invitationId?: string } | undefined

  watch(
    () => composer.draft.value.trim() !== '',
    (hasText) => {
      meant = hasText ? { chatId: chat.currentChatId.value, invitationId: offered.value } : undefined
    },
    { flush: 'sync' },
  )

  /** The curator may be done, and the page hasn't heard it yet. */
  const isUnsure = (): boolean =>
    chat.activePreset.value === 'story-curator' &&
    !handoff.unsupported.value &&
    (handoff.readFailed.value || handoff.state.value?.status !== 'completed')

  return async ({ added }: TextTurn): Promise<SendOptions> => {
    if (added) return {}
    const kept = meant?.chatId === chat.currentChatId.value ? meant.invitationId : undefined
    if (!kept && isUnsure()) await handoff.refresh(false)
    const architectInvitationId = kept ?? offered.value
    return architectInvitationId ? { architectInvitationId } : {}
  }
}
