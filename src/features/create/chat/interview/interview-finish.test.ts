/*
 * Tests how a typed reply ends an interview, and how the two composables that ask the server about
 * that end behave over time. The API client's request is replaced, so each test decides with
 * onRead and onCommand what comes back. Timers are fake and move when a test advances them, while
 * flushPromises lets answers arrive. The tests dispose what they open, as the shared scope is
 * never stopped.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { storage } from '@/platform/storage'
import { classifyInterviewFinishReply } from './classify-finish-reply'
import type { M2Handoff } from './m2-handoff'
import { useM1FinishIntent } from './use-m1-finish-intent'
import { useM2Handoff } from './use-m2-handoff'

/** What the server does when it is asked, and when it is told something. */
const onRead = vi.fn<() => Promise<unknown>>()
/**
 * Gets the parsed body of a POST, so that a test can compare the ids that were sent.
 */
const onCommand = vi.fn<(command: { clientRequestId: string }) => Promise<unknown>>()

const asked = { status: 'awaiting_confirmation', questionId: 'q1' } as const
// The latest message id matters only while a question awaits its answer, so the other rows leave
// it empty. The last row has 讲到这里 inside a longer sentence, which must stay a word to the
// interviewer.
it.each<[string, Partial<M2Handoff>, string, string | undefined]>([
  ['好的！', asked, 'q1', 'finish_and_organize'],
  ['好的！', asked, 'a newer row', undefined],
  ['先结束采访。', asked, 'q1', 'finish'],
  ['继续讲述', asked, 'q1', 'continue'],
  ['继续讲述', { status: 'preparing' }, '', 'cancel'],
  ['开始整理', { status: 'preparing' }, '', undefined],
  ['开始整理', { status: 'ready_to_start' }, '', 'start'],
  ['我觉得今天就讲到这里吧', { status: 'interview' }, '', 'ask'],
  ['我想讲的故事就这些，结束采访', { status: 'interview' }, '', 'ask'],
  ['外婆讲到这里就哭了', { status: 'interview' }, '', undefined],
])('takes "%s" with %j', (text, handoff, latest, action) => {
  const state = { status: 'interview', ...handoff } as M2Handoff
  expect(classifyInterviewFinishReply(text, state, latest)?.action).toBe(action)
})

const refusal = (status: number) => new ApiClientError('unknown_error', 'refused', { status })
/**
 * Detached, so it belongs to no component and lives across the tests.
 */
const scope = effectScope(true)
const chat = { ownerId: 'u1', chatId: 'c1', m2Available: true }

beforeEach(() => {
  // Must come before a composable is opened, or its timers would be real ones.
  vi.useFakeTimers()
  onRead.mockReset()
  onCommand.mockReset()
  // Whatever isn't a POST counts as a read. A rejection passes through to the caller like a failed
  // request.
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (_, { method, body } = {}) => {
    const data = await (method === 'POST' ? onCommand(JSON.parse(String(body))) : onRead())
    return { data, status: 200, requestId: 'r', headers: new Headers() }
  })
})
afterEach(() => {
  vi.useRealTimers()
  // An export that was asked for leaves a note under its owner and chat, which a later test would
  // find, since the tests share u1 and c1.
  storage.keys().forEach(storage.remove)
})

it('gives a command whose answer was lost again under its own id', async () => {
  onRead.mockResolvedValue({ m2: asked })
  const handoff = scope.run(() => useM2Handoff(() => chat))!
  await flushPromises()
  // The 503 stands for an answer that was lost, when nobody can tell whether the command was
  // carried out. The test acts once, so the second sending has to come from the composable.
  onCommand.mockRejectedValueOnce(refusal(503)).mockResolvedValue({ m2: { status: 'organizing', projectId: 'p' } })
  await handoff.act({ action: 'finish_and_organize', questionId: 'q1', text: '好' })
  await flushPromises()
  expect(handoff.state.value?.status).toBe('organizing')
  const ids = onCommand.mock.calls.map(([{ clientRequestId }]) => clientRequestId)
  expect(ids).toHaveLength(2)
  expect(new Set(ids).size).toBe(1)
  handoff.dispose()
})

it('asks less often when it takes long, and forgets the chat that was left', async () => {
  onRead.mockResolvedValue({ m2: { status: 'preparing' } })
  const context = shallowRef<typeof chat | null>(chat)
  const handoff = scope.run(() => useM2Handoff(() => context.value))!
  // A little over two minutes of preparing is enough to count as timed out.
  await vi.advanceTimersByTimeAsync(122_000)
  expect(handoff.timedOut.value).toBe(true)
  const before = onRead.mock.calls.length
  await vi.advanceTimersByTimeAsync(20_000)
  // After that, twenty seconds bring just two more reads, but the asking doesn't stop.
  expect(onRead.mock.calls.length - before).toBe(2)
  context.value = null
  await flushPromises()
  expect(handoff.state.value).toBeNull()
  handoff.dispose()
})

it('keeps asking after one bad answer, for as long as the server is preparing', async () => {
  onRead.mockResolvedValue({ m2: { status: 'preparing' } })
  // The getter gives a new object each time, which must not look like another chat.
  const handoff = scope.run(() => useM2Handoff(() => ({ ownerId: 'u1', chatId: 'c1' })))!
  await flushPromises()
  onRead.mockRejectedValueOnce(refusal(503)).mockResolvedValue({ m2: { status: 'ready_to_start' } })
  // Four seconds have to hold both the failed read and the good one after it.
  await vi.advanceTimersByTimeAsync(4000)
  expect(handoff.state.value?.status).toBe('ready_to_start')
  handoff.dispose()
})

it('says that there is no handoff, and that one can only not be read', async () => {
  onRead.mockRejectedValue(refusal(404))
  const readWith = async (m2Available: boolean) => {
    const handoff = scope.run(() => useM2Handoff(() => ({ ...chat, m2Available })))!
    await flushPromises()
    handoff.dispose()
    return [handoff.unsupported.value, handoff.readFailed.value]
  }
  // The same 404 is read in two ways: without m2Available there is no handoff to be had, with it
  // the handoff merely couldn't be read.
  expect(await readWith(false)).toEqual([true, false])
  expect(await readWith(true)).toEqual([false, true])
})

it('goes on with an export after a restart, and hands it over', async () => {
  const m1Export = {
    exportId: 'x1',
    fileName: 'm1-events-x1.json',
    sha256: 'a'.repeat(64),
    bytes: 10,
    captureCutoff: 3,
  }
  onRead.mockResolvedValue({ m1Finish: null })
  // Still running, so the intent isn't cleared and outlives the dispose below, as it would a
  // restart.
  onCommand.mockResolvedValue({ m1Finish: { jobId: 'j1', status: 'running' } })
  const onExport = vi.fn()
  const open = () => scope.run(() => useM1FinishIntent(() => chat, onExport))!
  const first = open()
  await flushPromises()
  expect(await first.start()).toBe(true)
  first.dispose()

  onRead.mockResolvedValue({ m1Finish: { jobId: 'j1', status: 'ready', m1Export } })
  const again = open()
  // Looked at before any promise settles: the stored note alone must set it.
  expect(again.requested.value).toBe(true)
  await flushPromises()
  // The server already has the job, so the second visit reads it and doesn't post again.
  expect(onCommand).toHaveBeenCalledTimes(1)
  expect(onExport).toHaveBeenCalledWith(m1Export)
  expect(again.working.value).toBe(false)
  again.dispose()
})
