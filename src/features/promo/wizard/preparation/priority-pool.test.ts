/*
 * Checks the order in which the pool starts its tasks, and that a failed task gives its place
 * back.
 */
import { expect, it } from 'vitest'
import { createPriorityPool } from './priority-pool'

it('gives a free place to what matters most by then, and never more places than there are', async () => {
  const run = createPriorityPool(2)
  const started: string[] = []
  const ends = new Map<string, () => void>()
  const weights: Record<string, number> = { first: 0, second: 0, early: 1, late: 1, seen: 0 }
  const tasks = Object.keys(weights).map((name) =>
    run(
      () => new Promise<void>((end) => void (started.push(name), ends.set(name, end))),
      () => weights[name] ?? 0,
    ),
  )
  // The timeout lets the promise steps of the handover finish, so the next task has started before
  // the test goes on.
  const end = async (name: string) => {
    ends.get(name)?.()
    await new Promise((resolve) => setTimeout(resolve))
  }
  expect(started).toEqual(['first', 'second'])
  // The weight changes while "seen" is already waiting. It therefore gets the place of "second",
  // ahead of "early" and "late", which both weigh 1 and follow in the order they came.
  weights.seen = 3
  for (const name of ['second', 'first', 'seen']) await end(name)
  expect(started).toEqual(['first', 'second', 'seen', 'early', 'late'])
  for (const name of ['early', 'late']) await end(name)
  await Promise.all(tasks)
})

it('goes on after a failure', async () => {
  const run = createPriorityPool(1)
  const failing = run(
    async () => Promise.reject(new Error('gone')),
    () => 0,
  )
  const next = run(
    async () => 'done',
    () => 0,
  )
  await expect(failing).rejects.toThrow('gone')
  expect(await next).toBe('done')
})
