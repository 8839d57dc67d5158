/*
 * Works out under which key the composer's text is kept, and for which owner and conversation. The
 * open chat counts once it belongs to the current owner; until then the key comes from the
 * window's own target for that owner.
 */
import { pendingDraftKey } from '../../chat/records/composer-draft'
import type { DraftContext } from '../../chat/records/use-composer-draft-sync'
import { scenarioOwnerOf } from '../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'

type DraftSource = Pick<ConversationRoom, 'conversation' | 'windowScope'>

/** Whose text the composer holds, and for which chat. A text that was begun before there was a chat moves into it. */
export function readDraftContext(visit: Visit, { conversation, windowScope }: DraftSource): DraftContext {
  const ownerId = visit.isSignedIn.value ? scenarioOwnerOf(visit.userId.value) : ''
  const { currentChatId, publicChatId, principalUserId, currentConversationId, defaultDraftResolution } = conversation
  const isOpen = currentChatId.value !== null && principalUserId.value === ownerId
  const resolution = defaultDraftResolution.value
  // Owner and chat must both fit, or a key resolved for one chat would be applied to the text of
  // another.
  const isResolved = isOpen && resolution?.ownerId === ownerId && resolution.chatId === currentChatId.value
  return {
    ownerId,
    key: (isOpen && publicChatId.value) || expectedKey(),
    resolvedConversationId: isOpen ? currentConversationId.value : null,
    resolvedDefaultDraftKey: isResolved ? resolution.key : null,
  }

  // Without an owner or a target, the default key is used.
  function expectedKey(): string {
    const target = ownerId ? windowScope.read(ownerId) : null
    if (!target) return conversation.defaultDraftKey
    return target.kind === 'chat' ? target.chatId : pendingDraftKey(target.conversationId)
  }
}
