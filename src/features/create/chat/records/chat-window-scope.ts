import { shallowRef, toValue } from 'vue'
import { holdWindowName } from '@/platform/open-windows'
import { replacePageQuery, topPage } from '@/platform/page-host'
import { steadyStorage, steadyWindowStorage } from '@/platform/steady-storage'
import type { KeyValueStorage } from '@/platform/storage'
import { isChatLocalId, newChatLocalId } from './chat-local-id'
import {
  decodeChatWindowTarget,
  isSameTarget,
  queryWithTarget,
  targetOfQuery,
  type ChatWindowTarget,
} from './chat-window-target'
import { WINDOW_NAME_KEY } from './window-name'

export type { ChatWindowTarget }

/** What a window showed when an operation began. */
export interface ChatSelection {
  readonly ownerId: string
  readonly target: ChatWindowTarget | null
  /** False as soon as the window is meant to show something else. */
  isCurrent(): boolean
}

export interface ChatWindowScope {
  readonly windowId: string
  read(owner: string): ChatWindowTarget | null
  /** Give the chat when it has just been made of a new conversation that the address still names. */
  captureSelection(owner: string, chat?: { chatId: string; conversationId: string | null }): ChatSelection
  write(owner: string, target: ChatWindowTarget): void
}

/** The address of the chat page, as long as that page is on top. */
export interface ChatAddress {
  read(): ChatWindowTarget | null
  follow(target: ChatWindowTarget): void
}

const targetKeyOf = (owner: string): string => `lumo.createChat.window.v1:${owner}`

const chatPage = () => {
  const page = topPage()
  return page?.route === 'pages/create/create-entry' ? page : undefined
}

const pageAddress: ChatAddress = {
  read: () => targetOfQuery(chatPage()?.options ?? {}),
  follow(target) {
    const page = chatPage()
    // Only a browser loads a page again by its address. On the phone the address may become the way back after a sign-in, and would
    // lead the next person who signs in to somebody else's chat.
    if (page && !__PHONE__) replacePageQuery(queryWithTarget(page.options, target))
  },
}

/**
 * Remembers which chat this window shows, over reloads too. On the web every browser tab is a window of its own, the
 * phone has one. The address wins when it names another chat, until the window has moved on from it.
 */
export function createChatWindowScope(
  kept: KeyValueStorage = __PHONE__ ? steadyStorage : steadyWindowStorage,
  address: ChatAddress = pageAddress,
): ChatWindowScope {
  const windowId = openWindow(kept)
  const revisions = new Map<string, number>()
  const writes = shallowRef(0)
  /** What the address said last, and whether the window has already left that behind. */
  let named: { target: string; isSettled: boolean } | undefined

  const readStored = (owner: string): ChatWindowTarget | null => decodeChatWindowTarget(kept.get(targetKeyOf(owner)))

  function readNamed(): ChatWindowTarget | null {
    const target = address.read()
    if (!target) return null
    const text = JSON.stringify(target)
    if (named?.target !== text) named = { target: text, isSettled: false }
    return named.isSettled ? null : target
  }

  function resolve(owner: string) {
    const stored = readStored(owner)
    const route = readNamed()
    const isNew = route && !isSameTarget(route, stored)
    return { stored, route, effective: isNew ? { ...route, isFromAddress: true } : stored }
  }

  function write(owner: string, target: ChatWindowTarget): void {
    if (!owner || !decodeChatWindowTarget(target)) throw new Error('creation_chat_window_identity_invalid')
    if (!isSameTarget(readStored(owner), target)) revisions.set(owner, (revisions.get(owner) ?? 0) + 1)
    kept.set(targetKeyOf(owner), target)
    address.follow(target)
    readNamed()
    if (named) named.isSettled = true
    writes.value += 1
  }

  return {
    windowId,
    read(owner) {
      // Watchers of the target hear of the next one by `writes`.
      toValue(writes)
      return resolve(owner).effective
    },
    write,
    captureSelection(owner, chat) {
      const { stored, effective } = resolve(owner)
      const revision = revisions.get(owner)
      const isOfChat = stored?.kind === 'chat' && stored.chatId === chat?.chatId
      const conversationId = isOfChat ? chat.conversationId : null
      return {
        ownerId: owner,
        target: effective,
        isCurrent() {
          const now = resolve(owner)
          if (revisions.get(owner) !== revision || !isSameTarget(now.stored, stored)) return false
          if (!now.route || isSameTarget(now.route, effective)) return true
          return now.route.kind === 'new' && now.route.conversationId === conversationId
        },
      }
    },
  }
}

function openWindow(kept: KeyValueStorage): string {
  const known = kept.get(WINDOW_NAME_KEY)
  const id = isChatLocalId(known) ? known : newChatLocalId()
  kept.set(WINDOW_NAME_KEY, id)
  holdWindowName(id)
  return id
}
