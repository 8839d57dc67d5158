/*
 * Mounts the activity panel on a fake server and checks what it shows while lists are read, fail,
 * are read again or are switched. The server answers from row counts and a failure flag that tests
 * change midway. Time is faked, so requests and the half minute of freshness move on only when a
 * test advances the clock. Each test has to assign the shared panel, because the cleanup unmounts
 * it.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp, type FeedCall, type FeedReply } from '../../../../tests/support/home-page'
import { signInAs } from '../../../../tests/support/account-app'
import MineHomeActivityPanel from './MineHomeActivityPanel.vue'
import type { MineActivityCache } from './activity-cache'

const AS_OF = '2026-11-02T08:00:00Z'

let app: FeedApp
let panel: ReturnType<typeof openPanel>
/** How many works were watched, and liked. */
let counts: Record<string, number>
let isBroken: boolean

/** The cursor tells how many rows came before. */
function answerList({ path, query }: FeedCall): FeedReply {
  // Looked up at each request, so a test can break the server and mend it while the panel is open.
  if (isBroken) return { status: 500, error: 'broken' }
  const [start, limit, total] = [Number(query.cursor ?? 0), Number(query.limit), counts[path] ?? 0]
  const items = Array.from({ length: Math.min(limit, total - start) }, (_, index) => {
    // Cuts off the eight characters of '/api/v1/', so the first like is called 'likes-1' and a
    // title tells which list it came from.
    const id = `${path.slice(8)}-${start + index + 1}`
    const resource = { availability: 'available', contentKind: 'novel', title: id, subtitle: '', coverUrl: null }
    const place = { componentId: 'novel', lastPosition: 2, updatedAt: AS_OF, cursor: id }
    return { releaseId: id, interactionId: id, state: 'enabled', resource, ...place }
  })
  // With 45 rows and a limit of 20, the pages end at 20, 40 and 45. The first two hand on '20' and
  // '40' as cursors, the last one null.
  const end = start + items.length
  return { data: { items, total, asOf: AS_OF, nextCursor: end < total ? String(end) : null } }
}

function openPanel(props: object = {}) {
  // A new cache for each panel, so no test sees lists that another one has read.
  const cache: MineActivityCache = new Map()
  const view = mount(MineHomeActivityPanel, {
    props: { metric: 'views', contentKind: 'novel', accountKey: 'u1', cache, revision: 0, ...props },
  })
  return {
    view,
    titles: () => view.findAll('.activity-tile__title').map((title) => title.text()),
    async press(label: string) {
      await view
        .findAll('button')
        .find((button) => button.text() === label)
        ?.trigger('click')
      await settle()
    },
  }
}

async function settle(): Promise<void> {
  await vi.advanceTimersByTimeAsync(1000)
  await flushPromises()
}

const limits = () => app.server.calls.map(({ query }) => query.limit)

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  signInAs('u1')
  counts = { '/api/v1/history': 45, '/api/v1/likes': 2 }
  isBroken = false
  app.server.answers['GET /api/v1/history'] = answerList
  app.server.answers['GET /api/v1/likes'] = answerList
})
afterEach(() => {
  panel.view.unmount()
  app.close()
  vi.useRealTimers()
})

it('keeps all rows that were read when they can’t be read again, and then asks for as many', async () => {
  panel = openPanel()
  await settle()
  // Two more pages bring the 20 rows to 40 and then to 45.
  await panel.press('加载更多')
  await panel.press('加载更多')
  isBroken = true
  // A new revision makes the panel read its list again, which fails here.
  await panel.view.setProps({ revision: 1 })
  await settle()
  expect([panel.titles().length, panel.view.text()]).toEqual([
    45,
    expect.stringContaining('浏览记录更新失败，显示上次结果'),
  ])

  isBroken = false
  // Empties the record of calls in place, so that limits() tells just what follows.
  app.server.calls.length = 0
  await panel.press('重试')
  // The 45 rows are asked for again in one request, rounded up to three pages of 20.
  expect([panel.titles().length, limits()]).toEqual([45, ['60']])
  expect(panel.view.text()).not.toMatch(/更新失败|加载更多/)
})

it('asks for the same page again after it failed, with the rows above it in place', async () => {
  panel = openPanel()
  await settle()
  isBroken = true
  await panel.press('加载更多')
  expect(panel.view.text()).toContain('加载更多失败，已加载内容保留')
  isBroken = false
  await panel.press('重试')
  // The repeated request starts at '20', the cursor that failed, and adds 20 rows to the 20 that
  // stayed.
  expect([panel.titles().length, app.server.calls.at(-1)?.query.cursor]).toEqual([40, '20'])
})

it('never mixes two lists, and shows each again for half a minute without asking', async () => {
  panel = openPanel()
  await settle()
  // Not awaited, so the next page of the history is still on its way when the list changes. Its
  // rows must turn up neither among the likes nor later in the history, which has 20 rows again.
  void panel.press('加载更多')
  await panel.view.setProps({ metric: 'likes' })
  await settle()
  expect(panel.titles()).toEqual(['likes-1', 'likes-2'])

  app.server.calls.length = 0
  await panel.view.setProps({ metric: 'views' })
  await settle()
  expect([panel.titles().length, limits()]).toEqual([20, []])

  // Now the lists are no longer fresh: the old rows still appear at once, and are replaced when
  // the new answer arrives.
  await vi.advanceTimersByTimeAsync(30_000)
  await panel.view.setProps({ metric: 'likes' })
  expect(panel.titles()).toEqual(['likes-1', 'likes-2'])
  counts['/api/v1/likes'] = 1
  await settle()
  expect(panel.titles()).toEqual(['likes-1'])
})

it('offers to try again when nothing could be read', async () => {
  isBroken = true
  panel = openPanel({ metric: 'likes' })
  await settle()
  // The text of the message and of its button run together here.
  expect(panel.view.text()).toBe('暂时无法加载点赞重试')
  isBroken = false
  await panel.press('重试')
  expect(panel.titles()).toHaveLength(2)
})

it('offers to read on when the first pages are empty and more follow', async () => {
  app.server.answers['GET /api/v1/likes'] = (call) => {
    // Cursors 0 to 9 lead to empty pages. The tenth step answers without the cursor, because
    // answerList would otherwise start behind the two rows that exist.
    const place = Number(call.query.cursor ?? 0)
    return place < 10
      ? { data: { items: [], total: 2, asOf: AS_OF, nextCursor: String(place + 1) } }
      : answerList({ ...call, query: { limit: '20' } })
  }
  panel = openPanel({ metric: 'likes' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(panel.view.text()).toBe('加载更多')
  isBroken = true
  // Not awaited, so the loading text can be seen before the clock moves on.
  const pressed = panel.press('加载更多')
  await flushPromises()
  expect(panel.view.text()).toBe('加载中…')
  await pressed
  expect(panel.view.text()).toBe('暂时无法加载点赞重试')
  isBroken = false
  await panel.press('重试')
  expect(panel.titles()).toEqual(['likes-1', 'likes-2'])
})

it('asks for nobody’s list', async () => {
  // A blank account key counts as signed out: the panel shows its empty state and sends no
  // request.
  panel = openPanel({ accountKey: ' ' })
  await settle()
  expect([panel.view.text(), app.server.calls]).toEqual([expect.stringContaining('这里会留下你的足迹'), []])
})
