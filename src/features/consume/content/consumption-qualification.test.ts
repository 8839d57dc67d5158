/*
 * Runs the qualification tracker and its submit function against a fake server, with fake timers.
 * The server takes its answers from a queue that each test fills first, and answers with an empty
 * object once the queue is used up. Listeners write into one shared array, which shows who was
 * told of a counted play.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import {
  createQualificationTracker,
  dramaPlayQualifiedListeners,
  novelViewQualifiedListeners,
  submitConsumptionQualification,
} from './consumption-qualification'

let app: FeedApp
let replies: FeedReply[]
const heard: string[] = []
const hear = (releaseId: string) => void heard.push(releaseId)
const fail = () => {
  throw new Error('a page that is gone')
}

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.answers['POST /api/v1/consumption/qualify'] = () => replies.shift() ?? {}
  // A Set keeps the order of adding, so the throwing listener runs first and must not keep the
  // second from hearing.
  dramaPlayQualifiedListeners.add(fail).add(hear)
  novelViewQualifiedListeners.add(() => hear('a story'))
})
afterEach(() => {
  // The listener sets belong to the module and would carry over into the next test.
  dramaPlayQualifiedListeners.clear()
  novelViewQualifiedListeners.clear()
  heard.length = 0
  app.close()
  vi.useRealTimers()
})

function watch(componentId = ' e1 ', thresholdMs = 3000) {
  return createQualificationTracker({
    releaseId: 'r1',
    componentId,
    thresholdMs,
    submit: (payload) => submitConsumptionQualification(payload, 'token'),
  })
}
const bodies = () => app.server.calls.map(({ body }) => body)
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it('counts a play once, however often it has to be reported', async () => {
  replies = [{ data: { qualified: false } }, { status: 503, error: 'busy' }]
  replies.push({ data: { qualified: true, metricKind: 'drama_play' } })
  const tracker = watch()
  // 2999 is below the threshold and 3000.4 starts the report. 9000 comes while that report is
  // under way, and NaN is no time at all.
  for (const observedMs of [2999, 3000.4, 9000, Number.NaN]) void tracker.observe(observedMs)
  await pass(1000)
  expect(bodies()).toEqual([
    {
      event_id: expect.stringMatching(/^qc-event-[a-z\d]+-[a-z\d]{10}$/) as string,
      session_id: expect.stringMatching(/^qc-session-[a-z\d]+-[a-z\d]{10}$/) as string,
      release_id: 'r1',
      component_id: 'e1',
      observed_ms: 3000,
    },
  ])
  // The first answer left the play uncounted, so the tracker is watching again and 10000 reports
  // anew. By 12000 it is done and sends nothing.
  for (const observedMs of [10_000, 11_000, 12_000]) {
    void tracker.observe(observedMs)
    await pass(1000)
  }
  expect([heard, app.server.calls.length]).toEqual([['r1'], 3])
  // The payload is fixed at the first report, so the later tries still carry 3000.
  expect(new Set(bodies().map((body) => JSON.stringify(body))).size).toBe(1)
})

it('reports nothing for a part without a name, nor once the player is closed', async () => {
  replies = []
  const closed = watch()
  closed.dispose()
  void closed.observe(5000)
  void watch(' ').observe(5000)
  // A threshold of -5 is raised to 1, so a time of 0 is not enough.
  void watch('e1', -5).observe(0)
  await pass(1000)
  expect(bodies()).toEqual([])
})
