/*
 * Extends the shared `thread` ref backwards from `beginsAfter`, one request at a time, and lets
 * the outbox recognise its own messages among those that came in.
 */
import { shallowRef, type ShallowRef } from 'vue'
import { fetchMessages } from '../inbox/inbox-api'
import type { Outbox } from '../inbox/outbox'
import { mergeOlderPage, PAGE_SIZE, type ChatThreadState } from './thread-state'

/** Reads what was said before the first message that is there, page by page. */
export function useOlderMessages(thread: ShallowRef<ChatThreadState>, outbox: Outbox, isCurrent: () => boolean) {
  const isReading = shallowRef(false)
  const hasFailed = shallowRef(false)

  async function readOlder(): Promise<void> {
    const { conversationId, beginsAfter } = thread.value
    if (isReading.value || beginsAfter === 0 || !isCurrent()) return
    isReading.value = true
    // The page ends where the thread begins: at a `beginsAfter` of 7 and a larger `PAGE_SIZE`, it
    // reads 7 messages after 0 and none twice.
    const afterSequence = Math.max(0, beginsAfter - PAGE_SIZE)
    const page = await fetchMessages({ conversationId, afterSequence, limit: beginsAfter - afterSequence })
    isReading.value = false
    // If the thread's beginning has moved meanwhile, this page no longer joins on to it.
    if (!isCurrent() || thread.value.beginsAfter !== beginsAfter) return
    const merged = page.ok ? mergeOlderPage(thread.value, page.data) : page
    hasFailed.value = !merged.ok
    if (!page.ok || !merged.ok) return
    thread.value = merged.data
    outbox.recognise(page.data.items, merged.data.lastSequence)
  }

  return { isReading, hasFailed, readOlder }
}
