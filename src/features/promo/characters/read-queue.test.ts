/*
 * Checks the order, sharing and cancelling of reads in the person read queue. `openQueue` gives
 * each test a queue whose loads stay open until `finish` is called with their name, and `started`
 * records the order in which they began. After each step a test awaits a `turn`, because loads
 * start asynchronously.
 */
import { expect, it } from 'vitest'
import { createPersonReadQueue, type ReadPriority } from './read-queue'

function openQueue() {
  const started: string[] = []
  const running = new Map<string, (value: string) => void>()
  const page = { isActive: true }
  // Three reads may run at once, and at most two of them in the background.
  const queue = createPersonReadQueue(() => page.isActive, 3, 2)
  const load = (name: string) => () => {
    started.push(name)
    return new Promise<string>((resolve) => running.set(name, resolve))
  }
  return {
    queue,
    page,
    started,
    read: (name: string, priority?: ReadPriority, kind = 'view') => {
      const reading = queue.read([kind, name], load(name), false, priority)
      // Keeps a rejection that a test doesn't look at from surfacing as unhandled; the promise
      // returned below still rejects for those who await it.
      reading.catch(() => undefined)
      return reading
    },
    async finish(name: string) {
      running.get(name)?.(name)
      await turn()
    },
  }
}
const turn = () => new Promise((resolve) => setTimeout(resolve))
const INACTIVE = 'inactive person read'

it('lets a tapped person pass those that are read ahead', async () => {
  const { read, started, finish } = openQueue()
  for (const name of ['a', 'b', 'c']) void read(name, 'background')
  await turn()
  // One slot is free, but "c" would be a third background read.
  expect(started).toEqual(['a', 'b'])
  void read('tapped')
  await turn()
  expect(started).toEqual(['a', 'b', 'tapped'])
  void read('later')
  void read('c', 'selected')
  await finish('a')
  // "c" was raised to selected, so it passes "later", which is only in the foreground.
  expect(started.at(-1)).toBe('c')
})

it('reads once for all who ask, and anew for whoever insists', async () => {
  const { queue, read, started, finish } = openQueue()
  const both = Promise.all([read('a'), read('a')])
  await turn()
  await finish('a')
  expect([await both, started]).toEqual([['a', 'a'], ['a']])
  void queue.read(['view', 'a'], async () => started.push('again'), true)
  await turn()
  expect(started).toEqual(['a', 'again'])
})

it('drops what has grown old, but no picture', async () => {
  const { queue, read, started, finish } = openQueue()
  const [view, image] = [read('a'), read('b', 'foreground', 'view-image')]
  await turn()
  queue.invalidateMetadata()
  await finish('a')
  await finish('b')
  await expect(view).rejects.toThrow(INACTIVE)
  expect(await image).toBe('b')
  const late = read('c')
  await turn()
  queue.suspend()
  await finish('c')
  await expect(late).rejects.toThrow(INACTIVE)
  void read('c')
  await turn()
  // The second "c" is a new load: suspending forgot the first, which hadn't ended.
  expect(started).toEqual(['a', 'b', 'c', 'c'])
})

it('waits for nothing that was asked before the page was left', async () => {
  const { queue, read, started } = openQueue()
  for (const name of ['a', 'b', 'c']) void read(name)
  await turn()
  queue.suspend()
  void read('tapped')
  await turn()
  expect(started.at(-1)).toBe('tapped')
})
