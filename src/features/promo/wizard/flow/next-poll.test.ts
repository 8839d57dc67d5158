/*
 * Checks the pure decisions about what is read next and how soon, without timers or a server. A
 * table lays single changes over a quiet state and compares the poll that nextPoll returns, and a
 * second test follows the growing delays and the order of recovery.
 */
import { expect, it } from 'vitest'
import { nextPoll, nextRecovery, nextRecoveryDelay, type Poll, type PollFacts } from './next-poll'

/**
 * A live, ready production at its assets, with nothing drawn, paid or confirmed, for which
 * nextPoll returns null. A row therefore names just the facts that make the difference.
 */
const quiet: PollFacts = {
  isActive: true,
  isLive: true,
  isBillingOpen: false,
  isTimedOut: false,
  delivery: undefined,
  stage: 'assets',
  isVideoRequested: false,
  isPreparingAssets: false,
  isBatchUnheard: false,
  status: 'ready',
  hasError: false,
  isDrawing: false,
  mayCheckHandoff: false,
}

/**
 * Some rows guard an order of checks: a video that is wished for while its batch is unheard reads
 * the confirmation, not the video start.
 */
const POLLS: [string, Partial<PollFacts>, Poll | null][] = [
  ['nothing while all is done', {}, null],
  ['nothing while the page is hidden', { isActive: false, status: 'preparing' }, null],
  ['nothing of what has ended', { isLive: false, stage: 'generation' }, null],
  ['the assets while they are sorted out', { status: 'preparing' }, { task: 'assets', afterMs: 10_000 }],
  ['the assets while pictures are drawn', { isDrawing: true }, { task: 'assets', afterMs: 10_000 }],
  ['nothing after a failure', { isDrawing: true, hasError: true }, null],
  ['the production while the video is made', { stage: 'generation' }, { task: 'production', afterMs: 10_000 }],
  ['nothing once the video is there and paid', { stage: 'generation', delivery: 'stored' }, null],
  [
    'the production until it is paid',
    { delivery: 'stored', isBillingOpen: true },
    { task: 'production', afterMs: 10_000 },
  ],
  ['a wish for a video', { stage: 'language', isVideoRequested: true }, { task: 'video-start', afterMs: 5000 }],
  [
    'what became of the assets that a wished video waits for',
    { stage: 'language', isVideoRequested: true, isPreparingAssets: true, isBatchUnheard: true },
    { task: 'confirmation', afterMs: 5000 },
  ],
  ['assets being confirmed', { stage: 'language', isPreparingAssets: true }, { task: 'confirmation', afterMs: 5000 }],
  ['what is being paid, now and then', { isBillingOpen: true }, { task: 'production', afterMs: 60_000 }],
]
it.each(POLLS)('reads %s', (_what, facts, poll) => {
  expect(nextPoll({ ...quiet, ...facts })).toEqual(poll)
})

it('asks ever more seldom about a step of which nothing new is heard', () => {
  // Each step feeds the last delay back in. From 3000 it doubles to 24,000, the next doubling to
  // 48,000 is cut to 30,000, and the final true brings it back to 3000.
  const delays = [false, false, false, false, true].reduce<number[]>(
    (known, hasMoved) => [...known, nextRecoveryDelay(known.at(-1) ?? 0, hasMoved)],
    [3000],
  )
  expect(delays).toEqual([3000, 6000, 12_000, 24_000, 30_000, 3000])
  // All three steps are open at once, so the result shows which goes first. Being held up outranks
  // them all.
  const open = { isHeldUp: false, isAssetPending: true, isPreparationPending: true, isHandingOver: true }
  expect(nextRecovery(open)).toBe('asset')
  expect(nextRecovery({ ...open, isAssetPending: false })).toBe('preparation')
  expect(nextRecovery({ ...open, isHeldUp: true })).toBeNull()
})
