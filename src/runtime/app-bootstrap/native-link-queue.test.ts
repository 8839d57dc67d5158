/*
 * Drives the link queue by hand: the test sets the launch argument, moves the clock and decides
 * when each dispatch ends. The stage collects what was opened, ended and failed, so that the
 * expectations read plain lists and counts.
 */
import { expect, it } from 'vitest'
import { createNativeLinkQueue } from './native-link-queue'

const DRAMA = 'lumo://pages/consume/drama-detail?id=1'
const PROFILE = 'lumo://pages/consume/user-profile?userId=u1'

function pose(options: { hasInvitation?: (link: string) => boolean } = {}) {
  const stage = { argument: '', nowMs: 10_000, opened: [] as string[], ended: [] as string[], failures: 0 }
  // Kept as functions, because the answer changes once a newer link arrives.
  const latestChecks: Array<() => boolean> = []
  // Each dispatch stays pending until its gate is called; `settle` takes the oldest first, with or
  // without an error.
  const gates: Array<(error?: Error) => void> = []
  const queue = createNativeLinkQueue(
    {
      read: () => stage.argument,
      // Only a link with an invitation gets a callback for its end; the others return undefined.
      received: (link) => (options.hasInvitation?.(link) ? () => stage.ended.push(link) : undefined),
      dispatch(link, isLatest) {
        stage.opened.push(link)
        latestChecks.push(isLatest)
        return new Promise((resolve, reject) => gates.push((error) => (error ? reject(error) : resolve())))
      },
      failed: () => (stage.failures += 1),
    },
    () => stage.nowMs,
  )
  const settle = async (error?: Error) => {
    gates.shift()?.(error)
    // A timer fires after the pending promise callbacks, so the queue has moved on before the test
    // looks.
    await new Promise((resolve) => setTimeout(resolve))
  }
  return { stage, queue, latestChecks, settle }
}

it('opens only the newer of two links that arrive during the start, once', async () => {
  const { stage, queue, settle } = pose()
  queue.receive(DRAMA)
  queue.receive(PROFILE)
  expect(stage.opened).toEqual([])
  queue.ready()
  await settle()
  expect(stage.opened).toEqual([PROFILE])
})

it('does not open the launch link again when the first show reports it too', async () => {
  const { stage, queue } = pose()
  stage.argument = DRAMA
  queue.resume()
  // The cold start takes the link here and opens it by itself, so the queue must not dispatch it
  // on either show.
  expect(queue.cold()).toBe(DRAMA)
  queue.ready()
  queue.resume()
  expect(stage.opened).toEqual([])
})

it('opens a link again when it is tapped again, but not when it is reported twice', async () => {
  const { stage, queue, settle } = pose()
  queue.ready()
  stage.argument = DRAMA
  queue.newIntent()
  // The clock stands still between these two calls, so they count as one report. At 10,750 the
  // same link counts as a new tap.
  queue.newIntent()
  await settle()
  expect(stage.opened).toHaveLength(1)
  stage.nowMs += 750
  queue.newIntent()
  expect(stage.opened).toHaveLength(2)
})

it('still resolves an older link that carries an invitation, which then knows that it is no longer wanted', async () => {
  const { stage, queue, latestChecks, settle } = pose({ hasInvitation: (link) => link === DRAMA })
  queue.receive(DRAMA)
  queue.receive(PROFILE)
  queue.ready()
  await settle()
  await settle()
  expect(stage.opened).toEqual([DRAMA, PROFILE])
  // Asked after both have arrived: the older link is still dispatched, but learns that it isn't
  // the latest.
  expect(latestChecks.map((isLatest) => isLatest())).toEqual([false, true])
  expect(stage.ended).toEqual([DRAMA])
})

it('says that a link failed and goes on with the next', async () => {
  const { stage, queue, settle } = pose()
  queue.ready()
  queue.receive(DRAMA)
  queue.receive(PROFILE)
  // The error ends the dispatch of the first link; the second one's stays pending, so one failure
  // is expected.
  await settle(new Error('startup_navigation_failed'))
  expect(stage.failures).toBe(1)
  expect(stage.opened).toEqual([DRAMA, PROFILE])
})
