/*
 * Runs the stories page against a test phone that records the requests sent and the pages opened.
 * Most tests begin with a task refused for want of points, buy them, and then vary what happens
 * before the page is seen again: late points, a closed app, a lost answer, a failed or slow list.
 * The request ids sent to the resume path show whether a retry was the same request. The last
 * tests cover a change of person and the tabs.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { nextTick } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { notifyPointsArrived } from '@/features/wallet/points-arrived'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { signInAs } from '../../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { InboxGeneration } from '../inbox/story-inbox-records'
import { getStoryInboxStore } from '../inbox/story-inbox-store'
import { useMyStoriesPage } from './use-my-stories-page'

let teller: CreationPhone

beforeEach(async () => {
  teller = await openCreationPhone()
  // Starting with no points is what makes the first attempt to go on be refused.
  await teller.call('/dev/interviewer', { sampleStories: 3, points: 0, pace: 1 })
})
afterEach(() => {
  closePageSetups()
  teller.close()
})

async function open(query: Record<string, string> = {}) {
  const page = openPageSetup(useMyStoriesPage, query)
  // Gives the page back only once its list is filled, so that a test can look for the halted task
  // at once.
  await vi.waitFor(() => expect(page.result.items.value.length).toBeGreaterThan(3))
  return page
}
type OpenedPage = Awaited<ReturnType<typeof open>>

/**
 * Undefined once no task is left in the failed state, which the tests wait for as the sign that
 * work goes on.
 */
const haltedTask = ({ result }: OpenedPage): InboxGeneration | undefined =>
  result.items.value.find((item) => item.kind === 'generation' && item.creationTaskId && item.state === 'failed') as
    | InboxGeneration
    | undefined

/**
 * One id for each request, repeats included: the length counts attempts, and a Set of them counts
 * different requests.
 */
const resumeRequests = (): unknown[] =>
  teller.sent.flatMap(({ path, body }) => (path.endsWith('/resume') ? [body.requestId] : []))

/** Somebody taps on "继续" without points for it, and goes to buy some. */
async function buyPoints(page: OpenedPage): Promise<void> {
  const task = haltedTask(page)
  if (!task) throw new Error('No task waits for points')
  await page.result.resume.resume(task)
  expect(page.result.resume.missing.value?.shortfall).toMatchObject({ requiredPoints: 300, availablePoints: 0 })
  page.result.resume.buyPoints()
  await vi.waitFor(() => expect(teller.opened.at(-1)).toMatch(/points-buy\?continuationId=./))
  // Hiding ends the visit. The next show starts another, and only then is a paid task due to be
  // tried again.
  page.hide()
  await teller.call('/dev/interviewer', { points: 300 })
}

it('goes on with a story by itself after points were bought, with the request that was refused', async () => {
  const page = await open()
  await buyPoints(page)
  page.show()
  await vi.waitFor(() => expect(haltedTask(page)).toBeUndefined())
  // The refused attempt and the paid one share an id, because buyPoints saved it and requestIdOf
  // finds it again.
  expect(new Set(resumeRequests()).size).toBe(1)
  const sentBefore = resumeRequests().length
  page.hide()
  page.show()
  await vi.waitFor(() => expect(page.result.phase.value).toBe('ready'))
  // Success removed the saved continuation, so another visit finds nothing paid for and sends
  // nothing.
  expect(resumeRequests()).toHaveLength(sentBefore)
})

it('does so, too, when the points come only after its teller is back', async () => {
  const page = await open()
  await buyPoints(page)
  // Takes the points back, so that the attempt made on return is refused as well and the question
  // about points is open again.
  await teller.call('/dev/interviewer', { points: 0 })
  page.show()
  await vi.waitFor(() => expect(page.result.resume.missing.value).toBeDefined())
  await teller.call('/dev/interviewer', { points: 300 })
  // Makes a resume due within the same visit, without another show.
  notifyPointsArrived()
  await vi.waitFor(() => expect(haltedTask(page)).toBeUndefined())
  expect([page.result.resume.missing.value, new Set(resumeRequests()).size]).toEqual([undefined, 1])
})

