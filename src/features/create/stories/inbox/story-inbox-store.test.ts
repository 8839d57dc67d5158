/*
 * Drives the store through the real createStoryInboxApi over a scripted `request`, so paths,
 * headers, bodies and decoding are tested along with it. openInbox hands out the script and the
 * session as live objects: a test changes them between calls, and the next call sees the change.
 * Storage is cleared before each test but shared within one, so a second openInbox behaves like
 * the app started again. Where order matters, `later` holds an answer back until the test has done
 * something else.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { ApiRequestOptions } from '@/api/request-client'
import { failed, inboxOf, storyOf, taskOf } from '../../../../../tests/support/story-inbox'
import { inboxItemKey } from './inbox-items'
import type { StoryInboxSnapshot } from './story-inbox-records'
import { createStoryInboxApi } from './story-inbox-api'
import { createStoryInboxStore } from './story-inbox-store'

/**
 * An Error is an object too and gets thrown; a promise delays the answer.
 */
type Answer = object | Promise<object>

const INBOX = 'GET /creation/story-inbox'
const confirmation = { assetId: 'a1', state: 'confirmed', metadataRevision: 2, releaseId: 'r1' }
/**
 * Leaves open whether the server has acted, unlike a refusal with its 422, which settles the
 * matter. Several tests turn on this difference.
 */
const lost = new ApiClientError('network_error', 'lost')
const refusal = (serverCode: string) => new ApiClientError('validation_error', serverCode, { serverCode, status: 422 })

/** A server that answers each call with the next of its answers; the last one stays. */
function openInbox(answers: Record<string, Answer[]> = {}) {
  const sent: Array<{ call: string; options: ApiRequestOptions }> = []
  const session = { accountId: 'lin' as string | null, generation: 1 }
  async function request(path: string, options: ApiRequestOptions = {}) {
    // Shortens the path to what the scripts use: "/api/v1/creation/story-inbox?limit=20&cursor=p2"
    // becomes "/creation/story-inbox?cursor=p2". With the limit alone a bare "?" is left over,
    // which the last step removes.
    const call = `${options.method ?? 'GET'} ${path
      .replace('/api/v1', '')
      .replace(/\?limit=20&?/, '?')
      .replace(/\?$/, '')}`
    // Noted before the answer is awaited, so `count` includes requests that are still under way.
    sent.push({ call, options })
    const [answer, ...rest] = answers[call] ?? [inboxOf()]
    // The answer is used up before it is awaited, so two overlapping calls get two different ones.
    // A script's last answer isn't removed and serves the calls after it.
    if (rest.length > 0) answers[call] = rest
    const data = await answer
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: 'r', headers: new Headers() }
  }
  // The store gets a copy of the session each time. Were it the object itself, a change made by a
  // test would also alter what the store remembers, and a switch of accounts couldn't be noticed.
  const store = createStoryInboxStore({ api: createStoryInboxApi({ request }), session: () => ({ ...session }) })
  const count = (call: string): number => sent.filter((one) => one.call === call).length
  const keys = (): string[] => keysOf(store.getState().snapshot)
  return { store, session, answers, sent, count, keys }
}

/**
 * Active tasks come first, then items, as in "creation:t1" and "story:a1". Attention tasks are not
 * listed.
 */
const keysOf = (snapshot: StoryInboxSnapshot | null): string[] =>
  [...(snapshot?.activeTasks ?? []), ...(snapshot?.items ?? [])].map(inboxItemKey)

/** An answer that comes when the test says so. */
function later() {
  let give = (_answer: object): void => undefined
  // The executor runs at once, so `give` is the real resolver before `later` returns.
  const answer = new Promise<object>((resolve) => (give = resolve))
  return { answer, give: (value: object) => give(value) }
}

beforeEach(() => window.localStorage.clear())

