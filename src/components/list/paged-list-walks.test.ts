import { expect, it } from 'vitest'
import { createChance, seedsOr } from '../../../tests/support/chance'
import { createPagedList } from './paged-list'

const PEOPLE = ['lin', 'chen'] as const
const TEXTS = ['', '王'] as const
const SIZE = 3

interface Answer {
  ok: true
  data: { items: readonly string[]; nextCursor: number | null }
}
type Read = (answer: Answer | { ok: false }) => void

const nextTurn = () => new Promise((resolve) => setImmediate(resolve))

/** Somebody does anything with a list while its server changes it, answers late, or not at all. */
function createWalk(seed: number) {
  const { isIn, pick } = createChance(seed)
  const rows = new Map<string, string[]>()
  for (const one of PEOPLE) for (const other of TEXTS) rows.set(`${one}/${other}`, [])
  const removed = new Set<string>()
  let reads: { settle: Read; answer: Answer }[] = []
  let made = 0
  let [person, text]: [string, string] = ['lin', '']

  const listed = (): string[] => rows.get(`${person}/${text}`) ?? []
  const add = (): void => void listed().splice(isIn(0.5) ? 0 : listed().length, 0, `${person}/${text}/${++made}`)

  const list = createPagedList({
    read: ({ cursor, query }: { cursor: number | null; query: string }) => {
      const from = cursor ?? 0
      const all = rows.get(`${person}/${query}`) ?? []
      const nextCursor = from + SIZE < all.length ? from + SIZE : null
      const answer: Answer = { ok: true, data: { items: all.slice(from, from + SIZE), nextCursor } }
      return new Promise<Answer | { ok: false }>((settle) => void reads.push({ settle, answer }))
    },
    keyOf: (row: string) => row,
    owner: () => person,
    query: () => text,
  })

  function answerOne(): void {
    const read = pick(reads)
    reads = reads.filter((other) => other !== read)
    read?.settle(isIn(0.8) ? read.answer : { ok: false })
  }

  const steps: (() => unknown)[] = [
    () => list.refresh(),
    () => list.loadMore(),
    () => list.loadMore(),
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
    () => {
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
    },
    answerOne,
    answerOne,
    answerOne,
  ]

  for (let count = 0; count < 8; count += 1) add()
  return {
    async step(): Promise<void> {
      void pick(steps)?.()
      await nextTurn()
    },
    faults(): string[] {
      const { items } = list.state.value
      return [
        ...(new Set(items).size < items.length ? ['a row stands twice'] : []),
        ...(items.some((row) => !row.startsWith(person)) ? ['a row of somebody else'] : []),
        ...(items.some((row) => removed.has(row)) ? ['a row that was removed is back'] : []),
      ]
    },
    /** The server rests, and every answer comes. */
    async end(): Promise<{ shown: string[]; listed: string[] }> {
      const work = async (asked: Promise<boolean>) => {
        const hasEnded = asked.then(() => true)
        do {
          for (const { settle, answer } of reads) settle(answer)
          reads = []
        } while (!(await Promise.race([hasEnded, nextTurn()])))
      }
      await work(list.refresh())
      while (list.state.value.nextCursor !== null) await work(list.loadMore())
      return { shown: [...list.state.value.items], listed: listed() }
    },
  }
}

// After a change of the loader, let some thousand others walk: SEEDS=1000-9000
it.each(seedsOr([1, 2, 3, 4, 5, 6, 7, 8]))('keeps to its server on any walk: %i', async (seed) => {
  const walk = createWalk(seed)
  const faults: string[] = []
  for (let step = 0; step < 60; step += 1) {
    await walk.step()
    faults.push(...walk.faults())
  }
  const { shown, listed } = await walk.end()
  expect([faults, shown]).toEqual([[], listed])
})
