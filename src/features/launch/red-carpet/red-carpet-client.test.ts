// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiResponse } from '@/api/request-client'
import { openRedCarpet } from '../../../../tests/support/red-carpet-service'
import { redCarpetClient } from './red-carpet-client'
import { decodeRedCarpetCapability, decodeRedCarpetJob } from './red-carpet-records'

const photo = { filePath: 'blob:photo', sizeBytes: 6 }
/**
 * A string goes out untouched, so a test can answer with something that isn't JSON.
 */
const reply = (status: number, body: object | string) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })

// Only Date is faked: advancing moves the clock, while promises and real timers run as usual.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-24T12:00:00Z') }))
// Gives back the clock, the globals and the spied methods, so that no test sees what another has
// replaced.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

// The same order sent twice gives equal answers, and `jobs` still holds one entry at the end: a
// repeated key starts nothing new. Another key is turned away while the first job runs.
it('makes one photo after the other, and finds them by the key they were ordered with', async () => {
  const { context, jobs } = await openRedCarpet()
  const order = { requestKey: 'request-1', photo, context }
  const first = await redCarpetClient.create(order)
  expect(first).toMatchObject({ ok: true, data: { status: 'running', stage: 'look', look: null } })
  expect(await redCarpetClient.create(order)).toEqual(first)
  expect(await redCarpetClient.create({ ...order, requestKey: 'request-2' })).toMatchObject({
    outcome: 'rejected',
    message: '已有红毯任务正在进行，请先确认原任务状态',
  })
  vi.advanceTimersByTime(9000)
  expect(await redCarpetClient.current()).toMatchObject({ data: { stage: 'front', outputs: [{ angle: 'left' }] } })
  // That makes 15 seconds. The finished job is no longer the current one, yet its key still finds
  // it.
  vi.advanceTimersByTime(6000)
  expect(await redCarpetClient.lookup('request-1')).toMatchObject({ data: { status: 'succeeded', stage: 'completed' } })
  expect(await redCarpetClient.current()).toEqual({ ok: true, data: null })
  expect(jobs).toHaveLength(1)
})

// The answer to a cancel can be a job that still runs: at 12 seconds the right side is being made,
// and only at 15 does a read say cancelled. A caller has to read on after cancelling.
it('stops the last photo three seconds late', async () => {
  await openRedCarpet()
  const created = await redCarpetClient.create({ requestKey: 'request-1', photo })
  const jobId = created.ok ? created.data.jobId : ''
  vi.advanceTimersByTime(12_000)
  expect(await redCarpetClient.cancel(jobId)).toMatchObject({ data: { status: 'running', stage: 'right' } })
  vi.advanceTimersByTime(3000)
  expect(await redCarpetClient.read(jobId)).toMatchObject({ data: { status: 'cancelled', stage: 'right' } })
})

// Each row breaks one rule of an order: "short" has 5 characters where 8 are needed, 8,388,609 is
// one byte over the limit, and an empty ticketId makes the context incomplete.
it.each([
  ['a short key', { requestKey: 'short' }],
  ['a large photo', { photo: { ...photo, sizeBytes: 8_388_609 } }],
  ['half a ticket', { context: { premiereId: 'p1', ticketId: '' } }],
])('sends nothing for %s', async (_, wrong) => {
  const { sent } = await openRedCarpet()
  expect(await redCarpetClient.create({ requestKey: 'request-1', photo, ...wrong })).toMatchObject({
    outcome: 'rejected',
    status: 422,
  })
  // Proves that the 422 comes from the client itself.
  expect(sent).toEqual([])
})

