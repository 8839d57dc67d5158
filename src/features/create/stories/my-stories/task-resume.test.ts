/*
 * Drives resume and buyPoints from createTaskResume against a store made by hand, which refuses
 * for lack of points until a test changes that. The store and the visit check share one page
 * object, so a test steers both through its fields. Results are read from the request ids sent,
 * the stored points continuation, the toast and the page that was opened.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import { messages } from '@/platform/messages/message-state'
import { storage } from '@/platform/storage'
import { failed, inboxOf, taskOf } from '../../../../../tests/support/story-inbox'
import { findPointsContinuation } from '../../billing/points-continuation'
import type { StoryInboxFailure } from '../inbox/inbox-failure'
import type { CreationTask } from '../inbox/story-inbox-records'
import type { StoryInboxStore } from '../inbox/story-inbox-store'
import { createTaskResume } from './task-resume'

// The tests share the account lin and the task t1, so a continuation left in storage would be
// found by the next one.
beforeEach(() => window.localStorage.clear())
// Without this the setItem that throws and the replaced navigation would stay in place after their
// test.
afterEach(() => vi.restoreAllMocks())

const shortfall = { availablePoints: 0, requiredPoints: 300, comparison: 'gte', mode: 'resume' } as const
const refusal = { ok: false, kind: 'unknown', message: '积分不足', billingRequired: shortfall } as const

/** A task that halts for lack of points; the answers to its resumes are given by the test. */
function openTask() {
  const inbox = { accountId: 'lin', snapshot: inboxOf() } as ReturnType<StoryInboxStore['getState']>
  const sent: string[] = []
  const page = { visit: 1, isRich: false, failure: undefined as StoryInboxFailure | undefined }
  const resume = createTaskResume({
    captureVisit: () => {
      // The visit is copied when it is captured and compared later. After a resume that succeeds,
      // 1 stands against 2 and the check answers false.
      const { visit } = page
      return () => visit === page.visit
    },
    store: {
      getState: () => inbox,
      async resumeCreationTask(task, requestId) {
        // The id is noted before any outcome is chosen, so refused and failed attempts count too.
        sent.push(requestId)
        // A failure set by the test goes before the refusal for points, and leaves the visit as it
        // is.
        if (page.failure) return page.failure
        if (!page.isRich) return refusal
        // The teller looks at something else until the answer is there.
        page.visit += 1
        return { ok: true, data: task as CreationTask }
      },
    },
  })
  // The revision is what tells one halt of the same task from another.
  const halted = (revision: number) => taskOf('t1', { ...failed, revision })
  return { ...resume, page, sent, halted }
}

it('asks with a new id when the task halts again later, and with the same one as long as it is the same step', async () => {
  const { resume, buyPoints, sent, halted } = openTask()
  await resume(halted(4))
  buyPoints()
  await resume(halted(4))
  await resume(halted(7))
  // The ids belong to revisions 4, 4 and 7: the first two must be equal, even with buyPoints
  // between them, and the third must be new.
  expect([sent[0] === sent[1], sent[1] === sent[2]]).toEqual([true, false])
})

it('forgets what points were bought for once it goes on, also when its teller was away then', async () => {
  const { resume, buyPoints, page, halted } = openTask()
  await resume(halted(4))
  buyPoints()
  // This makes sure that there was something to forget; otherwise the null at the end would prove
  // nothing.
  expect(findPointsContinuation(storage, 'lin')).not.toBeNull()
  page.isRich = true
  await resume(halted(4))
  expect(findPointsContinuation(storage, 'lin')).toBeNull()
})

it.each([
  ['was refused', false],
  ['may have begun', true],
])('says of a step that %s whether that has failed', async (_what, outcomeUnknown) => {
  const { resume, page, halted } = openTask()
  page.failure = { ok: false, kind: 'unknown', message: '写作报价已变化，请重新确认后继续', outcomeUnknown }
  await resume(halted(4))
  // The message is shown in both cases, but it counts as a failure only when the outcome is known.
  expect(messages.state.toast).toMatchObject({ text: page.failure.message, isFailure: !outcomeUnknown })
})

it('leads to the shop also from a full phone, and goes on afterwards', async () => {
  // Every write to web storage throws here, so the equal ids at the end cannot come from there.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  // The navigation is answered without opening a page, and its last call shows the address, which
  // must carry a continuationId that is not empty.
  const opened = vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: true })
  const { resume, buyPoints, sent, halted } = openTask()
  await resume(halted(9))
  buyPoints()
  expect(opened.mock.lastCall?.[0]).toMatchObject({ url: expect.stringMatching(/points-buy\?continuationId=./) })
  await resume(halted(9))
  expect(sent[0]).toBe(sent[1])
})
