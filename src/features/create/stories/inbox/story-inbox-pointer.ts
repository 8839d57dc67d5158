import * as v from 'valibot'
import { getAccountState } from '@/features/account/account-state'
import { hashAccountKey } from '@/lib/account-key'
import { decodeOrNull, filled, filledTrimmed, lenient, textIfGiven } from '@/lib/decode'
import { storage } from '@/platform/storage'
import { readChatPointer } from '../../chat/records/chat-pointer'
import { createChatWindowScope } from '../../chat/records/chat-window-scope'

const pointerSchema = v.pipe(
  v.object({
    storyId: filled,
    reason: v.picklist(['generation-progress', 'generation-failed', 'first-info-saved']),
    /** The chat that the story belongs to. */
    chatId: lenient(filled),
    assetId: textIfGiven,
    taskId: textIfGiven,
    creationTaskId: lenient(filledTrimmed),
    nativeHandoffId: textIfGiven,
    title: textIfGiven,
    /** In epoch milliseconds. Tells one pointer to a story from the next. */
    createdAt: v.fallback(v.optional(v.number(), 0), 0),
  }),
  v.check(
    ({ reason, taskId, assetId }) => reason === 'generation-progress' || /\S/.test(`${taskId ?? ''}${assetId ?? ''}`),
  ),
)

/** The story that the create tab shows next, because another page has sent the user there for it. */
export type StoryInboxPointer = v.InferOutput<typeof pointerSchema>

/** Null when nobody is signed in. */
function pointerKey(): string | null {
  const accountId = getAccountState().getAccountId()?.trim()
  return accountId ? `lumo.create.storyInboxConversation.v1:${hashAccountKey(accountId)}` : null
}

function write(pointer: StoryInboxPointer): boolean {
  const key = pointerKey()
  if (!key) return false
  try {
    storage.set(key, pointer)
    return true
  } catch {
    return false
  }
}

/** Takes the place of an earlier one. False when it can't be kept. */
export function saveStoryInboxConversation(fields: Omit<StoryInboxPointer, 'createdAt'>): boolean {
  const pointer = decodeOrNull(pointerSchema, { ...fields, createdAt: Date.now() })
  if (!pointer) return false
  const isBound = pointer.chatId || pointer.reason !== 'first-info-saved'
  return write(isBound ? pointer : { ...pointer, chatId: openChatId() })
}

/** The chat that this window shows, or else the one that was open last. */
function openChatId(): string | undefined {
  const accountId = getAccountState().getAccountId()?.trim() ?? ''
  const target = createChatWindowScope().read(accountId)
  if (target) return target.kind === 'chat' ? target.chatId : undefined
  return readChatPointer(accountId)?.chatId
}

export function readStoryInboxConversation(): StoryInboxPointer | null {
  const key = pointerKey()
  if (!key) return null
  try {
    return decodeOrNull(pointerSchema, storage.get(key))
  } catch {
    return null
  }
}

const IDS = ['nativeHandoffId', 'taskId', 'creationTaskId', 'chatId', 'assetId'] as const

/** With `expected`, only that pointer is removed: a newer one, written meanwhile, stays. */
export function clearStoryInboxConversation(expected?: StoryInboxPointer): void {
  const key = pointerKey()
  if (!key) return
  const stored = expected && readStoryInboxConversation()
  if (expected && !(stored && isSamePointer(expected, stored))) return
  try {
    storage.remove(key)
  } catch {
    // It is shown once more.
  }
}

const isSamePointer = (expected: StoryInboxPointer, stored: StoryInboxPointer): boolean =>
  stored.storyId === expected.storyId &&
  stored.createdAt === expected.createdAt &&
  IDS.every((name) => !expected[name] || stored[name] === expected[name])

/**
 * The pointer for a chat that is about to show it. A story whose first details were saved belongs to one talk alone, of which it may
 * name any chat.
 */
export function readStoryInboxPointerFor(
  chatId: string | null | undefined,
  isInTalk = (other: string): boolean => other === chatId,
): StoryInboxPointer | null {
  const pointer = readStoryInboxConversation()
  if (pointer?.reason !== 'first-info-saved') return pointer
  if (!chatId || (pointer.chatId && !isInTalk(pointer.chatId))) return null
  if (pointer.chatId) return pointer
  const bound = { ...pointer, chatId }
  return write(bound) ? bound : null
}
