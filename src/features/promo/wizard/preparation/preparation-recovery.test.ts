/*
 * Mounts the recovery component with a made-up controller on a fake clock, and checks at which
 * seconds it asks the server and what it emits. `open` lets a minute pass before it hands back the
 * runner, the exposed members and the log of calls, so a test sees a whole round of checks at
 * once.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { PromoPreparationRecovery } from './preparation-recovery'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  messages.hideToast()
  vi.useRealTimers()
})

const refusal = (status: number, serverCode?: string) => Object.assign(new Error('refused'), { status, serverCode })

/** A recovery of one operation, whose server answers with what is left in `answers`, the last one again and again. */
async function open(answers: unknown[], action: string | null = 'use', more: object = {}) {
  const start = Date.now()
  const asked: [call: string, second: number][] = []
  let pending = action && { action }
  // Takes the next answer from the list: an error is thrown and leaves the operation pending,
  // while an answer in any state but "pending" clears it. The component reads the outcome from
  // `pending()`, so this is what makes it emit "resolved".
  const ask = (call: string) => async () => {
    asked.push([call, (Date.now() - start) / 1000])
    const answer = answers.length > 1 ? answers.shift() : answers[0]
    if (answer instanceof Error) throw answer
    if ((answer as { state?: string } | null)?.state !== 'pending') pending = null
    return answer
  }
  const controller = {
    pending: () => pending,
    queryConfirmation: ask('look'),
    recover: ask('recover'),
    assertCurrent: () => undefined,
    inputWarning: () => '',
  }
  const props = { controller: controller as never, active: true, ...more }
  const runner = mount(PromoPreparationRecovery, { props })
  // A minute is far longer than the longest schedule, which ends at second 15, so a fourth look
  // would show up in the log.
  await vi.advanceTimersByTimeAsync(60_000)
  const exposed = runner.vm as unknown as { retryable: boolean; retry(): Promise<void> }
  return { runner, exposed, asked }
}

const pending = { state: 'pending' }

it.each([
  ['the server is still at it', [pending], [0, 3, 6]],
  ['the line is bad', [refusal(500)], [0, 5, 15]],
  ['the story was changed', [refusal(403, 'promo_review_source_changed')], [0, 5, 15]],
  ['the server names a reason', [{ ...pending, issue_code: 'checking' }], [0]],
])('looks three times at most while %s, and then only when it is asked to', async (_, answers, seconds) => {
  // After a pending answer the next look follows in 3 seconds. After failures the waits are 5 and
  // then 10 seconds, hence 0, 5 and 15. An issue code ends the round after one look.
  const { runner, exposed, asked } = await open(answers)
  expect(asked).toEqual(seconds.map((second) => ['look', second]))
  expect([exposed.retryable, runner.emitted('invalidated')]).toEqual([true, undefined])
  await exposed.retry()
  expect(asked.at(-1)?.[0]).toBe('recover')
})

it('tells how it went out', async () => {
  const done = await open([pending, { state: 'completed' }])
  expect([done.runner.emitted('resolved'), done.asked.length]).toEqual([[[]], 2])
  // A 403 without a code about the story counts as lost access: one look and no further try.
  const lost = await open([refusal(403)])
  expect([lost.runner.emitted('invalidated'), lost.asked.length]).toEqual([[[]], 1])
})

it('leaves alone what is no choice', async () => {
  // The check returns before it turns busy, so not even a "busy" event is emitted.
  const { runner, asked } = await open([pending], 'generate')
  expect([asked, runner.emitted()]).toEqual([[], {}])
})

it('takes what the page has asked already, and drops what comes after the page has left', async () => {
  // The handed-over read isn't logged but counts as the first of three checks, which leaves those
  // at 3 and 6 seconds.
  const taken = await open([pending], 'use', { takeInitialRead: async () => pending })
  expect(taken.asked.map(([, second]) => second)).toEqual([3, 6])
  // This read never settles, so the component stays busy until its props change.
  const late = await open([pending], 'use', { takeInitialRead: () => new Promise(() => undefined) })
  expect(late.runner.emitted('busy')).toEqual([[true]])
  await late.runner.setProps({ active: false })
  expect(late.runner.emitted('busy')).toEqual([[true], [false]])
  const other = await open([pending], 'use', { takeInitialRead: () => new Promise(() => undefined) })
  await other.runner.setProps({
    controller: { pending: () => ({ action: 'generate' }), inputWarning: () => '' } as never,
  })
  expect(other.runner.emitted('busy')).toEqual([[true], [false]])
})
