import { getConsumerSession } from '@/api/consumer-auth'
import { consumerServiceContext } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { createQueryCache } from '@/lib/query-cache'
import { ageMs } from '@/platform/clock'
import type { ChatMessagePage } from '../api/chat-records'

const FRESH_MS = 15_000

export interface ChatHistoryCache {
  /** Gives the newest page of a chat. A page that is older than what the chat already has is read again. */
  read(
    sessionKey: string,
    owner: string,
    chat: { chatId: string; lastSeq: number },
    load: (signal: AbortSignal) => Promise<ChatMessagePage>,
  ): Promise<ChatMessagePage>
  /** The page is on the screen: the next visit reads anew. */
  forgetPresented(sessionKey: string, owner: string, chatId: string): void
  clear(): void
}

let shared: ChatHistoryCache | undefined

/** The one of the app. It forgets everything when another account, session or service takes over. */
export function createChatHistoryCache(): ChatHistoryCache {
  if (shared) return shared
  const cache = openHistoryCache()
  getAccountState().subscribe(cache.clear)
  getConsumerSession().subscribe(({ type }) => {
    if (type === 'session_invalidated') cache.clear()
  })
  consumerServiceContext?.subscribe(cache.clear)
  shared = cache
  return cache
}

export function openHistoryCache(): ChatHistoryCache {
  const pages = createQueryCache<ChatMessagePage>({ unusedMs: FRESH_MS, ageMs })
  const keyOf = (...parts: string[]): string => JSON.stringify(parts)

  return {
    async read(sessionKey, owner, { chatId, lastSeq }, load) {
      const key = keyOf(sessionKey, owner, chatId)
      const isBehind = (page: ChatMessagePage | undefined): boolean => page !== undefined && page.lastSeq < lastSeq
      const before = pages.read(key)
      const page = await pages.fetch(key, load, isBehind(before.data) ? 0 : FRESH_MS)
      // Somebody else had asked for it before the chat went on.
      const isOutdated = before.isFetching && isBehind(page) && pages.read(key).data === page
      return isOutdated ? pages.fetch(key, load, 0) : page
    },
    forgetPresented(sessionKey, owner, chatId) {
      const key = keyOf(sessionKey, owner, chatId)
      if (!pages.read(key).isFetching) pages.remove(key)
    },
    clear: pages.clear,
  }
}
