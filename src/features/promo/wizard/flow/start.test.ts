/*
 * Runs the start of a production with the real core, points, production and start parts against a
 * `fetch` that is answered in memory. The server keeps productions by operation key and can refuse
 * a request, lose its answer or hold it back. With that the tests follow the path from the points
 * question to the finished production, and check that taps, lost answers and interruptions neither
 * ask twice nor make a second production.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { storage } from '@/platform/storage'
import { createFlowCore } from './flow-core'
import { createFlowPoints, type FlowPointsPart } from './points'
import { createFlowProduction } from './production'
import { createFlowStart, type FlowStart } from './start'
import { creation } from '../../creations/test-creation'

/**
 * The user id travels as `sub` in base64 JSON, with the padding at the end cut off.
 */
const token = (userId: string): string => `${btoa(JSON.stringify({ sub: userId })).replace(/=+$/, '')}.signature`

/** A server that makes productions, and may lose an answer or keep one waiting. */
function createServer() {
  const created = new Map<string, object>()
  // Answers that wait. Each entry lets one of them go.
  const held: (() => void)[] = []
  const server = {
    initialPoints: 1000 as number | null,
    available: 5000,
    created,
    faults: [] as ('lost' | 'late' | 'refused')[],
    isBalanceLate: false,
    // `splice(0)` empties the list while it is read, so no answer is let go twice.
    answerLate: () => held.splice(0).forEach((answer) => answer()),
  }
  const found = (reply: object | undefined) =>
    reply ? { status: 200, reply } : { status: 404, reply: { error: { code: 'promo_review_not_found', message: '' } } }

  async function create(body: { operation_key: string }) {
    const fault = server.faults.shift()
    // Refused before anything is written down, so `created` doesn't grow.
    if (fault === 'refused') return { status: 422, reply: { error: { code: 'creation_points_required', message: '' } } }
    // The same operation key gives the same production. A new one is numbered by the size before
    // it is added, so the first is `creation-0`.
    const known = created.get(body.operation_key) ?? creation({ id: `creation-${created.size}` })
    created.set(body.operation_key, known)
    // Thrown only after the production was stored: the server has it, but the caller sees a failed
    // connection.
    if (fault === 'lost') throw new TypeError('Failed to fetch')
    if (fault === 'late') await new Promise<void>((answer) => held.push(answer))
    return { status: 200, reply: known }
  }

  async function answer(method: string, path: string, body: { operation_key: string }) {
    if (path.includes('/points-policy')) {
      return { status: 200, reply: { points_policy: 'per-stage-v1', initial_points: server.initialPoints } }
    }
    if (path.includes('/points/balance')) {
      // The amount is read before the wait, so a late answer tells the balance from when it was
      // asked for.
      const { available, isBalanceLate } = server
      if (isBalanceLate) await new Promise<void>((answer) => held.push(answer))
      return { status: 200, reply: { data: { postedMinor: available, pendingMinor: 0, availableMinor: available } } }
    }
    if (method === 'POST') return create(body)
    const key = /by-operation\/(.+)$/.exec(path)?.[1]
    if (key) return found(created.get(key))
    const id = /promo-creations\/(.+)$/.exec(path)?.[1]
    const all = [...created.values()]
    // Without an id in the path, the whole list is given.
    return id ? found(all.find((one) => 'id' in one && one.id === id)) : { status: 200, reply: { items: all } }
  }

  // An error thrown in `answer` rejects this promise, as a broken connection does with the real
  // `fetch`.
  vi.stubGlobal('fetch', async (address: string, { method = 'GET', body }: RequestInit = {}) => {
    const sent = typeof body === 'string' ? JSON.parse(body) : {}
    const { status, reply } = await answer(method, address, sent)
    return new Response(JSON.stringify(reply), { status })
  })
  return server
}

