/*
 * These tests check how long an author's message stays over the film, using a clip of 60 s and a
 * clock set to a chosen second of it. `hear` builds a fresh broadcast, hands it one event, and the
 * tests then move time or change the clip.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createCreatorBroadcast } from './creator-broadcast'
import type { CurrentProgramItem } from './program-decode'

const START_MS = Date.parse('2026-12-24T12:00:00Z')
const iso = (seconds: number): string => new Date(START_MS + seconds * 1000).toISOString()
const clip: CurrentProgramItem = {
  programItemId: 'clip',
  type: 'episode_clip',
  durationSeconds: 60,
  sequence: 1,
  revision: 1,
  itemStartAt: iso(0),
  itemEndAt: iso(60),
  offsetSeconds: 0,
}
const live = { serverState: 'live', currentItem: clip } as const

beforeEach(() => vi.useFakeTimers({ now: START_MS }))
afterEach(() => vi.useRealTimers())

/** At this second of the clip. */
function hear(second: number, payload: object) {
  vi.setSystemTime(START_MS + second * 1000)
  const broadcast = createCreatorBroadcast()
  const event = { eventId: 'e1', premiereId: 'p1', sequence: 1, kind: 'premiere.dominate', projectionVersion: 'v1' }
  // The given payload comes last, so a row can replace the words or the label of an otherwise
  // valid message.
  broadcast.accept({ ...event, payload: { content: '谢谢大家', actorLabel: '主创', ...payload } }, live)
  return broadcast
}

// The last number is the smallest of three limits: 3200 ms, what is left of 6200 ms since sending,
// and the rest of the clip. Sent 4 s ago leaves 6200 - 4000 = 2200; at second 59 the clip leaves
// 1000.
it.each([
  ['just sent', 10, { occurredAt: iso(10) }, 3200],
  ['sent 4 s ago', 14, { occurredAt: iso(10) }, 2200],
  ['sent 7 s ago', 17, { occurredAt: iso(10) }, 0],
  ['near the end of the clip', 59, { occurredAt: iso(59) }, 1000],
  ['from before the clip', 1, { occurredAt: iso(-1) }, 0],
  ['of a viewer', 10, { occurredAt: iso(10), actorLabel: '小满' }, 0],
  ['that is too long', 10, { occurredAt: iso(10), content: '字'.repeat(61) }, 0],
])('shows a message %s as long as it is fresh', (_name, second, payload, shownMs) => {
  const { shown } = hear(second, payload)
  expect(shown.value !== null).toBe(shownMs > 0)
  // One millisecond before its time the message still stands, and the next takes it away.
  vi.advanceTimersByTime(Math.max(0, shownMs - 1))
  expect(shown.value !== null).toBe(shownMs > 0)
  vi.advanceTimersByTime(1)
  expect(shown.value).toBeNull()
})

it('takes a message down with its clip', () => {
  const broadcast = hear(10, { occurredAt: iso(10) })
  // The same clip again must not disturb the message.
  broadcast.follow(live)
  expect(broadcast.shown.value?.content).toBe('谢谢大家')
  broadcast.follow({ ...live, currentItem: { ...clip, programItemId: 'next' } })
  expect(broadcast.shown.value).toBeNull()
})
