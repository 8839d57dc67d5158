/*
 * Runs the history center without a page, on a fake server and a fake clock, and checks how the
 * history is cleared. Clearing takes two steps, the question and the confirmation, and the tests
 * disturb the time between or after them. The server's list is a shared variable that reads and
 * clears both work on.
 */
import { effectScope, type EffectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { signInAs } from '../../../../../tests/support/account-app'
import { openFeedApp, type FeedApp } from '../../../../../tests/support/home-page'
import { messages } from '@/platform/messages/message-state'
import { useHistoryCenter } from './use-history-center'

let app: FeedApp
/**
 * Stands in for a component: the composable runs inside it, and stopping it ends its effects after
 * the test.
 */
let scope: EffectScope
let center: ReturnType<typeof useHistoryCenter>
let watched: string[]

const settle = () => vi.advanceTimersByTimeAsync(1000)
const titles = () => center.days.value.flatMap(({ items }) => items.map(({ releaseId }) => releaseId))

beforeEach(async () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 24, 12) })
  app = openFeedApp()
  signInAs('u1')
  watched = ['rain', 'snow']
  // Reads the list at each request, so a later refresh sees what a test or a clear has changed.
  app.server.answers['GET /api/v1/history'] = () => {
    const items = watched.map((id) => {
      const resource = { availability: 'available', contentKind: 'drama', title: id, subtitle: '', coverUrl: null }
      const updatedAt = new Date(2026, 11, 24, 9).toISOString()
      return { releaseId: id, componentId: 'e1', lastPosition: 5, updatedAt, cursor: id, resource }
    })
    return { data: { items, nextCursor: null, asOf: '2026-12-24T00:00:00Z', total: items.length } }
  }
  app.server.answers['POST /api/v1/history/clear'] = () => {
    // Counted before the list is emptied, or the notice would say 0.
    const deletedCount = watched.length
    watched = []
    return { data: { receiptId: 'receipt', deletedCount } }
  }
  scope = effectScope()
  center = scope.run(() => useHistoryCenter()) as typeof center
  void center.list.refresh()
  await settle()
})
afterEach(() => {
  scope.stop()
  app.close()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('clears everything once it was confirmed, also what is still being read', async () => {
  center.askToClear()
  center.cancel()
  // The question was cancelled, so this does nothing and both works stay.
  await center.clear()
  expect(titles()).toEqual(['rain', 'snow'])

  center.askToClear()
  void center.clear()
  await vi.advanceTimersByTimeAsync(50)
  // The clear has already counted two works. This refresh starts before it has finished and could
  // bring 'rain' back, but its rows must not appear.
  watched = ['rain']
  void center.list.refresh()
  await settle()
  expect([titles(), center.notice.value, center.list.view.value.phase]).toEqual([[], '已清空 2 条记录', 'ready'])
  const [first, ...others] = app.server.calls.filter(({ method }) => method === 'POST')
  // One request went out, in spite of the cancelled attempt before.
  expect([first?.body.reason, others]).toEqual(['user_requested_clear', []])
})

it('tells that nobody knows whether it was cleared, and looks', async () => {
  app.server.answers['POST /api/v1/history/clear'] = () => {
    // The server does clear the list, then reports an error. The center can't tell from the
    // answer, so it has to read the list again.
    watched = []
    return { status: 500, error: 'broken' }
  }
  center.askToClear()
  void center.clear()
  await settle()
  await settle()
  expect([titles(), messages.state.toast?.text]).toEqual([[], '历史加载结果未知，请重试'])
})

it('clears nothing for somebody who has signed in since the question', async () => {
  center.askToClear()
  // The question was put to 'u1', and that confirmation doesn't count for 'u2'.
  signInAs('u2')
  await center.clear()
  expect(app.server.calls.filter(({ method }) => method === 'POST')).toEqual([])
})