it('asks for two pages at a time what it asks for one, five seconds after the last answer', async () => {
  vi.useFakeTimers()
  const { store, count } = openInbox()
  store.startObserving()
  // The second observer must not start a second round of requests: one has gone out after 4999 ms,
  // and the next goes out at 5000.
  store.startObserving()
  await vi.advanceTimersByTimeAsync(4999)
  expect(count(INBOX)).toBe(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(count(INBOX)).toBe(2)
  // One observer is left, so the requests go on; the stop after the next one ends them.
  store.stopObserving()
  await vi.advanceTimersByTimeAsync(5000)
  expect(count(INBOX)).toBe(3)
  store.stopObserving()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(count(INBOX)).toBe(3)
  vi.useRealTimers()
})

it.each([
  ['somebody has asked again, and was answered', 'lin'],
  ['somebody has signed in', null],
])('looks as often as ever once %s', async (_name, accountId) => {
  vi.useFakeTimers()
  const { store, session, answers, count } = openInbox({ [INBOX]: [lost] })
  Object.assign(session, { accountId })
  store.startObserving()
  // Long enough for a slower pace to set in while requests fail or nobody is signed in.
  await vi.advanceTimersByTimeAsync(20 * 60_000)
  answers[INBOX] = [inboxOf()]
  Object.assign(session, { accountId: 'lin' })
  await store.refresh()
  const before = count(INBOX)
  await vi.advanceTimersByTimeAsync(10_000)
  // Two requests within ten seconds are the five-second pace again. The refresh itself is already
  // counted in `before`.
  expect(count(INBOX) - before).toBe(2)
  store.stopObserving()
  vi.useRealTimers()
})

it('shows and keeps nothing of somebody who is no longer signed in', async () => {
  const { answer, give } = later()
  const { store, session } = openInbox({ [INBOX]: [answer] })
  const refreshing = store.refresh()
  // The request of lin is still under way when the account changes. Its answer must reach neither
  // the state nor the storage, whichever account it would be filed under.
  Object.assign(session, { accountId: 'chen', generation: 2 })
  give(inboxOf({ items: [storyOf('a1')] }))
  expect(await refreshing).toMatchObject({ code: 'stale_session' })
  expect(store.getState()).toMatchObject({ status: 'idle', accountId: 'chen', snapshot: null })
  expect(Object.keys(window.localStorage)).toEqual([])
  Object.assign(session, { accountId: null, generation: 3 })
  expect(await store.refresh()).toMatchObject({ kind: 'unauthenticated' })
  expect(store.getState().status).toBe('unauthenticated')
})

it('shows the last list at once, and keeps it when the server can not be reached', async () => {
  const page = inboxOf({ items: [storyOf('a1')] })
  // This store is used just to leave a list in storage, which the next one finds.
  await openInbox({ [INBOX]: [page] }).store.refresh()
  const { store, keys } = openInbox({ [INBOX]: [lost] })
  const seen: string[] = []
  store.subscribe(({ status, snapshot }) => seen.push([status, ...keysOf(snapshot)].join(' ')))
  await store.refresh()
  // The stored list counts as ready before the server has answered. The failure then changes the
  // status and leaves the list standing.
  expect(seen).toEqual(['idle', 'loading', 'ready story:a1', 'unknown story:a1'])
  expect(store.getState().error).toMatchObject({ message: '故事状态暂不可用' })
  expect(keys()).toEqual(['story:a1'])
})

it.each(['before', 'while'])('keeps a later page that comes %s the first one is asked for again', async (moment) => {
  const first = inboxOf({ items: [storyOf('a2')], nextCursor: 'p2' })
  const { answer, give } = later()
  const more = `${INBOX}?cursor=p2`
  const { store, keys, answers } = openInbox({ [INBOX]: [first], [more]: [inboxOf({ items: [storyOf('a1')] })] })
  await store.refresh()
  // From here on the first page is held back, so that the later page can arrive while it is being
  // asked for.
  answers[INBOX] = [answer]
  if (moment === 'before') await store.loadMore()
  const polling = store.refresh({ preserveHistory: true })
  if (moment === 'while') await store.loadMore()
  give(first)
  await polling
  expect(keys()).toEqual(['story:a2', 'story:a1'])
  answers[INBOX] = [first]
  // This refresh isn't told to preserve the history, and still must not shrink the list to its
  // first page.
  await store.refresh()
  expect(keys()).toEqual(['story:a2', 'story:a1'])
})

it('still reaches older stories when the server has forgotten where the list ended', async () => {
  const { store, keys, answers } = openInbox({
    [INBOX]: [inboxOf({ items: [storyOf('a2')], nextCursor: 'old' })],
    [`${INBOX}?cursor=old`]: [new ApiClientError('unknown_error', 'gone', { status: 410 })],
    [`${INBOX}?cursor=p2`]: [inboxOf({ items: [storyOf('a1')] })],
  })
  await store.refresh()
  answers[INBOX] = [inboxOf({ items: [storyOf('a2')], nextCursor: 'p2' })]
  // The old cursor is answered with a 410. To go on, the store has to read the first page again,
  // take the cursor p2 from it and ask for that page, and no error may be left behind.
  await store.loadMore()
  expect([keys(), store.getState().error]).toEqual([['story:a2', 'story:a1'], null])
  await store.refresh({ preserveHistory: true })
  expect(keys()).toEqual(['story:a2', 'story:a1'])
})

it('reads all pages again after a change, also when it is time to look at the first one', async () => {
  const [first, more] = [inboxOf({ items: [storyOf('a2')], nextCursor: 'p2' }), `${INBOX}?cursor=p2`]
  const { store, answers } = openInbox({ [INBOX]: [first], [more]: [inboxOf({ items: [storyOf('a1')] })] })
  await store.refresh()
  await store.loadMore()
  answers[INBOX] = [{ ...first, activeTasks: [taskOf('t1')] }]
  // The second page fails once and then brings the new title.
  answers[more] = [lost, inboxOf({ items: [storyOf('a1', { title: '新名' })] })]
  await store.refresh()
  // On its own such a refresh is about the first page. As the full reading before it broke off at
  // the second, it has to catch up on that too, or a1 would keep its old title.
  await store.refresh({ preserveHistory: true })
  const { items, activeTasks } = store.getState().snapshot ?? inboxOf()
  expect(items).toMatchObject([{ assetId: 'a2' }, { assetId: 'a1', title: '新名' }])
  expect(activeTasks).toMatchObject([{ creationTaskId: 't1' }])
})

it('gives the newest list to everybody who waits, and asks anew after a story was renamed', async () => {
  const [first, second] = [later(), later()]
  const { store, count } = openInbox({
    [INBOX]: [first.answer, second.answer],
    'PATCH /novels/a1/story-info': [confirmation],
  })
  // Both wait for the same request, as the count of 1 shows.
  const waiting = [store.refresh(), store.refresh({ preserveHistory: true })]
  await vi.waitFor(() => expect(count(INBOX)).toBe(1))
  const values = { title: '红伞', authorName: '', tags: [], intro: '' }
  // The list under way was asked for before the change and may still hold the old title. Its
  // answer therefore must not settle the two waiting calls; a second request has to.
  await store.saveInfo({ assetId: 'a1', expectedRevision: 1, values })
  first.give(inboxOf({ items: [storyOf('a1', { title: '旧名' })] }))
  second.give(inboxOf({ items: [storyOf('a1', values)] }))
  for (const result of await Promise.all(waiting)) {
    expect(result).toMatchObject({ ok: true, data: { items: [{ title: '红伞' }] } })
  }
  // One request from before the change and one from after it: neither those who wait nor saveInfo
  // may add another.
  expect(count(INBOX)).toBe(2)
})

it('looks whether a story was renamed when the answer about that was lost', async () => {
  const { store, keys } = openInbox({
    [INBOX]: [inboxOf({ items: [storyOf('a1')] })],
    'PATCH /novels/a1/story-info': [lost],
  })
  const values = { title: '红伞', authorName: '', tags: [], intro: '' }
  expect(await store.saveInfo({ assetId: 'a1', expectedRevision: 1, values })).toMatchObject({ ok: false })
  // Nobody calls refresh in this test, so the list can only come from the store looking by itself
  // after the lost answer.
  await vi.waitFor(() => expect(keys()).toEqual(['story:a1']))
})

it('holds on to a task that was just begun, until its story is there', async () => {
  const { answer, give } = later()
  const { store, keys, answers } = openInbox({ [INBOX]: [answer] })
  const refreshing = store.refresh()
  expect(await store.acceptCreationTask(taskOf('t1', { revision: 2 }), { accountId: 'lin', generation: 1 })).toBe(true)
  // This list was asked for before the task was accepted and doesn't know it. Taking it as it is
  // would make the new task vanish.
  give(inboxOf())
  expect(await refreshing).toMatchObject({ data: { activeTasks: [{ creationTaskId: 't1' }] } })
  answers[INBOX] = [inboxOf()]
  await store.refresh()
  expect(keys()).toEqual(['creation:t1'])
  // Without the raised revision, the task can't replace the one already held at revision 2.
  expect(await store.acceptCreationTask(taskOf('t1'))).toBe(false)
  // Generation 0 is not that of the current session, which is 1, so the task is turned away.
  expect(await store.acceptCreationTask(taskOf('t2'), { generation: 0 })).toBe(false)
  answers[INBOX] = [inboxOf({ items: [storyOf('a1', { creationTaskId: 't1' })] })]
  await store.refresh()
  // A story that names t1 as its task ends the waiting: the task leaves the active ones and its id
  // is kept as completed.
  expect(store.getState().snapshot).toMatchObject({ activeTasks: [], completedCreationTaskIds: ['t1'] })
  // Even a higher revision doesn't bring back a task whose story is there.
  expect(await store.acceptCreationTask(taskOf('t1', { revision: 9 }))).toBe(false)
})

it('is unread as long as there is something new that was not looked at', async () => {
  const { store, answers } = openInbox({ [INBOX]: [inboxOf({ items: [storyOf('a1')] })] })
  const unreadAfter = async (page: Partial<StoryInboxSnapshot>): Promise<boolean> => {
    answers[INBOX] = [inboxOf(page)]
    await store.refresh()
    return store.getState().unread
  }
  // The first list is where the count starts: a story that is already in it is not news.
  expect(await unreadAfter({ items: [storyOf('a1')] })).toBe(false)
  expect(await unreadAfter({ completionCursor: 'c1' })).toBe(true)
  expect(await store.acknowledge()).toBe(true)
  expect(await unreadAfter({ completionCursor: 'c1' })).toBe(false)
  const attentionTasks = [taskOf('t1', failed)]
  expect(await unreadAfter({ completionCursor: 'c1', attentionTasks })).toBe(true)
  await store.acknowledge()
  expect(await unreadAfter({ completionCursor: 'c1', attentionTasks })).toBe(false)
  // The same failed task with another revision is news again, so having seen it once isn't enough.
  expect(await unreadAfter({ attentionTasks: [taskOf('t1', { ...failed, revision: 2 })] })).toBe(true)
})

it('does not take for seen what the server has not told yet', async () => {
  await openInbox({ [INBOX]: [inboxOf({ completionCursor: 'c1' })] }).store.refresh()
  // This answer is never given, so the second store has nothing but the stored list to go by.
  const { answer } = later()
  const { store } = openInbox({ [INBOX]: [answer] })
  void store.refresh()
  await vi.waitFor(() => expect(store.getState().unread).toBe(true))
  // The stored list may raise the mark, but it can't be acknowledged before the server has
  // answered.
  expect(await store.acknowledge()).toBe(false)
})

const CONFIRMATION = '/novels/a1/confirmation'

it('finds out whether an adoption has arrived whose answer was lost', async () => {
  const unconfirmed = { ...confirmation, state: 'unconfirmed' }
  // The server is still at work when it is asked first.
  const { store, sent } = openInbox({
    [`POST ${CONFIRMATION}`]: [lost],
    [`GET ${CONFIRMATION}`]: [lost, unconfirmed, confirmation],
  })
  const adopt = (expectedDraftSequence: number) => store.confirm({ assetId: 'a1', expectedDraftSequence })
  expect(await adopt(3)).toMatchObject({ ok: false, outcomeUnknown: true })
  expect(await adopt(3)).toMatchObject({ ok: true, data: confirmation })
  expect(store.getState().confirmationByAsset.a1).toMatchObject(confirmation)
  await new Promise((resolve) => setTimeout(resolve, 2))
  await adopt(4)
  // Requests without a key, such as the GETs, drop out here.
  const keys = sent.flatMap(({ options }) => options.headers?.['Idempotency-Key'] ?? [])
  // Adopting the same draft again must reuse the key, so that the server can tell a repeat from a
  // second adoption. Draft 4 is another write and needs a key of its own.
  expect(keys[0]).toBe(keys[1])
  expect(keys[2]).not.toBe(keys[1])
})

it.each<[what: string, answer: Answer, times: number]>([
  ['may not have arrived', lost, 2],
  ['were refused', refusal('invalid_tags'), 1],
])('sends details that %s as often as it helps', async (_what, answer, times) => {
  const save = 'PATCH /novels/a1/story-info'
  // The second answer is a success, which a refused write must not reach, since sending the same
  // details again wouldn't help.
  const { store, count, sent } = openInbox({ [save]: [answer, confirmation] })
  const values = { title: '红伞', authorName: '', tags: [], intro: '' }
  const saved = await store.saveInfo({ assetId: 'a1', expectedRevision: 1, values, idempotencyKey: 'k1' })
  // `times` also says how it ends: two attempts mean success here, one means failure.
  expect([count(save), saved.ok]).toEqual([times, times === 2])
  // The repeat has to carry the caller's key as well, or the details could take effect twice.
  // Other calls are passed over.
  expect(sent.every(({ call, options }) => call !== save || options.headers?.['Idempotency-Key'] === 'k1')).toBe(true)
})

it('goes on with a task that has waited, also when the server says too late that it does', async () => {
  const waiting = taskOf('t1', { ...failed, revision: 4 })
  const running = taskOf('t1', { revision: 5 })
  const resume = 'POST /creation/creation-tasks/t1/resume'
  const { store, keys, sent } = openInbox({
    [INBOX]: [inboxOf({ attentionTasks: [waiting] }), inboxOf()],
    [resume]: [refusal('insufficient_available')],
    'GET /creation/creation-tasks/t1': [waiting, running],
  })
  await store.refresh()
  // This task isn't in the state that can go on, so the store answers by itself. The two requests
  // counted at the end belong to the calls after it.
  expect(await store.resumeCreationTask(taskOf('t1'), 'r1')).toMatchObject({
    message: '当前进度暂不能继续，请刷新后查看',
  })
  // After the refusal the task is looked up and still waits at revision 4, so the refusal stands.
  expect(await store.resumeCreationTask(waiting, 'r1')).toMatchObject({ message: '积分不足，补充积分后再继续' })
  // The server refuses again, but the task is now found running at revision 5: it did go on, and
  // the result is a success.
  expect(await store.resumeCreationTask(waiting, 'r1')).toMatchObject({ ok: true, data: { revision: 5 } })
  expect(keys()).toEqual(['creation:t1'])
  const body = JSON.stringify({ expectedRevision: 4, requestId: 'r1' })
  // Both attempts send revision 4 and r1, so the server can recognise the second as the same
  // request.
  expect(sent.filter(({ call }) => call === resume).map(({ options }) => options.body)).toEqual([body, body])
})
