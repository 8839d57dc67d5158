/*
 * Checks with fake timers how the request runner shares, queues, prioritises and cancels
 * operations, and how creation metrics are batched and timed. `openRunner` writes beginnings and
 * outcomes into one log, so most tests compare the order of its lines. An operation ends when the
 * test calls `finish` or the runner gives it up. `openMetrics` does the same for events, with a
 * server that can be switched off.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createCreationMetrics, type CreationEvent } from './creation-metrics'
import { createRequestRunner, type OperationContext, type RunOptions } from './request-runner'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Notes what begins and how it ends. An operation goes on until the test finishes it. */
function openRunner(slots?: number) {
  const runner = createRequestRunner(slots)
  const log: string[] = []
  const contexts = new Map<string, OperationContext>()
  const finishers = new Map<string, (value: string) => void>()
  const run = (key: string, options?: RunOptions) => {
    const promise = runner.run(
      key,
      (context) => {
        log.push(`${key} begins`)
        contexts.set(key, context)
        return new Promise<string>((resolve) => finishers.set(key, resolve))
      },
      options,
    )
    // The common start of the error messages is cut off, so the log reads 'a: timeout' or 'a:
    // cancelled'.
    promise.then(
      (value) => log.push(`${key}: ${value}`),
      (error: Error) => log.push(`${key}: ${error.message.replace('request_operation_', '')}`),
    )
    return promise
  }
  // Advancing by 0 lets settled promises run their handlers while the clock stands still, so no
  // timeout comes nearer.
  const settle = () => vi.advanceTimersByTimeAsync(0)
  const finish = (key: string, value = 'done') => {
    finishers.get(key)?.(value)
    return settle()
  }
  return { runner, log, contexts, run, finish, settle }
}

it('runs a key once for all who ask, and again when it is over', async () => {
  const { log, run, finish } = openRunner()
  void run('a')
  void run('a')
  await finish('a')
  void run('a')
  // The second call adds an outcome but no beginning. The last 'a begins' is there without
  // waiting, as an operation starts at once when nothing holds it up.
  expect(log).toEqual(['a begins', 'a: done', 'a: done', 'a begins'])
})

it('lets a fourth background operation wait, until a user wants it', async () => {
  const { runner, log, run, finish, settle } = openRunner()
  for (const key of ['a', 'b', 'c', 'd', 'e']) run(key, { background: true }).catch(() => undefined)
  void run('tap')
  expect(log.splice(0)).toEqual(['a begins', 'b begins', 'c begins', 'tap begins'])
  // 'e' begins at once and the oldest background operation gives way. 'd' goes on waiting, which
  // shows that 'e' has taken the place of 'a' and not an additional one.
  runner.prioritize('e')
  await settle()
  expect(log.splice(0)).toEqual(['e begins', 'a: preempted'])
  await finish('b')
  expect(log).toEqual(['d begins', 'b: done'])
})

it('counts the time in the queue, and never begins what has waited too long', async () => {
  const { log, run } = openRunner(1)
  // The long limit keeps 'a' in the only slot for the whole minute, so 'b' uses up its own default
  // time in the queue.
  run('a', { background: true, timeoutMs: 100_000 }).catch(() => undefined)
  run('b', { background: true }).catch(() => undefined)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(log).toEqual(['a begins', 'b: timeout'])
})