// The daily limit is a clear no in spite of its 429. The 403 has no code, so its message follows
// the status. The last two can't be read as a job or an error, and even the 200 stays unknown
// because a job may have been started.
it.each([
  [429, { error: { code: 'red_carpet_daily_limit' } }, 'rejected', '今天的红毯生成次数已用完，请明天再来'],
  [503, { error: { code: 'red_carpet_disabled' } }, 'unknown', '红毯 AI 正在升级中，请稍后再来'],
  [403, { error: {} }, 'rejected', '当前账号无权使用本次红毯任务'],
  [500, '<html>', 'unknown', '任务结果暂无法确认，请查看状态，勿重复提交'],
  [200, { data: {} }, 'unknown', '任务结果暂无法确认，请查看状态，勿重复提交'],
])('tells what an upload answered with %i %o means', async (status, body, outcome, message) => {
  await openRedCarpet(async () => reply(status, body))
  expect(await redCarpetClient.create({ requestKey: 'request-1', photo })).toMatchObject({ outcome, message })
})

// With one refusal the second upload gets through; with two the result is unknown. Either way
// there are two uploads and one renewal, never a third try.
it.each([
  [1, { ok: true }],
  [2, { ok: false, outcome: 'unknown' }],
])('renews a token once: the first %i uploads are refused', async (refusals, expected) => {
  let left = refusals
  // The path is tested first, so only uploads use up a refusal. Once `left` has reached 0,
  // requests go on to the service.
  const { sent } = await openRedCarpet((path, send) =>
    path.endsWith('/jobs') && left-- > 0 ? Promise.resolve(reply(401, { error: { code: 'unauthorized' } })) : send(),
  )
  const renew = vi.spyOn(getConsumerApiClient(), 'request').mockResolvedValue({} as ApiResponse)
  expect(await redCarpetClient.create({ requestKey: 'request-1', photo })).toMatchObject(expected)
  expect(sent).toEqual(['POST jobs', 'POST jobs'])
  expect(renew).toHaveBeenCalledTimes(1)
})

// The sign-in happens after the service has answered but before the client gets the answer. Both
// ways of sending, the plain request and the upload, have to drop it.
it("shows nobody somebody else's photos", async () => {
  const { signIn } = await openRedCarpet(async (_, send) => {
    const answer = await send()
    signIn('linwan')
    return answer
  })
  const failure = { ok: false, outcome: 'unknown' }
  expect(await redCarpetClient.current()).toMatchObject(failure)
  expect(await redCarpetClient.create({ requestKey: 'request-1', photo })).toMatchObject(failure)
})

const picture = (angle: string, url = '/a.svg') => ({ mediaId: angle, url, angle })
/**
 * Valid as it stands, so each row below fails only through what it changes.
 */
const job = {
  jobId: 'j1',
  status: 'succeeded',
  stage: 'completed',
  look: null,
  payer: 'platform',
  outputs: ['left', 'front', 'right'].map((angle) => picture(angle)),
  failureMessage: null,
  errorCode: null,
}

// The rows that set `running` switch off the rule for succeeded jobs. What gets refused is then
// the doubled side or the address itself.
it.each([
  ['two photos at its end', { outputs: job.outputs.slice(1) }],
  ['an end in the middle', { stage: 'right' }],
  ['one side twice', { status: 'running', outputs: [picture('left'), picture('left')] }],
  ["another server's address", { status: 'running', outputs: [picture('left', '//elsewhere/a.svg')] }],
  ['no word on its failure', { failureMessage: undefined }],
])('refuses a job with %s', (_, wrong) => {
  expect(decodeRedCarpetJob(job)).toEqual(job)
  expect(() => decodeRedCarpetJob({ ...job, ...wrong })).toThrow(/Invalid/)
})

// 0 is below the minimum, 1.5 is no whole number and 8,388,609 is one above the maximum. The same
// record with 1 passes, so nothing else in it is at fault.
it.each([0, 1.5, 8_388_609])('refuses a service that takes %d bytes', (maxInputBytes) => {
  const capability = { enabled: true, payer: 'platform', consentVersion: 'red-carpet-v1', diagnosticsAllowed: false }
  expect(decodeRedCarpetCapability({ ...capability, maxInputBytes: 1 })).toMatchObject({ maxInputBytes: 1 })
  expect(() => decodeRedCarpetCapability({ ...capability, maxInputBytes })).toThrow(/Invalid/)
})
