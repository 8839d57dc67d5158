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

/** Takes the text when the composer of this owner and key is open. */
type OpenComposer = (owner: string, key: string, text: string) => boolean
const openComposers = new Set<OpenComposer>()

/** Gives the call that ends it. */
export function offerComposer(composer: OpenComposer): () => void {
  openComposers.add(composer)
  return () => void openComposers.delete(composer)
}

/** Puts texts that couldn't be sent before whatever has been written since. */
export function returnToComposer(owner: string, key: string, texts: readonly string[]): void {
  const text = texts.join('\n')
  if ([...openComposers].some((take) => take(owner, key, text))) return
  writeComposerDraft(owner, key, withReturnedText(text, readComposerDraft(owner, key)))
}

export const withReturnedText = (text: string, draft: string): string => (draft ? `${text}\n${draft}` : text)
