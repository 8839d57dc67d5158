/*
 * Checks when the bridge passes wishes on to the pool, using a fake pool that logs its calls and a
 * fake clock that starts at 0. Each test sends changes, lets time pass and compares the log.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openViewPage } from '../../../../tests/support/view-page'
import { nextVideoBridge } from './next-video-bridge.view'

const taskOf = (feedItemId: string) => ({
  feedItemId,
  targetRootId: `host-${feedItemId}`,
  mediaId: feedItemId,
  generation: 1,
  sourceUrl: `https://media.tavlo.test/${feedItemId}.mp4`,
  expiresAtMs: 60_000,
})

let view: ReturnType<typeof openViewPage>
let bridge: ReturnType<typeof nextVideoBridge>
let canPrepare: boolean
const done: string[] = []

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  canPrepare = true
  view = openViewPage('')
  // Shared before the bridge is created, because the bridge looks its pool up once, at creation.
  view.share('lumo.home.nextVideoPreparation', {
    prepare(task: { feedItemId: string } | null, selected: string) {
      done.push(task ? `prepare ${task.feedItemId}` : `keep ${selected}`)
      return canPrepare
    },
    clear: (reason: string) => done.push(`clear ${reason}`),
    cancel: (epoch: number) => done.push(`cancel ${epoch}`),
  })
  bridge = nextVideoBridge({ call: () => true, page: view.page })
})
afterEach(() => {
  bridge.destroy()
  view.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const want = (feedItemId: string | null) =>
  bridge.change('prepareState', { selectedFeedItemId: 'now', task: feedItemId ? taskOf(feedItemId) : null })
/**
 * Reading empties the log. The "keep" steps are left out, since each newly scheduled wish causes
 * one at once.
 */
const read = () => done.splice(0).filter((step) => !step.startsWith('keep'))

// The wishes for a and b are replaced after 200 ms, short of the 250 they need. The repeated wish
// for c doesn't restart its wait, so c is prepared at 650.
it('prepares only what is still wanted after a moment, and once', async () => {
  for (const next of ['a', 'b', 'c']) {
    want(next)
    await pass(200)
  }
  want('c')
  await pass(300)
  expect(read()).toEqual(['prepare c'])
})

it.each([
  ['a slow network', { effectiveType: '3g' }, { effectiveType: '4g' }],
  ['a hidden page', { isVisible: false }, { isVisible: true }],
])('drops everything on %s, and prepares again afterwards', async (_name, worse, better) => {
  want('a')
  await pass(250)
  view.change(worse)
  view.change(better)
  await pass(250)
  expect(read()).toEqual(['prepare a', 'clear environment', 'prepare a'])
})

it('tries again what could not be prepared, as soon as it is wanted again', async () => {
  // A refusal makes the bridge forget the key, so the same wish is scheduled a second time.
  canPrepare = false
  want('a')
  await pass(250)
  want('a')
  await pass(250)
  expect(read()).toEqual(['prepare a', 'prepare a'])
})

it('stops for a newer call to stop, and not for an older one that comes late', async () => {
  want('a')
  bridge.change('cancelState', 4)
  await pass(250)
  want('b')
  // Epoch 2 is below 4, so the bridge ignores it and the wait for b goes on.
  bridge.change('cancelState', 2)
  await pass(250)
  expect(read()).toEqual(['cancel 4', 'prepare b'])
})
