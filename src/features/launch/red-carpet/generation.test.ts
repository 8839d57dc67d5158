// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openRedCarpet } from '../../../../tests/support/red-carpet-service'
import { createRedCarpetGenerationController } from './generation'
import type { RedCarpetGenerationOptions, RedCarpetPhotoPick } from './generation-state'
import { redCarpetClient } from './red-carpet-client'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: Date.parse('2026-12-24T12:00:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const PHOTO: RedCarpetPhotoPick = {
  kind: 'selected',
  source: 'album',
  filePath: 'blob:photo',
  width: 800,
  height: 1000,
  sizeBytes: 6,
  format: 'jpeg',
}

/**
 * Options in `more` hold for each controller opened here; those given to `enter` come last and win
 * for that one alone.
 */
async function openCarpet(more: Partial<RedCarpetGenerationOptions> = {}) {
  const lost = new Set<string>()
  const order = { answersAfterMs: 0 }
  const service = await openRedCarpet(async (path, send) => {
    // The service acts before the delay and before the loss, so a lost order still leaves a job
    // behind.
    const answer = await send()
    if (path.endsWith('/jobs') && order.answersAfterMs) {
      await new Promise((resolve) => setTimeout(resolve, order.answersAfterMs))
    }
    // Read after the delay, so an ending added while an order is out still loses its answer.
    if ([...lost].some((end) => path.endsWith(end))) throw new TypeError('lost')
    return answer
  })
  // Read anew at each `owner()` call; changing the name is how a test puts another person in front
  // of the same controller.
  const viewer = { name: 'chenmo' }
  const picker = { pick: async () => PHOTO, cancel: vi.fn<() => void>(), dispose: () => undefined }
  const enter = (others: Partial<RedCarpetGenerationOptions> = {}) =>
    createRedCarpetGenerationController({
      api: redCarpetClient,
      picker,
      key: randomUUID,
      context: () => service.context,
      owner: () => viewer.name,
      publish: () => undefined,
      ...more,
      ...others,
    })
  const controller = enter()
  /** Seconds go by, and all that was asked is answered. */
  const wait = async (seconds: number): Promise<void> => {
    await service.settle()
    // Goes second by second and settles in between, so that an answer can set the next poll's
    // timer before the clock moves on.
    for (let passed = 0; passed < seconds; passed += 1) {
      await vi.advanceTimersByTimeAsync(1000)
      await service.settle()
    }
  }
  // The order matters: `pick` does nothing until consent is given.
  const choose = async () => {
    await controller.loadCapability()
    controller.setConsent(true)
    await controller.pick('album')
  }
  return { ...service, lost, order, viewer, controller, enter, wait, choose }
}

it('looks for the photos whose order was not answered, and orders them once', async () => {
  const { controller, choose, wait, lost, sent } = await openCarpet()
  await choose()
  lost.add('/jobs')
  // The service now has the job, but the controller holds only the request key.
  await controller.start()
  expect(controller.getState()).toMatchObject({
    phase: 'unknown',
    message: '任务结果暂无法确认，请查看状态，勿重复提交',
  })
  // An unknown order still counts as under way, so this press does nothing.
  await controller.start()
  // The first poll comes after 2 seconds and, with no job to read, looks it up by the request key.
  await wait(2)
  expect(controller.getState()).toMatchObject({ phase: 'generating', message: '' })
  await wait(15)
  expect(controller.getState().phase).toBe('succeeded')
  expect(sent.filter((call) => call === 'POST jobs')).toHaveLength(1)
})

it.each(['lost', 'old'])('keeps finished photos when the answer to their order comes late and is %s', async (kind) => {
  const { controller, choose, wait, lost, order } = await openCarpet()
  await choose()
  // Later than the job needs to finish: it is done by second 19, and the answer to the order comes
  // at second 25.
  order.answersAfterMs = 25_000
  if (kind === 'lost') lost.add('/jobs')
  void controller.start()
  await wait(1)
  controller.setVisible(false)
  // Polling is stopped while an order is out. Coming back into view starts a refresh, which finds
  // the job by its key without waiting for the answer.
  controller.setVisible(true)
  await wait(18)
  expect(controller.getState().phase).toBe('succeeded')
  // That makes 26 seconds, just past the late answer. A lost one must not turn the phase to
  // `unknown`, and an old one must not take it back to an earlier phase.
  await wait(7)
  expect(controller.getState()).toMatchObject({ phase: 'succeeded', message: '' })
})

it('does not bring back photos that were put aside', async () => {
  // One fixed key lets the replaced `current` find the very job that the controller orders.
  const key = randomUUID()
  const current = async () => {
    const found = await redCarpetClient.lookup(key)
    // Before the order there is nothing to find. Told as "no job" and not as a failure, this
    // leaves the probe free and lets `start` go on.
    return found.ok ? found : { ok: true as const, data: null }
  }
  const api = { ...redCarpetClient, current }
  const { controller, choose, wait } = await openCarpet({ api, key: () => key })
  await choose()
  await controller.start()
  await wait(16)
  expect(controller.getState().phase).toBe('succeeded')
  await controller.reset()
  // The probe asks again because the state holds neither key nor job. It is handed the finished
  // job and must pass over it, as `reset` has put it aside.
  await controller.refresh()
  expect(controller.getState()).toMatchObject({ phase: 'idle', job: null })
})

