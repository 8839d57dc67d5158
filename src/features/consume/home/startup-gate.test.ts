/*
 * Checks that the gate holds its waiters until their own condition is met, and that a page stays
 * ready until the very object that was reported last for its route unloads.
 */
import { expect, it } from 'vitest'
import { createStartupGate } from './startup-gate'

it('lets those wait who need a finished start or a certain page', async () => {
  const gate = createStartupGate()
  const log: string[] = []
  // Before begin() nobody has to wait; if they had to, the test would hang here.
  await gate.whenFinished()
  gate.begin()
  const waits = [
    gate.whenFinished().then(() => log.push('finished')),
    gate.whenFirstPageReady().then(() => log.push('first page')),
    gate.whenPageReady('pages/me/settings').then(() => log.push('settings')),
  ]
  // An empty route does not count as a page, not even for those who wait for the first one.
  gate.pageReady('', {})
  await Promise.resolve()
  expect(log).toEqual([])
  gate.pageReady('pages/consume/home', {})
  gate.pageReady('pages/me/settings', {})
  gate.finish()
  // Beginning again after the finish must not make the start pending once more.
  gate.begin()
  await Promise.all(waits)
  expect(log).toEqual(['first page', 'settings', 'finished'])
  expect(gate.isPending()).toBe(false)
})

it('forgets a page only when that very page has gone', async () => {
  const gate = createStartupGate()
  const [older, newer] = [{}, {}]
  gate.pageReady('pages/consume/home', older)
  gate.pageReady('pages/consume/home', newer)
  gate.pageUnloaded('pages/consume/home', older)
  await gate.whenPageReady('pages/consume/home')
  gate.pageUnloaded('pages/consume/home', newer)
  let isReady = false
  void gate.whenPageReady('pages/consume/home').then(() => (isReady = true))
  // One turn is enough for a promise that is already resolved to set isReady, so false shows that
  // the wait is really open.
  await Promise.resolve()
  expect(isReady).toBe(false)
})