it.each<[what: string, end: (test: ReturnType<typeof openRunner>, abort: AbortController) => void]>([
  ['its scope', ({ runner }) => runner.cancelScope('chat')],
  ['everything', ({ runner }) => runner.cancelAll()],
  ['its caller', (_test, abort) => abort.abort()],
])('tells an operation that %s was cancelled', async (_what, end) => {
  const test = openRunner()
  const abort = new AbortController()
  const heard: string[] = []
  test.run('a', { scope: 'chat', signal: abort.signal }).catch(() => undefined)
  const context = test.contexts.get('a')
  // A handler that throws must not keep the next one from hearing of the cancellation.
  context?.onCancel(() => {
    throw new Error('a careless handler')
  })
  context?.onCancel(({ message }) => heard.push(message))
  end(test, abort)
  await test.settle()
  expect(test.log).toEqual(['a begins', 'a: cancelled'])
  expect(heard).toEqual(['request_operation_cancelled'])
  expect([context?.signal.aborted, context?.isCurrent()]).toEqual([true, false])
  // A signal that is aborted beforehand adds one line, the outcome. Had 'b' begun, there would be
  // four lines and not three.
  test.run('b', { signal: AbortSignal.abort() }).catch(() => undefined)
  await test.settle()
  expect(test.log).toHaveLength(3)
})

it('starts what waits when a scope is cancelled, and drops a result that nobody wants any more', async () => {
  const { runner, log, run, finish, settle } = openRunner(1)
  let isWanted = true
  run('a', { background: true, scope: 'chat' }).catch(() => undefined)
  run('b', { background: true, isCurrent: () => isWanted }).catch(() => undefined)
  // Cancelling 'a' frees the only slot, and 'b' begins before the outcome of 'a' is logged.
  runner.cancelScope('chat')
  await settle()
  isWanted = false
  // The operation does deliver a value, but `isCurrent` is false by then, so the caller gets a
  // cancellation.
  await finish('b')
  expect(log).toEqual(['a begins', 'b begins', 'a: cancelled', 'b: cancelled'])
})

it('starts nothing twice when an operation in front of it has become pointless', async () => {
  const { runner, log, run, settle } = openRunner(2)
  let isWanted = true
  for (const key of ['a', 'b']) run(key, { background: true, scope: 'chat' }).catch(() => undefined)
  run('c', { background: true, isCurrent: () => isWanted }).catch(() => undefined)
  run('d', { background: true }).catch(() => undefined)
  isWanted = false
  // Two slots become free together while 'c', first in the queue, is no longer wanted. Passing
  // over 'c' and filling both slots must not start 'd' a second time.
  runner.cancelScope('chat')
  await settle()
  expect(log.filter((line) => line.startsWith('d'))).toEqual(['d begins'])
})

/** The server takes the events unless it is down. */
function openMetrics() {
  const sent: string[][] = []
  const server = { isDown: false }
  const metrics = createCreationMetrics(async (events: readonly CreationEvent[]) => {
    // Events are noted before the server fails, so `sent` counts attempts and not successes.
    sent.push(events.map(({ kind, detail }) => `${kind}${String(detail?.seconds ?? '')}`))
    if (server.isDown) throw new Error('down')
  })
  return { metrics, sent, server }
}

it('sends events in fives, tries twice and then forgets them', async () => {
  const { metrics, sent, server } = openMetrics()
  for (const kind of ['1', '2', '3', '4']) metrics.report({ kind, storyId: 's' })
  expect(sent).toEqual([])
  server.isDown = true
  metrics.report({ kind: '5', storyId: 's' })
  // Even an immediate event waits here, because the batch of five is still being sent.
  metrics.report({ kind: '6', storyId: 's' }, { immediate: true })
  // Ten seconds cover the pause of two seconds and the second attempt, after which sending is free
  // again.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(sent).toEqual([
    ['1', '2', '3', '4', '5'],
    ['1', '2', '3', '4', '5'],
  ])
  metrics.flush()
  expect(sent[2]).toEqual(['6'])
})

it('measures how long an asset is read, and leaves out a glance', () => {
  const { metrics, sent } = openMetrics()
  metrics.enterAssetRead('s', 'method')
  vi.advanceTimersByTime(400)
  // Beginning the next read ends the first after 400 ms, too short for an event.
  metrics.enterAssetRead('s', 'outline')
  vi.advanceTimersByTime(1500)
  metrics.stopAssetRead()
  metrics.flush()
  expect(sent).toEqual([['asset_read2']])
})
