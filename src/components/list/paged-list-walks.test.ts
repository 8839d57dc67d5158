/*
 * Drives a paged list through 60 random steps per seed against a small server made of maps, and
 * collects broken rules in `faults` instead of stopping at the first. Each request waits in
 * `reads` until a step answers it, so answers come late, out of order or as failures. After the
 * walk `end` answers what is open, refreshes and loads to the bottom, and the rows shown must
 * equal the server's for the current person and text.
 */
import { expect, it } from 'vitest'
import { createChance, seedsOr } from '../../../tests/support/chance'
import { createPagedList } from './paged-list'

const PEOPLE = ['lin', 'chen'] as const
const TEXTS = ['', '王'] as const
const SIZE = 3
/** What a server names below its last row. */
const TAILS = ['nothing', 'its top', 'rows that were there'] as const

interface Ask {
  cursor: number | null
  query: string
  signal: AbortSignal
}
type Answer = { ok: true; data: { items: readonly string[]; nextCursor: number | null } }
type Failure = { ok: false; status?: number }
interface Read extends Ask {
  settle(answer: Answer | Failure): void
  answer: Answer
}

const nextTurn = () => new Promise((resolve) => setImmediate(resolve))

/**
 * With seven rows, cursor 3 gives rows 3 to 5 and names 6; cursor 6 gives the last row, and the
 * tail decides whether null, 0 or 9 follows. A cursor past the end, such as 9, gives the first
 * three rows again, so the list has to cope with repeats.
 */
function answerTo(cursor: number | null, rows: readonly string[], tail: (typeof TAILS)[number]): Answer {
  const from = cursor ?? 0
  const next = from + SIZE
  const items = from > 0 && from >= rows.length ? rows.slice(0, SIZE) : rows.slice(from, next)
  const below = { nothing: null, 'its top': 0, 'rows that were there': next }[tail]
  return { ok: true, data: { items, nextCursor: next < rows.length ? next : below } }
}

/** Somebody does anything with a list while its server changes it, answers late or not at all, and forgets where it was. */
function createWalk(seed: number) {
  const { isIn, pick } = createChance(seed)
  const tail = pick(TAILS) ?? 'nothing'
  const rows = new Map<string, string[]>()
  for (const one of PEOPLE) for (const other of TEXTS) rows.set(`${one}/${other}`, [])
  const removed = new Set<string>()
  const faults = new Set<string>()
  /** How many pages each load has asked for. */
  const counts = new Map<AbortSignal, number>()
  let reads: Read[] = []
  let askedText = ''
  let made = 0
  let [person, text]: [string, string] = ['lin', '']

  const listed = (): string[] => rows.get(`${person}/${text}`) ?? []
  const add = (): void => void listed().splice(isIn(0.5) ? 0 : listed().length, 0, `${person}/${text}/${++made}`)

  const list = createPagedList({
    read(ask: Ask): Promise<Answer | Failure> {
      if (ask.signal.aborted) faults.add('asks for somebody who has left')
      // Counted by signal, which stands for one load. With eight rows made the limit is 3 * (3 +
      // 10) = 39 pages; the next request is a fault and fails at once, so that an endless load can
      // stop.
      const count = (counts.get(ask.signal) ?? 0) + 1
      counts.set(ask.signal, count)
      // Its rows and ten pages more, three times.
      if (count > 3 * (Math.ceil(made / SIZE) + 10)) {
        faults.add('one tap asks without end')
        return Promise.resolve({ ok: false })
      }
      askedText = ask.query
      // Taken from the rows as they are now but handed over later, so a late answer can still hold
      // rows removed since.
      const answer = answerTo(ask.cursor, rows.get(`${person}/${ask.query}`) ?? [], tail)
      return new Promise((settle) => void reads.push({ ...ask, settle, answer }))
    },
    keyOf: (row: string) => row,
    owner: () => person,
    query: () => text,
  })

  function answerOne(): void {
    const read = pick(reads)
    reads = reads.filter((other) => other !== read)
    // A read without a cursor starts at the top and has no place to be forgotten, so it never gets
    // the 410.
    const isForgotten = read?.cursor !== null && isIn(0.1)
    read?.settle(isForgotten ? { ok: false, status: 410 } : isIn(0.8) ? read.answer : { ok: false })
  }

  function scroll(): void {
    const { failed, running } = list.state.value
    const count = reads.length
    const hasFailed = failed?.load === 'more' && !running && text === askedText
    void list.loadMore()
    if (hasFailed && reads.length > count) faults.add('scrolling asks after a failure')
  }

  function remove(): void {
    const gone = pick(list.state.value.items)
    if (!gone) return
    removed.add(gone)
    for (const [key, all] of rows) {
      rows.set(
        key,
        all.filter((row) => row !== gone),
      )
    }
    list.edit((items) => items.filter((row) => row !== gone))
  }

  const steps: (() => unknown)[] = [
    () => list.refresh(),
    scroll,
    scroll,
    () => list.retry(),
    () => list.ensure(),
    list.expire,
    list.stop,
    () => (text = pick(TEXTS) ?? ''),
    () => {
      person = pick(PEOPLE) ?? 'lin'
      list.sync()
    },
    add,
    () => listed().unshift(...listed().splice(-1)),
    remove,
    answerOne,
    answerOne,
    answerOne,
    answerOne,
  ]

  for (let count = 0; count < 8; count += 1) add()
  return {
    faults,
    async step(): Promise<void> {
      // Not awaited: a refresh may end only when a later step answers its read, and waiting here
      // would hang the walk.
      void pick(steps)?.()
      await nextTurn()
      const { items } = list.state.value
      if (new Set(items).size < items.length) faults.add('a row stands twice')
      if (items.some((row) => !row.startsWith(person))) faults.add('a row of somebody else')
      if (items.some((row) => removed.has(row))) faults.add('a row that was removed is back')
    },
    /** The server rests, and every answer comes. */
    async end(): Promise<{ shown: string[]; listed: string[] }> {
      const work = async (asked: Promise<boolean>) => {
        // One answer may lead to the next request, so each round answers what is there and gives
        // the list a turn. `nextTurn` resolves to undefined, which keeps the loop going until the
        // load has ended.
        const hasEnded = asked.then(() => true)
        do {
          for (const { settle, answer } of reads) settle(answer)
          reads = []
        } while (!(await Promise.race([hasEnded, nextTurn()])))
      }
      await work(list.refresh())
      // Below zero, so that even an empty list is asked once for more. Growth decides when to
      // stop, since some tails name a next page at every end.
      let count = -1
      while (count < list.state.value.items.length) {
        count = list.state.value.items.length
        await work(list.loadMore())
      }
      return { shown: [...list.state.value.items], listed: listed() }
    },
  }
}

// After a change of the loader, let some thousand others walk: SEEDS=1000-9000
it.each(seedsOr([1, 2, 3, 4, 5, 6, 7, 8]))('keeps to its server on any walk: %i', async (seed) => {
  const walk = createWalk(seed)
  for (let step = 0; step < 60; step += 1) await walk.step()
  const { shown, listed } = await walk.end()
  expect([[...walk.faults], shown]).toEqual([[], listed])
})
