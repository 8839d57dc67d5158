/*
 * Runs useOlderHistory without a component: openList gives it a reactive view and a loader that
 * answers after 10 ms, and an effect scope holds its watchers until close stops them. A test asks,
 * then arms the request in place of the list, and moves the fake timers on to see what is said.
 * Nothing is loaded before arm is called.
 */
import { effectScope, shallowReactive } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { ConversationView } from './screen-types'
import { useOlderHistory } from './use-older-history'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const row = (id: string, more: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: 'assistant',
  content: id,
  timestamp: 0,
  ...more,
})

interface Page {
  above?: ChatDisplayMessage[]
  hasOlder?: boolean
  error?: string
}

/** A list whose next older page is the given one. */
function openList({ above = [], hasOlder = true, error }: Page) {
  // Shallow is enough, because the loader puts in a new messages array and doesn't change the old
  // one.
  const view = shallowReactive({
    messages: [row('a'), row('b')],
    pageVisible: true,
    historyPagingReady: true,
    hasOlder: true,
    loadingOlder: false,
    olderError: null as string | null,
    deferredHistoryPrefix: false,
  })
  const load = async (): Promise<boolean> => {
    await new Promise((resolve) => setTimeout(resolve, 10))
    // The rows, hasOlder and the error change before load resolves, since the composable reads all
    // three from the view afterwards to choose its words.
    Object.assign(view, { messages: [...above, ...view.messages], hasOlder, olderError: error ?? null })
    return !error
  }
  const options = { view: () => view as unknown as ConversationView, isPresented: () => true, load }
  const scope = effectScope()
  const history = scope.run(() => useOlderHistory({ ...options, onAsk: () => undefined, onEnd: () => undefined }))
  if (!history) throw new Error('Not opened')
  return { view, history, close: () => scope.stop() }
}

// Only new messages are counted: in the first case three rows come in, but the welcome is left
// out, which gives 2.
it.each<[Page, string]>([
  [{ above: [row('x'), row('y'), row('hi', { kind: 'welcome' })] }, '已加载 2 条更早消息'],
  [{ above: [row('x')], hasOlder: false }, '已加载 1 条更早消息，已到最早消息'],
  [{ hasOlder: false }, '已到最早消息'],
  [{}, '本页没有新增消息'],
])('says for a while what has come in above: %o', async (page, said) => {
  const { history, close } = openList(page)
  history.ask()
  // Only the id of the open request arms it. Ids begin at 1, so the fallback 0 matches none.
  history.arm(history.request.value?.id ?? 0)
  // 20 ms cover the load of 10 ms. The words then stand for 1800 ms, so they are gone at 1820.
  await vi.advanceTimersByTimeAsync(20)
  expect(history.feedback.value).toBe(said)
  await vi.advanceTimersByTimeAsync(1800)
  expect(history.feedback.value).toBe('')
  close()
})

it('offers to try again for as long as somebody reads up there', async () => {
  const { history, close } = openList({ error: '旧聊天记录暂无法整理，请联系客服。' })
  history.ask()
  history.arm(history.request.value?.id ?? 0)
  // Far longer than feedback lasts: an error has no timer and stays until leave clears it.
  await vi.advanceTimersByTimeAsync(5000)
  expect([history.retryText.value !== '', history.retryLabel.value]).toEqual([
    true,
    '旧聊天记录暂无法整理，请联系客服。 点击重试',
  ])
  history.leave()
  expect(history.retryText.value).toBe('')
  close()
})

it('waits for as long as another page is being loaded', async () => {
  const { view, history, close } = openList({ above: [row('x')] })
  view.loadingOlder = true
  history.ask()
  history.arm(history.request.value?.id ?? 0)
  // Arming has stopped the timer of 1800 ms, so even after 3000 ms the request waits without an
  // error. It starts when loadingOlder turns false.
  await vi.advanceTimersByTimeAsync(3000)
  expect([history.isWaiting.value, history.retryText.value]).toEqual([true, ''])
  view.loadingOlder = false
  await vi.advanceTimersByTimeAsync(20)
  expect(history.feedback.value).toBe('已加载 1 条更早消息')
  close()
})

it('says so when the list can not hold the place of the reader', async () => {
  const { history, close } = openList({})
  history.ask()
  // The request is never armed, so its timer runs out and gives it up.
  await vi.advanceTimersByTimeAsync(1800)
  expect(history.retryLabel.value).toBe('消息列表暂未就绪。 点击重试')
  close()
})
