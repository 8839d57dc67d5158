/*
 * Holds the open flags of the two sheets over the preview chat, and the font preference. The flags
 * are one reactive object that callers may write as well, and the history view is computed from
 * it, so setting `isOpen.history` is enough to show the list.
 */
import { computed, shallowReactive, shallowRef } from 'vue'
import { readChatFontScale, saveChatFontScale } from '@/features/create/tab/screen/chat-font-scale'
import type { ChatHistoryOperations, ChatHistoryView } from '@/features/create/tab/screen/screen-types'
import { showToast } from '@/platform/messages'

/**
 * `loaded` with no items describes a finished, empty list rather than one still on its way.
 */
const NO_CHATS: Omit<ChatHistoryView, 'visible'> = {
  items: [],
  loading: false,
  loaded: true,
  initialError: false,
  pageError: false,
  hasMore: false,
  editingChatId: null,
  renameTitle: '',
  renameError: null,
  renameSaving: false,
}

const nothing = (): void => undefined

/** The sheets over the chat: no earlier chats, and the settings that all chats share. */
export function createPreviewSheets() {
  const isOpen = shallowReactive({ history: false, settings: false })
  const fontPreference = shallowRef(readChatFontScale())

  const ofHistory: ChatHistoryOperations = {
    close: () => void (isOpen.history = false),
    // Leaves the history flag alone, so both sheets can be open; `close` below resets the two
    // together.
    openSettings: () => void (isOpen.settings = true),
    // Without a chat there is nothing to choose, to name or to load.
    selectChat: nothing,
    newChat: nothing,
    retry: nothing,
    loadMore: nothing,
    beginRename: nothing,
    updateRenameTitle: nothing,
    saveRename: nothing,
    cancelRename: nothing,
  }

  return {
    isOpen,
    fontPreference,
    history: computed((): ChatHistoryView => ({ ...NO_CHATS, visible: isOpen.history })),
    ofHistory,
    changeFontScale(scale: string): void {
      // The preference takes the value that saving returned, not the raw argument, and keeps its
      // old one on failure.
      const saved = saveChatFontScale(scale)
      if (saved.ok) fontPreference.value = saved.data
      else showToast({ text: saved.message })
    },
    explainAutoRead: () => void showToast({ text: '语音朗读暂仅支持 App' }),
    close(): void {
      isOpen.history = false
      isOpen.settings = false
    },
  }
}
