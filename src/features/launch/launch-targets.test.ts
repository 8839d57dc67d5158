/*
 * Pins down which queries are taken, which addresses are written, how a page opened by a link is
 * left, and where the moved levels begin.
 */
import { expect, it, vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import { backOrOpenLaunchTarget, launchPageOf, movedLevel, parseLobbyQuery, parsePremiereQuery } from './launch-targets'

it('takes only the query that a page was made for', () => {
  expect(parsePremiereQuery({ premiereId: 'p1' })).toEqual({ premiereId: 'p1' })
  // Too long, a leading blank, a percent sign, a repeated parameter and a missing one: each
  // refuses the query.
  for (const premiereId of ['a'.repeat(161), ' p1', 'p%201', ['p1', 'p2'], undefined]) {
    expect(parsePremiereQuery({ premiereId })).toBeNull()
  }
  expect(parsePremiereQuery({ premiereId: 'p1', visualSeed: '1' })).toBeNull()
  const ids = { premiereId: 'p1', ticketId: 't1' }
  expect([undefined, '1', '0'].map((fromProfile) => parseLobbyQuery({ ...ids, fromProfile }))).toEqual([
    ids,
    { ...ids, fromProfile: true },
    null,
  ])
})

it('writes the way to a page, and none with an id that means something else there', () => {
  const lobby = { kind: 'conference-lobby', premiereId: 'a b', ticketId: 't1', fromProfile: true } as const
  expect(launchPageOf(lobby)).toBe('/pages/launch/conference-lobby?premiereId=a%20b&ticketId=t1&fromProfile=1')
  // Once decoded, `a%41` would read `aA`, another id.
  expect(launchPageOf({ kind: 'support', premiereId: 'a%41' })).toBeNull()
  expect(launchPageOf({ kind: 'my-launches' })).toBe('/pages/me/my-launches')
})

it.each([
  ['my-launches', { kind: 'redirect', url: '/pages/me/my-launches' }],
  ['conference', { kind: 'switchTab', url: '/pages/launch/conference' }],
] as const)('leaves a page that a link has opened for good: to %s', async (kind, call) => {
  // Going back is made to fail, so the fallback has to run.
  const run = vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: false, reason: 'failed' })
  await backOrOpenLaunchTarget({ kind })
  // Copied out first, because `mockRestore` also clears the recorded calls.
  const calls = run.mock.calls.map(([made]) => made)
  run.mockRestore()
  expect(calls).toMatchObject([{ kind: 'back' }, call])
})

it('measures in ten steps how many were moved', () => {
  // Both sides of a step: 387 is 9 × 43 and still level 9, 388 begins level 10, and 10,000 is held
  // there.
  expect([0, 1, 43, 44, 387, 388, 10_000].map(movedLevel)).toEqual([0, 1, 1, 2, 9, 10, 10])
})
