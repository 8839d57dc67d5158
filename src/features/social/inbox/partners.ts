import { shallowRef } from 'vue'
import { createConversationMemory } from './conversation-memory'
import type { ConversationPeer } from './inbox-records'

/** The other person of a talk. Their name follows once it is known. */
type Partner = Pick<ConversationPeer, 'userId'> & Partial<ConversationPeer>

/** A talk stands in no list before its first message; until then only this tells whom it is with. */
export const partners = createConversationMemory(() => shallowRef<Partner>())
