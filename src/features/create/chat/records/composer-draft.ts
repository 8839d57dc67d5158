import { storage } from '@/platform/storage'

/** Under which a chat's unsent text is kept. */
export const pendingDraftKey = (conversationId: string): string => `pending:${conversationId}`

/** How the key of a window begins that shows neither a chat nor a conversation. The rest is new with every start. */
export const DEFAULT_DRAFT_PREFIX = 'pending:default:'

/** Under which such a window's text outlives the app. */
export const FIRST_DRAFT_KEY = 'pending:default'

const storageKeyOf = (owner: string, key: string): string =>
  `lumo.createChat.composer.v1:${JSON.stringify([owner, key])}`

export function readComposerDraft(owner: string, key: string): string {
  if (!owner || !key) return ''
  try {
    const text = storage.get(storageKeyOf(owner, key))
    return typeof text === 'string' ? text : ''
  } catch {
    return ''
  }
}

export function writeComposerDraft(owner: string, key: string, text: string): void {
  if (!owner || !key) return
  try {
    storage.set(storageKeyOf(owner, key), text)
  } catch {
    // The composer still shows the text.
  }
}
