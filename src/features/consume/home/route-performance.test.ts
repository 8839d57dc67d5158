/*
 * Checks, with a clock set by hand, from which moment a loading of the home page is measured and
 * which samples are kept.
 */
import { expect, it } from 'vitest'
import { createRoutePerformance } from './route-performance'

it('measures the first page from the launch and the later ones from their own start', () => {
  let now = 100
  const timing = createRoutePerformance({ now: () => now, maxSamples: 2 })
  timing.markAppLaunch()
  now = 200
  // The second mark changes nothing: the first route ends at 350 and lasts 250, counted from 100.
  timing.markAppLaunch()
  const [first, reload] = [timing.beginRoute(), timing.beginRoute()]
  timing.markFeedRequest(first)
  now = 350
  timing.markFeedRequest(first)
  expect(timing.completeRoute(first)).toMatchObject({ kind: 'cold', durationMs: 250, feedRequestAt: 200 })
  expect(timing.beginRoute()).toMatchObject({ kind: 'warm', t0: 350 })
  timing.completeRoute(reload)
  timing.completeRoute(timing.beginRoute())
  // Route 3 was begun but never completed. Of 1, 2 and 4 the two newest stay.
  expect(timing.samples().map(({ routeId }) => routeId)).toEqual([2, 4])
})