function openFlow() {
  const core = createFlowCore()
  const { flow } = core
  const invalidate = vi.fn()
  const ignore = async (): Promise<void> => undefined
  // `start` is declared further down. The arrow function reads it only when called, so it mustn't
  // run before `createFlowStart` has returned.
  const points: FlowPointsPart = createFlowPoints({ core, flow, invalidate, start: (agreed) => start.start(agreed) })
  const production = createFlowProduction({
    core,
    flow,
    noteDenied: ignore,
    settled: vi.fn(),
    notePolicyChange: points.notePolicyChange,
    noteShortage: points.noteShortage,
  })
  const start: FlowStart = createFlowStart({
    core,
    flow,
    points,
    production,
    invalidate,
    readEntry: ignore,
    route: () => '',
    reset: core.clear,
    noteDenied: vi.fn(),
    returnToWork: vi.fn(),
    takeUp: vi.fn(),
  })
  core.open({ source: { workId: 'work', versionId: 'version', origin: 'mine' }, creationId: '', newCreationKey: '' })
  core.show()
  return { core, flow, points, start: start.start, resumeInterrupted: start.resumeInterrupted }
}

let server: ReturnType<typeof createServer>
// Storage is emptied first, so nothing that one test has kept reaches the next.
beforeEach(() => {
  storage.keys().forEach((key) => storage.remove(key))
  getConsumerSession().setSession({ accessToken: token('owner') })
  server = createServer()
})
afterEach(() => {
  getConsumerSession().clearSession({ notify: false })
  vi.unstubAllGlobals()
})

it('asks about the points before it begins, and begins with what was agreed', async () => {
  const { flow, points, start } = openFlow()
  await points.readPolicy()
  await start()
  expect(points.shown.confirmation).toEqual({ required: 1000, available: 5000 })
  // So far there is only the question; nothing was made on the server.
  expect(server.created.size).toBe(0)
  await points.confirmStart()
  expect(flow.production?.id).toBe('creation-0')
})

it('makes one production, though the answer was lost and somebody taps again', async () => {
  const { flow, points, start } = openFlow()
  // Only the first creation loses its answer, as each fault is used up by one request.
  server.faults = ['lost']
  await points.readPolicy()
  await start()
  await points.confirmStart()
  await start()
  expect(flow).toMatchObject({ pageError: '', production: { id: 'creation-0' } })
  // The second tap arrives at the production that was stored before the answer got lost.
  expect(server.created.size).toBe(1)
})

it('goes on by itself when the phone was locked while a production was being made', async () => {
  const { core, flow, points, start, resumeInterrupted } = openFlow()
  // Without initial points the creation begins with no question, so `confirmStart` isn't needed
  // here.
  server.initialPoints = null
  server.faults = ['late']
  await points.readPolicy()
  // Not awaited yet, because the answer is held back until `answerLate`.
  const entering = start()
  // The phone is locked only once the server has made the production, so the interruption falls
  // between the making and the answer.
  await vi.waitFor(() => expect(server.created.size).toBe(1))
  core.leave()
  points.hide()
  core.show()
  // Checked while the first answer is still out, so it is the interrupted start that is taken up.
  expect(resumeInterrupted()).toBe(true)
  server.answerLate()
  await entering
  await vi.waitFor(() => expect(flow.production?.id).toBe('creation-0'))
  expect(server.created.size).toBe(1)
})

it('asks one question about the points, however often somebody taps before it is there', async () => {
  const { points, start } = openFlow()
  server.isBalanceLate = true
  await points.readPolicy()
  const first = start()
  await vi.waitFor(() => expect(points.isAsking()).toBe(true))
  // A balance asked for from now on would be answered at once, so the missing question shows that
  // the second tap raised none.
  server.isBalanceLate = false
  await start()
  expect(points.shown.confirmation).toBeNull()
  server.answerLate()
  await first
  expect(points.shown.confirmation).toEqual({ required: 1000, available: 5000 })
})

it('finds the production of before, whatever a new one costs', async () => {
  // Put there directly, without a creation request, as a production from an earlier visit would
  // be.
  server.created.set('earlier', creation({ id: 'earlier' }))
  const { flow, points, start } = openFlow()
  await points.readPolicy()
  await start()
  expect(flow.production?.id).toBe('earlier')
  expect(points.shown.confirmation).toBeNull()
})

it('asks again when the points have gone meanwhile', async () => {
  const { flow, points, start } = openFlow()
  server.faults = ['refused']
  await points.readPolicy()
  await start()
  // Changed after the first question, which still showed 5000. The refusal then leads to a new
  // question with 400 instead of an error on the page.
  server.available = 400
  await points.confirmStart()
  expect(points.shown.confirmation).toEqual({ required: 1000, available: 400 })
  expect(flow.pageError).toBe('')
})
