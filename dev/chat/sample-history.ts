/*
 * Feeds the chat history controller from memory, so that paging and renaming work without a
 * server. Choosing or starting a chat is only noted in the probe's events, and opening the
 * settings only raises a flag in `sheets`.
 */
import { shallowReactive } from 'vue'
import { createChatHistoryController } from '@/features/create/tab/chats/chat-history-controller'
import type { ChatHistoryOperations } from '@/features/create/tab/screen/screen-types'
import type { ChatProbe } from './chat-probe'

const TITLES = [
  '外婆的缝纫机',
  '雨会停的',
  '1998 年的夏天',
  '',
  '父亲和他的那辆永久牌自行车，还有我们一起走过的那条很长的路',
]
const PAGE = 20
const TOTAL = 45

/** Earlier chats without a server. */
export function createSampleHistory({ events }: ChatProbe) {
  const sheets = shallowReactive({ isSettingsOpen: false })
  const history = createChatHistoryController({
    async load({ cursor }) {
      await new Promise((resolve) => setTimeout(resolve, 300))
      const from = Number(cursor ?? 0)
      // The cursor is the index of the first item, written as a string. With 45 chats the pages
      // start at 0, 20 and 40 and hold 20, 20 and 5 items; the last one has no next cursor.
      const items = Array.from({ length: Math.min(PAGE, TOTAL - from) }, (_, index) => ({
        chatId: `chat:${from + index}`,
        title: from + index === TOTAL - 1 ? '最早的一段' : (TITLES[index % TITLES.length] ?? ''),
        createdAt: '2026-12-01',
        stage: 'interview',
        storyId: null,
      }))
      const next = from + PAGE
      return { items, hasMore: next < TOTAL, nextCursor: next < TOTAL ? String(next) : null }
    },
    rename: ({ chatId, title }) => Promise.resolve({ chatId, title }),
    scope: () => 'linwan',
  })
  // The spread comes first, so that the functions below win over any of the same name in the
  // controller.
  const historyOperations: ChatHistoryOperations = {
    ...history,
    selectChat: (value) => void events.push({ name: 'selectChat', value }),
    newChat: () => void events.push({ name: 'newChat' }),
    openSettings: () => void (sheets.isSettingsOpen = true),
  }
  return { history, historyOperations, sheets }
}
