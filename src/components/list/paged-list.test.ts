/*
 * Drives the list from `createPagedList` through overlapping loads and checks which cursors it
 * asks for and which rows it shows. Unless a test brings its own `read`, each read stays open in
 * `reads` until the test answers it, so the test decides the order in which answers arrive.
 * `reads`, `person` and `text` are shared and set anew before each test. The list gets the last
 * two through callbacks, so assigning them changes owner or query at once.
 */
import { beforeEach, describe, expect, it } from 'vitest'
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
type Why = { ok: false; code: string; status?: number }
type Answer = { ok: true; data: Page } | Why

/** Reads that wait for their answer, by what was asked for. */
let reads: { cursor: number | null; text: string; signal: AbortSignal; answer(answer: Answer): Promise<void> }[]
let person: string
let text: string

/**
 * A timer fires after the queued promise callbacks, so by then the list has taken the answer and
 * asked for its next page, if it wants one.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))
/**
 * Each character becomes a row: `page('abc', 2)` holds rows a, b and c and leads on to cursor 2.
 */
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
  // These become `reads[1]` to `reads[3]` and share one promise, which the last load settles.
  const ends = [list.loadMore(), list.refresh(), list.refresh()]
  await reads[3]?.answer(page('xyz'))
  await reads[1]?.answer(page('def'))
  await reads[2]?.answer(refused())
  expect([list.ids(), await Promise.all(ends), list.state.value.failed]).toEqual(['xyz', [true, true, true], null])
  expect(reads.map(({ signal }) => signal.aborted)).toEqual([false, true, true, false])
})

const cursors = () => reads.map(({ cursor }) => cursor)

it('reads a further page after the first one, and once for many calls', async () => {
  const list = open()
  // Without a cursor both `loadMore` calls wait for the first load. The one that wakes first reads
  // at 7, and the other joins it.
  const loads = [list.refresh(), list.loadMore(), list.loadMore()]
  await answerLast(page('abc', 7))
  await answerLast(page('de'))
  expect([cursors(), list.ids(), await Promise.all(loads)]).toEqual([[null, 7], 'abcde', [true, true, true]])
})

it('lets whoever wants more go before a refresh, which begins anew after them', async () => {
  const list = await openRead()
  // `loadMore` aborts the refresh but marks it as due. Once d and e have come, it runs for the
  // five rows then shown, so `xabcd` suffices in one page.
  const loads = [list.refresh(), list.loadMore(), list.loadMore()]
  expect([cursors(), list.state.value.running]).toEqual([[null, null, 2], 'more'])
  await reads[1]?.answer(refused())
  await answerLast(page('de', 5))
  expect([list.ids(), list.state.value.running]).toEqual(['abcde', 'first'])
  await answerLast(page('xabcd', 5))
  expect([cursors(), list.ids(), await Promise.all(loads)]).toEqual([
    [null, null, 2, null],
    'xabcd',
    [true, true, true],
  ])
})

it('still reads the list again when the further page that goes before that was lost at first', async () => {
  const list = await openRead()
  void list.refresh()
  void list.loadMore()
  await answerLast(refused())
  expect([list.state.value.running, list.state.value.failed?.load]).toEqual([null, 'more'])
  // The failure left the refresh due, and reading more keeps that mark, so success at cursor 2 is
  // followed by a read from null.
  void list.retry()
  await answerLast(page('de', 5))
  await answerLast(page('xabcd', 5))
  expect([cursors(), list.ids()]).toEqual([[null, null, 2, 2, null], 'xabcd'])
})

it('begins no refresh for whoever has left while more was read', async () => {
  const list = await openRead()
  const refreshing = list.refresh()
  void list.loadMore()
  // Besides aborting the read, this takes back the due refresh and settles the shared promise with
  // false.
  list.stop()
  await reads[1]?.answer(refused())
  await answerLast(page('de', 5))
  expect([reads.length, list.ids(), await refreshing]).toEqual([3, 'abc', false])
})

it('lists everybody once, where they stood first, as they are now', async () => {
  const list = await openRead()
  void list.loadMore()
  // Rows are held in a map by key: setting `a` again replaces its content but not its place.
  await answerLast({ ok: true, data: { items: [{ id: 'd' }, { id: 'a', text: 'new' }], nextCursor: null } })
  expect([list.ids(), list.state.value.items[0]]).toEqual(['abcd', { id: 'a', text: 'new' }])
})

