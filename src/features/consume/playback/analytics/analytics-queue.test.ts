/*
 * Drives the queue with a fake clock and a send function that writes down each upload and its
 * time. openQueue takes the answer for the n-th upload, so a case can accept, refuse or hold the
 * request open, and pass moves the clock while letting the promises in between settle.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createAnalyticsQueue } from './analytics-queue'
import type { AnalyticsSnapshot } from './analytics-snapshot'
import type { UploadOutcome } from './send-analytics-snapshots'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const guest = { authenticated: false, isCurrent: () => true }
const user = { authenticated: true, isCurrent: () => true }
const snapshotOf = (session_id: string, sequence = 1) => ({ session_id, sequence }) as AnalyticsSnapshot

function openQueue(answer: (upload: number) => UploadOutcome | Promise<UploadOutcome> = () => 'sent') {
  const uploads: string[] = []
  const times: number[] = []
  const startedAt = Date.now()
  const queue = createAnalyticsQueue(async (snapshots, authenticated) => {
    const names = snapshots.map(({ session_id, sequence }) => `${session_id}.${sequence}`)
    uploads.push(`${authenticated ? 'user' : 'guest'}: ${names.join(' ')}`)
    times.push(Date.now() - startedAt)
    return answer(uploads.length)
  })
  return { ...queue, uploads, times }
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it('sends only the latest of each session, and never a user together with a guest', async () => {
  const { enqueue, uploads } = openQueue()
  enqueue(guest, snapshotOf('a', 1))
  enqueue(user, snapshotOf('b', 1))
  enqueue(guest, snapshotOf('a', 3))
  // Arrives after sequence 3 and is ignored; session a still keeps the place that its first
  // snapshot gave it.
  enqueue(guest, snapshotOf('a', 2))
  enqueue(guest, snapshotOf('c', 1))
  await pass(1000)
  expect(uploads).toEqual(['guest: a.3 c.1', 'user: b.1'])
})

// Each wait adds to the one before: 250 + 2000 = 2250, + 8000 = 10250, + 30000 = 40250. After the
// fourth try the snapshot is dropped.
it.each([
  ['retry', [250, 2250, 10_250, 40_250]],
  ['discard', [250]],
] as const)('after "%s" it sends at these times: %j', async (outcome, expected) => {
  const { enqueue, times } = openQueue(() => outcome)
  enqueue(guest, snapshotOf('a'))
  await pass(200_000)
  expect(times).toEqual(expected)
})

it('keeps what came while an older snapshot was on its way', async () => {
  let answer: (outcome: UploadOutcome) => void = () => undefined
  const { enqueue, uploads } = openQueue((upload) =>
    upload === 1 ? new Promise((resolve) => (answer = resolve)) : 'sent',
  )
  enqueue(guest, snapshotOf('a', 1))
  await pass(250)
  enqueue(guest, snapshotOf('a', 2))
  await pass(10_000)
  expect(uploads).toHaveLength(1)
  // The discard concerns a.1 only; a.2 came later and must still go out.
  answer('discard')
  await pass(250)
  expect(uploads).toEqual(['guest: a.1', 'guest: a.2'])
})

it('holds 80 sessions at most, sends them in twenties and drops those of users who are gone', async () => {
  const { enqueue, uploads } = openQueue()
  let isHere = true
  // With "gone" there are 83 sessions, so s0, s1 and s2 are pushed out. Of the 80 left, "gone" is
  // removed before sending, which leaves 79.
  for (let count = 0; count < 82; count += 1) enqueue(guest, snapshotOf(`s${count}`))
  enqueue({ authenticated: false, isCurrent: () => isHere }, snapshotOf('gone'))
  isHere = false
  await pass(5000)
  expect(uploads.map((upload) => upload.split(' ').length - 1)).toEqual([20, 20, 20, 19])
  expect(uploads[0]).toContain('guest: s3.1 ')
})