it('takes new addresses for finished photos that are loaded anew', async () => {
  let isMoved = false
  const read: typeof redCarpetClient.read = async (jobId) => {
    const answer = await redCarpetClient.read(jobId)
    if (!answer.ok || !isMoved) return answer
    const outputs = answer.data.outputs.map((output) => ({ ...output, url: 'https://media.test/new' }))
    return { ok: true, data: { ...answer.data, outputs } }
  }
  const { controller, choose, wait } = await openCarpet({ api: { ...redCarpetClient, read } })
  await choose()
  await controller.start()
  await wait(16)
  isMoved = true
  // `poll` also reads a job in phase `succeeded`, and that is what brings the new addresses in.
  await controller.refresh()
  expect(controller.getState()).toMatchObject({
    phase: 'succeeded',
    job: { outputs: Array.from({ length: 3 }, () => ({ url: 'https://media.test/new' })) },
  })
})

it('lets somebody begin again whose order never arrived', async () => {
  const { controller, choose, lost, jobs } = await openCarpet()
  await choose()
  lost.add('/jobs')
  await controller.start()
  // Emptied at the service, so the lookup in `reset` finds no such job and nothing has to be
  // cancelled.
  jobs.length = 0
  expect(await controller.reset()).toBe(true)
  expect(controller.getState()).toMatchObject({ phase: 'idle', photo: null, capability: { enabled: true } })
})

it('follows a job that takes a while to stop, and tells it so once', async () => {
  const { controller, choose, wait, sent } = await openCarpet()
  await choose()
  await controller.start()
  await wait(12)
  expect(await controller.reset()).toBe(false)
  // The job has been told already, so this call only reads it, and the phase becomes `unknown`
  // while it still runs.
  expect(await controller.reset()).toBe(false)
  expect(controller.getState()).toMatchObject({ phase: 'unknown', message: '取消结果待确认，请查看状态' })
  // Each failed reset starts polling again, so the end is heard of without another press.
  await wait(6)
  expect(controller.getState().phase).toBe('cancelled')
  expect(await controller.reset()).toBe(true)
  expect(sent.filter((call) => call.endsWith('/cancel'))).toHaveLength(1)
})

// Three controllers share one service: one holds a photo, `other` orders a job, and `later`
// arrives with nothing chosen.
it('goes on with the job of an earlier visit, but never at the cost of a photo just chosen', async () => {
  const { controller, choose, enter, wait, jobs } = await openCarpet()
  await choose()
  const other = enter()
  await other.loadCapability()
  other.setConsent(true)
  await other.pick('album')
  await other.start()

  // Both calls are needed, because a visibility that is already set is ignored. The return runs a
  // refresh, and its probe finds the other job.
  controller.setVisible(false)
  controller.setVisible(true)
  await wait(1)
  expect(controller.getState()).toMatchObject({ phase: 'selected', message: '当前已有红毯生成任务，请稍后再试' })
  // A blocked probe is asked again on each press; the job still runs, so no second one is ordered.
  await controller.start()
  expect(jobs).toHaveLength(1)

  const later = enter()
  // With no photo to protect, the probe takes the job over and withdraws the consent, which was
  // never given here.
  await later.loadCapability()
  expect(later.getState()).toMatchObject({ phase: 'generating', photo: null, consent: false })
  await wait(16)
  expect(later.getState().phase).toBe('succeeded')
  // The other job has ended, so the same press now finds the way free and orders with the photo
  // kept all along.
  await controller.start()
  expect(controller.getState()).toMatchObject({ phase: 'generating', message: '' })
})

it('asks only while it is seen, and not for ever', async () => {
  const { controller, choose, wait, lost, sent } = await openCarpet({ maxPolls: 3 })
  await choose()
  await controller.start()
  controller.setVisible(false)
  const asked = sent.length
  await wait(5)
  expect(sent).toHaveLength(asked)
  lost.add('')
  controller.setVisible(true)
  // The question on return is not counted. Those at 2, 4 and 6 seconds are, and after the third
  // the limit of 3 is reached, well within 12.
  await wait(12)
  expect(controller.getState()).toMatchObject({
    phase: 'generating',
    pollingExhausted: true,
    message: '生成仍在处理中，可点击查看状态继续确认',
  })
  lost.clear()
  // Asking by hand starts the count anew, and by now the job has finished.
  await controller.refresh()
  expect(controller.getState()).toMatchObject({ phase: 'succeeded', pollingExhausted: false })
})

it('leaves nothing for the next person, and stops nothing in their name', async () => {
  const { controller, choose, viewer, sent, settle } = await openCarpet()
  await choose()
  const ordered = controller.start()
  // The owner changes while the order is out, so its answer belongs to somebody who is no longer
  // here.
  viewer.name = 'linwan'
  await ordered
  expect(controller.getState()).toMatchObject({ phase: 'idle', capability: null, photo: null, job: null })
  // The state is already empty, so `dispose` sees nothing under way and sends no cancel under the
  // new name.
  controller.dispose()
  await settle()
  expect(sent.some((call) => call.endsWith('/cancel'))).toBe(false)
})

it('stops the job of somebody who leaves, also one that was only just ordered', async () => {
  const { controller, choose, wait, sent } = await openCarpet()
  await choose()
  // Not awaited: the controller goes while the phase is still `submitting`. The cancel has to wait
  // for the order to bring the job's id.
  void controller.start()
  controller.dispose()
  await wait(1)
  expect(sent.filter((call) => call.endsWith('/cancel'))).toHaveLength(1)
})

it('takes no photo after the consent to it was withdrawn', async () => {
  const { controller } = await openCarpet()
  controller.setConsent(true)
  const picked = controller.pick('album')
  // Withdrawing during a pick ends that pick, so the photo that arrives afterwards is dropped.
  controller.setConsent(false)
  await picked
  expect(controller.getState()).toMatchObject({ phase: 'idle', photo: null, consent: false })
})