it('begins anew when more is wanted, but another text was typed meanwhile', async () => {
  const list = await openRead()
  // Cursor 2 belongs to the old text, so `loadMore` turns into a refresh, which empties the list
  // before it asks.
  text = '王'
  void list.loadMore()
  expect([list.ids(), reads.at(-1)]).toMatchObject(['', { cursor: null, text: '王' }])
})

it('leaves nothing to the next person, not even what comes late', async () => {
  const list = await openRead()
  void list.refresh()
  // The owner is compared again when the answer arrives. It was asked for `lin`, so it is dropped
  // along with the rows shown.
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
  // The edit is also kept with the running load, which applies it to its answer, so b is dropped
  // from `abcd` though the server still sends it.
  list.edit((rows) => rows.filter(({ id }) => id !== 'b'))
  expect(list.ids()).toBe('ac')
  await answerLast(page('abcd'))
  expect(list.ids()).toBe('acd')
})

it('asks for the first page when a failure has cleared the list', async () => {
  // Clearing takes the cursor away with the rows and records the failure as one of the first page.
  // So `loadMore` has nothing to go on from, and `retry` asks with null.
  const list = await openRead(undefined, { judge: () => 'clear' })
  void list.loadMore()
  await answerLast(refused('forbidden'))
  expect([list.ids(), await list.loadMore()]).toEqual(['', false])
  void list.retry()
  await answerLast(page('xy'))
  expect([reads.at(-1)?.cursor, list.ids()]).toEqual([null, 'xy'])
})

it.each([400, 410, 422])(
  'reads from the top, and one page more, when the server has forgotten the place: %i',
  async (status) => {
    const list = await openRead()
    const more = list.loadMore()
    // The load wants four rows, one more than shown, and starts over with that number. `xab` gives
    // three, so it goes on at 8.
    await answerLast({ ...refused(), status })
    await answerLast(page('xab', 8))
    expect([list.ids(), list.state.value.running]).toEqual(['abc', 'more'])
    await answerLast(page('cd', 9))
    expect([reads.map(({ cursor }) => cursor), list.ids(), await more]).toEqual([[null, 2, null, 8], 'xabcd', true])
  },
)

it('offers a page again that is refused time and again', async () => {
  // Cursor 2 is refused each time. A load begins at most three times, so this one ends as a
  // failure instead of going round for ever.
  const read = ({ cursor }: { cursor: number | null }) =>
    Promise.resolve(cursor ? { ...refused(), status: 400 } : page('ab', 2))
  const list = open({ read })
  await list.refresh()
  expect([await list.loadMore(), list.ids(), list.state.value.failed?.load]).toEqual([false, 'ab', 'more'])
})

it('reads as many rows as are shown, and changes them together', async () => {
  const list = await openRead(page('ab', 2))
  void list.loadMore()
  await answerLast(page('cd', 4))
  void list.refresh()
  await answerLast(page('ax', 2))
  expect(list.ids()).toBe('abcd')
  // x has been read but isn't shown yet. The edit waits for the load to end: a, x, d and e make
  // the four wanted rows, and `ade` remains.
  list.edit((rows) => rows.filter(({ id }) => id !== 'x'))
  await answerLast(page('de', 4))
  expect([reads.length, list.ids(), list.state.value.nextCursor]).toEqual([4, 'ade', 4])
})

describe('a refresh that breaks off', () => {
  // Breaks off a refresh of the five rows `abcde` at its second page, when x and a have been read
  // and d was removed meanwhile.
  async function breakOff(options?: Partial<PagedListOptions<Page, Why, string>>) {
    const list = await openRead(page('ab', 2), options)
    void list.loadMore()
    await answerLast(page('cde', 5))
    const refreshing = list.refresh()
    await answerLast(page('xa', 2))
    list.edit((rows) => rows.filter(({ id }) => id !== 'd'))
    await answerLast(refused())
    return { ...list, hasWorked: await refreshing }
  }

  it('leaves what it has read above the older rows, and is still due', async () => {
    const list = await breakOff()
    const { page: all, nextCursor, failed } = list.state.value
    // The older rows still form the end of the list, so their cursor 5 stays.
    expect([list.ids(), nextCursor, failed?.load, list.hasWorked]).toEqual(['xabce', 5, 'first', false])
    // Whoever counts by the page knows how many rows were removed.
    expect(all?.items.map(({ id }) => id).join('')).toBe('xabcde')
    void list.ensure()
    expect(reads.at(-1)?.cursor).toBeNull()
  })

  it('leaves nothing to whoever may not see it any more', async () => {
    const list = await breakOff({ judge: () => 'clear' })
    expect([list.ids(), list.state.value.nextCursor]).toEqual(['', null])
  })
})