it('does so, too, when the app was closed meanwhile and the answer is lost', async () => {
  await buyPoints(await open())
  // Drops the ids that the page held in memory. The next page is opened without a continuationId,
  // so the id can only come from storage.
  closePageSetups()
  // The first attempt gets no answer. Work must still go on, and whatever is sent again must carry
  // the same id.
  await teller.call('/dev/faults', { path: '/api/v1/creation/creation-tasks/*', does: 'drop-answer', times: 1 })
  const page = await open()
  await vi.waitFor(() => expect(haltedTask(page)).toBeUndefined())
  expect(new Set(resumeRequests()).size).toBe(1)
})

it('does so, too, when the list can be read only later', async () => {
  await buyPoints(await open())
  closePageSetups()
  await teller.call('/dev/faults', { path: '/api/v1/creation/story-inbox', does: 'refuse', status: 503, times: 1 })
  // Not through open(), which would wait for a list that is refused here.
  const page = openPageSetup(useMyStoriesPage)
  await vi.waitFor(() => expect(page.result.phase.value).toBe('failed'))
  // The resume is still due, since it is used up only when the list is fresh. This news of the
  // list sets it off.
  await getStoryInboxStore().refresh({ preserveHistory: true })
  await vi.waitFor(() => expect(haltedTask(page)).toBeUndefined())
})

it('does so, too, when the list takes longer than the next question for it', async () => {
  await buyPoints(await open())
  closePageSetups()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Registered before anything can fail, so that later tests get real timers in any case.
  onTestFinished(() => void vi.useRealTimers())
  const path = '/api/v1/creation/story-inbox'
  await teller.call('/dev/faults', { path, does: 'answer-late', delayMs: 200, times: 1 })
  const page = openPageSetup(useMyStoriesPage)
  await vi.waitFor(() => expect(teller.sent.at(-1)?.path).toBe(path))
  // Goes far beyond the 200 ms by which the first answer is late.
  await vi.advanceTimersByTimeAsync(6000)
  await vi.waitFor(() => expect(page.result.items.value.length).toBeGreaterThan(3))
  await vi.waitFor(() => expect(haltedTask(page)).toBeUndefined())
})

it('lets a task go on once, also when its card is older than its answer', async () => {
  const page = await open()
  await teller.call('/dev/interviewer', { points: 300 })
  const task = haltedTask(page)
  if (!task) throw new Error('No task waits for points')
  await page.result.resume.resume(task)
  // The same old card again: canResume still holds on it, and its task and revision are unchanged,
  // so the id kept for that pair is sent a second time.
  await page.result.resume.resume(task)
  expect(resumeRequests()).toHaveLength(2)
  expect(new Set(resumeRequests()).size).toBe(1)
})

it('keeps the stories and the missing points of one person from the next', async () => {
  const page = await open()
  const task = haltedTask(page)
  if (task) await page.result.resume.resume(task)
  expect(page.result.resume.missing.value).toBeDefined()
  signInAs('somebody-else')
  getAccountState().login('somebody-else')
  // The watcher on account and session runs after this tick, and it is what forgets the missing
  // points.
  await nextTick()
  const { resume, items, phase } = page.result
  expect([resume.missing.value, items.value, phase.value]).toEqual([undefined, [], 'loading'])
})

it('follows the news of the stories only while somebody looks at them', async () => {
  const page = await open()
  const asked = () => teller.sent.filter(({ path }) => path.includes('story-inbox')).length
  page.result.setTab('promos')
  // Counted after the change of tab, so that earlier requests for the list don't matter.
  const before = asked()
  page.hide()
  page.show()
  // On the videos tab a list that is there already is enough for their covers, so showing the page
  // again asks for nothing.
  expect([page.result.isActive.value, page.result.items.value.length > 3, asked() - before]).toEqual([true, true, 0])
  page.result.setTab('stories')
  await vi.waitFor(() => expect(asked()).toBeGreaterThan(before))
})
