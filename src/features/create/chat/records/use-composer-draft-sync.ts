import { watch, type Ref } from 'vue'
import { onStoredElsewhere } from '@/platform/storage'
import { isChatLocalId } from './chat-local-id'
import {
  DEFAULT_DRAFT_PREFIX,
  FIRST_DRAFT_KEY,
  pendingDraftKey,
  readComposerDraft,
  writeComposerDraft,
} from './composer-draft'
import { hasCreationIntent } from './creation-intent'

/** Whose text the composer holds, and for which chat. */
export interface DraftContext {
  ownerId: string
  /** A chat's id, "pending:" and a conversation's id, or the window's default key. */
  key: string
  /** The conversation that the present chat was made of. */
  resolvedConversationId: string | null
  /** The default key that the present chat has replaced. */
  resolvedDefaultDraftKey: string | null
}

export interface DraftComposer {
  readonly draft: Readonly<Ref<string>>
  /** `isKept` tells that nobody has typed it just now. */
  replaceDraft(text: string, isKept?: boolean): void
}

/**
 * Keeps what is written in the composer, for each chat apart. What was written before its chat was there moves into it,
 * unless the chat has a text of its own. Gives the call that ends it.
 */
export function useComposerDraftSync(readContext: () => DraftContext, composer: DraftComposer): () => void {
  const drafts = createDrafts()
  let isReplacing = false

  function replace(text: string): void {
    isReplacing = true
    composer.replaceDraft(text, true)
    isReplacing = false
  }

  function changeContext(next: DraftContext): void {
    const own = drafts.read(next.ownerId, next.key)
    const source = own ? undefined : findSource(next)
    const carried = source ? drafts.read(next.ownerId, source) : ''
    replace(own || carried)
    drafts.update(next.ownerId, next.key, composer.draft.value)
    if (source && carried) drafts.clear(next.ownerId, source)
  }

  /** Where a text for this chat may still lie. */
  function findSource({ ownerId, key, resolvedConversationId, resolvedDefaultDraftKey }: DraftContext) {
    if (key.startsWith(DEFAULT_DRAFT_PREFIX)) return undefined
    // It was written before there was any chat, and another one was opened since.
    if (key.startsWith('pending:')) return FIRST_DRAFT_KEY
    if (resolvedDefaultDraftKey && drafts.isHeld(ownerId, resolvedDefaultDraftKey)) return resolvedDefaultDraftKey
    const isOwn = isChatLocalId(resolvedConversationId) && hasCreationIntent(ownerId, resolvedConversationId)
    return isOwn ? pendingDraftKey(resolvedConversationId) : undefined
  }

  function keepTyped(text: string): void {
    if (isReplacing) return
    const { ownerId, key } = readContext()
    drafts.write(ownerId, key, text)
  }

  const stops = [
    // At once, so that no letter typed after a change of chat can land in the chat before.
    watch(
      () => contextParts(readContext()),
      () => changeContext(readContext()),
      { flush: 'sync', immediate: true },
    ),
    watch(composer.draft, keepTyped, { flush: 'sync' }),
    // What is sent in one window would stand unsent in the other one. Only a text without a chat is each window's own.
    onStoredElsewhere(() => {
      const { ownerId, key } = readContext()
      if (!key.startsWith(DEFAULT_DRAFT_PREFIX)) replace(drafts.read(ownerId, key))
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

const contextParts = (context: DraftContext): string =>
  JSON.stringify([context.ownerId, context.key, context.resolvedConversationId, context.resolvedDefaultDraftKey])

/**
 * Nobody knows a default key any more after the next start. So its text is held here, with a copy on the phone for the case
 * that the app ends before there is a chat.
 */
function createDrafts() {
  const held = new Map<string, string>()
  const placeOf = (owner: string, key: string): string => JSON.stringify([owner, key])
  const isDefault = (key: string): boolean => key.startsWith(DEFAULT_DRAFT_PREFIX)
  const isHeld = (owner: string, key: string): boolean => held.has(placeOf(owner, key))

  function write(owner: string, key: string, text: string): void {
    if (isDefault(key)) held.set(placeOf(owner, key), text)
    writeComposerDraft(owner, isDefault(key) ? FIRST_DRAFT_KEY : key, text)
  }

  function read(owner: string, key: string): string {
    if (!isDefault(key)) return readComposerDraft(owner, key)
    const left = isHeld(owner, key) ? '' : readComposerDraft(owner, FIRST_DRAFT_KEY)
    if (left) held.set(placeOf(owner, key), left)
    return held.get(placeOf(owner, key)) ?? ''
  }

  return {
    isHeld,
    write,
    read,
    /** A default draft that nobody has typed, or that has moved away, isn't begun by this. */
    update(owner: string, key: string, text: string): void {
      if (!isDefault(key) || isHeld(owner, key)) write(owner, key, text)
    },
    clear(owner: string, key: string): void {
      write(owner, key, '')
      held.delete(placeOf(owner, key))
    },
  }
}