it('still brings further rows to whoever waits for them when a refresh overtakes that', async () => {
  const list = await openRead(page('ab', 2))
  const more = list.loadMore()
  // The refresh takes over the target of three rows from the load it aborts. `ab` falls short of
  // it, so it reads on at cursor 2.
  void list.refresh()
  await answerLast(page('ab', 2))
  await answerLast(page('cd'))
  await reads[1]?.answer(refused())
  expect([await more, list.ids()]).toEqual([true, 'abcd'])
})

it('reads from the top when somebody has left between two pages, so that nobody is missing', async () => {
  const list = await openRead(page('abc', 2, 7), { hasMoved: (before, now) => before.revision !== now.revision })
  void list.loadMore()
  // The revision went from 7 to 6: b has left, and d has moved up into the first page. Appending
  // `ef` to `abc` would skip d, so this answer is discarded.
  await answerLast(page('ef', null, 6))
  await answerLast(page('acd', 2, 6))
  await answerLast(page('ef', null, 6))
  expect([reads.map(({ cursor }) => cursor), list.ids()]).toEqual([[null, 2, null, 2], 'acdef'])
})

it('shows a list that never rests as it comes', async () => {
  // Each answer has a new revision, so the second page looks moved each time. The third beginning
  // takes `cd` all the same, although its revision is 6 and that of `ab` 5.
  let revision = 0
  const read = ({ cursor }: { cursor: number | null }) =>
    Promise.resolve(page(cursor ? 'cd' : 'ab', 2, (revision += 1)))
  const list = open({ read, hasMoved: (before, now) => before.revision !== now.revision })
  await list.refresh()
  expect([await list.loadMore(), list.ids()]).toEqual([true, 'abcd'])
})

// A load counts new rows, not answers. Neither page adds one to `abc`, so the same load goes on at
// 5.
it.each([
  ['has no rows', page('', 5), page('d'), 'abcd'],
  ['holds only rows that are there', page('bc', 5), page('d'), 'abcd'],
])('reads on behind a page that %s', async (_name, empty, next, ids) => {
  const list = await openRead()
  void list.loadMore()
  await answerLast(empty)
  await answerLast(next)
  expect([reads.at(-1)?.cursor, list.ids()]).toEqual([5, ids])
})

// A load remembers the cursors it has used. In the second case these are 2, 5 and 6 when the page
// with d points to 5, so the next cursor becomes null.
it.each([
  ['itself', [page('d', 2)], 'abcd'],
  ['a place that was used before', [page('', 5), page('', 6), page('d', 5)], 'abcd'],
])('ends with a page that leads to %s', async (_name, answers, ids) => {
  const list = await openRead()
  void list.loadMore()
  for (const answer of answers) await answerLast(answer)
  expect([list.ids(), list.state.value.nextCursor, await list.loadMore()]).toEqual([ids, null, false])
})

it('gives up after ten pages that bring nothing new, and goes on from there at the next tap', async () => {
  const asked: (number | null)[] = []
  const read = ({ cursor }: { cursor: number | null }) => {
    asked.push(cursor)
    // The first page leads to 1, and the tap then asks at 1 to 10. With the first read that makes
    // 11, and the next tap covers 11 to 20.
    return Promise.resolve(page('abc', (cursor ?? 0) + 1))
  }
  const list = open({ read })
  await list.refresh()
  expect([await list.loadMore(), asked.length, list.ids(), list.state.value.nextCursor]).toEqual([true, 11, 'abc', 11])
  await list.loadMore()
  expect([asked.length, asked[11]]).toEqual([21, 11])
})

it('reads from the top at every second retry, also when nobody tells that the place was refused', async () => {
  const list = await openRead()
  void list.loadMore()
  await answerLast(refused())
  // After two failures the next retry starts at null and the count begins anew. Its own failure
  // counts as one, so the retry after it asks at 2 again.
  for (let retry = 0; retry < 4; retry += 1) {
    void list.retry()
    await answerLast(refused())
  }
  expect([cursors(), list.ids()]).toEqual([[null, 2, 2, null, 2, null], 'abc'])
  void list.retry()
  await answerLast(page('d'))
  expect(list.ids()).toBe('abcd')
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
