import { steadyStorage, steadyWindowStorage } from '@/platform/steady-storage'
import { isChatLocalId } from './chat-local-id'

/** Under which a chat's unsent text is kept. */
export const pendingDraftKey = (conversationId: string): string => `pending:${conversationId}`

/** How the key of a window begins that shows neither a chat nor a conversation. The rest is new with every start. */
export const DEFAULT_DRAFT_PREFIX = 'pending:default:'

/** Under which such a window's text outlives the app. */
export const FIRST_DRAFT_KEY = 'pending:default'

const STORAGE_PREFIX = 'lumo.createChat.composer.v1:'
const storageKeyOf = (owner: string, key: string): string => STORAGE_PREFIX + JSON.stringify([owner, key])

export function readComposerDraft(owner: string, key: string): string {
  const text = owner && key && steadyStorage.get(storageKeyOf(owner, key))
  return typeof text === 'string' ? text : ''
}

export function writeComposerDraft(owner: string, key: string, text: string): void {
  if (owner && key) steadyStorage.set(storageKeyOf(owner, key), text)
}

export function forgetComposerDrafts(owner: string): void {
  const start = `${STORAGE_PREFIX}[${JSON.stringify(owner)},`
  for (const key of steadyStorage.keys()) if (key.startsWith(start)) steadyStorage.remove(key)
}

const leftKeyOf = (owner: string): string => `lumo.createChat.leftConversation.v1:${owner}`
/** On the web each browser tab begins conversations of its own. */
const ownNotes = __PHONE__ ? steadyStorage : steadyWindowStorage

/** The window shows another chat now. What was written in the new conversation waits for its next one. */
export const leaveNewConversation = (owner: string, conversationId: string): void =>
  ownNotes.set(leftKeyOf(owner), conversationId)

export function findLeftConversation(owner: string): string | undefined {
  const conversationId = ownNotes.get(leftKeyOf(owner))
  const hasWords = isChatLocalId(conversationId) && readComposerDraft(owner, pendingDraftKey(conversationId)).trim()
  return hasWords ? conversationId : undefined
}
