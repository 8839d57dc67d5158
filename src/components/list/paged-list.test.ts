import { beforeEach, expect, it } from 'vitest'
import { createPagedList, type PagedListOptions } from './paged-list'

interface Row {
  id: string
  text?: string
}
interface Page {
  items: readonly Row[]
  nextCursor: number | null
  revision?: number
}
type Why = { ok: false; code: string }
type Answer = { ok: true; data: Page } | Why

/** Reads that wait for their answer, by what was asked for. */
let reads: { cursor: number | null; text: string; signal: AbortSignal; answer(answer: Answer): Promise<void> }[]
let person: string
let text: string

const settle = () => new Promise((resolve) => setTimeout(resolve))
const page = (ids: string, nextCursor: number | null = null, revision?: number): Answer => ({
  ok: true,
  data: { items: Array.from(ids, (id) => ({ id })), nextCursor, revision },
})
const refused = (code = 'lost'): Why => ({ ok: false, code })

function open(options: Partial<PagedListOptions<Page, Why, string>> = {}) {
  const list = createPagedList<Page, Why, string>({
    read: ({ cursor, query, signal }) =>
      new Promise((resolve) => {
        const answer = async (value: Answer) => {
          resolve(value)
          await settle()
        }
        reads.push({ cursor, text: query, signal, answer })
      }),
    keyOf: ({ id }) => id,
    owner: () => person,
    query: () => text,
    ...options,
  })
  return { ...list, ids: () => list.state.value.items.map(({ id }) => id).join('') }
}
const answerLast = async (answer: Answer) => reads.at(-1)?.answer(answer)

async function openRead(first = page('abc', 2), options?: Partial<PagedListOptions<Page, Why, string>>) {
  const list = open(options)
  void list.refresh()
  await answerLast(first)
  return list
}

beforeEach(() => {
  reads = []
  person = 'lin'
  text = ''
})

it('shows only what the newest load brings, and tells its end to whoever was overtaken', async () => {
  const list = await openRead()
  const ends = [list.loadMore(), list.refresh(), list.refresh()]
  await reads[3]?.answer(page('xyz'))
  await reads[1]?.answer(page('def'))
  await reads[2]?.answer(refused())
  expect([list.ids(), await Promise.all(ends), list.state.value.failed]).toEqual(['xyz', [true, true, true], null])
  expect(reads.map(({ signal }) => signal.aborted)).toEqual([false, true, true, false])
})

it('reads a further page after the first one that runs, and once for many calls', async () => {
  const list = await openRead()
  void list.refresh()
  const more = [list.loadMore(), list.loadMore()]
  expect(reads).toHaveLength(2)
  await answerLast(page('ab', 7))
  await answerLast(page('cd'))
  expect([reads.map(({ cursor }) => cursor), list.ids(), await Promise.all(more)]).toEqual([
    [null, null, 7],
    'abcd',
    [true, true],
  ])
})

it('lists everybody once, where they stood first, as they are now', async () => {
  const list = await openRead()
  void list.loadMore()
  await answerLast({ ok: true, data: { items: [{ id: 'd' }, { id: 'a', text: 'new' }], nextCursor: null } })
  expect([list.ids(), list.state.value.items[0]]).toEqual(['abcd', { id: 'a', text: 'new' }])
})

it('begins anew when more is wanted, but another text was typed meanwhile', async () => {
  const list = await openRead()
  text = '王'
  void list.loadMore()
  expect([list.ids(), reads.at(-1)]).toMatchObject(['', { cursor: null, text: '王' }])
})

it('leaves nothing to the next person, not even what comes late', async () => {
  const list = await openRead()
  void list.refresh()
  person = 'chen'
  await answerLast(page('abc'))
  expect([list.ids(), list.state.value.running]).toEqual(['', null])
  void list.ensure()
  await answerLast(page('x'))
  person = ''
  list.sync()
  expect([list.ids(), await list.ensure(), reads.length]).toEqual(['', false, 3])
})

it('keeps the rows when a refresh fails, and offers a further page again that failed', async () => {
  const list = await openRead()
  const refreshing = list.refresh()
  await answerLast(refused())
  expect([list.ids(), await refreshing]).toEqual(['abc', false])
  void list.loadMore()
  await answerLast(refused())
  // Scrolling on would ask for it without end.
  expect([await list.loadMore(), reads.length]).toEqual([false, 3])
  void list.retry()
  await answerLast(page('d'))
  expect([reads.at(-1)?.cursor, list.ids()]).toEqual([2, 'abcd'])
})

it('removes a row also from an answer that is under way', async () => {
  const list = await openRead()
  void list.refresh()
  list.edit((rows) => rows.filter(({ id }) => id !== 'b'))
  expect(list.ids()).toBe('ac')
  await answerLast(page('abcd'))
  expect(list.ids()).toBe('acd')
})

it.each([
  ['clear', '', 'xy'],
  ['restart', 'abc', 'xy'],
] as const)('asks for the first page after a failure that means "%s"', async (verdict, left, anew) => {
  const list = await openRead(undefined, { judge: () => verdict })
  void list.loadMore()
  await answerLast(refused('cursor_expired'))
  expect([list.ids(), await list.loadMore()]).toEqual([left, false])
  void list.retry()
  await answerLast(page('xy'))
  expect([reads.at(-1)?.cursor, list.ids()]).toEqual([null, anew])
})

it('keeps the rows below a first page that still ends where it did', async () => {
  const list = await openRead(page('ab', 2, 1), { joins: (before, now) => before.revision === now.revision })
  void list.loadMore()
  await answerLast(page('cd', 3))
  void list.refresh()
  await answerLast(page('ab', 2, 1))
  expect([list.ids(), list.state.value.nextCursor]).toEqual(['abcd', 3])
  void list.refresh()
  await answerLast(page('xa', 2, 1))
  expect([list.ids(), list.state.value.nextCursor]).toEqual(['xacd', 3])
  void list.refresh()
  await answerLast(page('xa', 2, 2))
  expect([list.ids(), list.state.value.nextCursor]).toEqual(['xa', 2])
})

it('reads all rows once more that are shown, and changes them together', async () => {
  const list = await openRead(page('ab', 2))
  void list.loadMore()
  await answerLast(page('cd', 4))
  void list.reread()
  await answerLast(page('ax', 2))
  expect(list.ids()).toBe('abcd')
  list.edit((rows) => rows.filter(({ id }) => id !== 'x'))
  await answerLast(page('de', 4))
  expect([reads.length, list.ids(), list.state.value.nextCursor]).toEqual([4, 'ade', 4])
})

it('reads again only what is missing or old', async () => {
  const list = await openRead()
  expect([await list.ensure(), reads.length]).toEqual([true, 1])
  list.expire()
  void list.ensure()
  void list.ensure()
  expect(reads).toHaveLength(2)
  // Dropped when the page was hidden: what is there is still old.
  list.stop()
  expect([list.ids(), list.state.value.running]).toEqual(['abc', null])
  void list.ensure()
  expect(reads).toHaveLength(3)
})
