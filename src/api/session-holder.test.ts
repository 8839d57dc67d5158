/*
 * Drives a session holder directly to pin down when a captured lease ends and what `commit`
 * answers then.
 */
import { expect, it } from 'vitest'
import { createSessionHolder } from './session-holder'

it('keeps every lease current over a refresh, and none over a new session', () => {
  const session = createSessionHolder('consumer', { accessToken: 'a' })
  const [first, second] = [session.captureSession(), session.captureSession()]
  expect(first.commit({ accessToken: 'b' })).toBe(true)
  expect(second.commit({ accessToken: 'c' })).toBe(true)
  // `setSession` raises the generation both leases captured, which the commits above left alone,
  // so both end here and 'e' must not overwrite 'd'.
  session.setSession({ accessToken: 'd' })
  expect(first.isCurrent()).toBe(false)
  expect(second.commit({ accessToken: 'e' })).toBe(false)
  expect(session.getAccessToken()).toBe('d')
})

it('says when a refreshed session was ended by those who heard of it', () => {
  const session = createSessionHolder('consumer')
  // Runs inside `commit`, before its second lease check. Clearing tells `session_invalidated`;
  // without the type test the listener would call itself endlessly.
  session.subscribe((event) => event.type === 'session_updated' && session.clearSession())
  expect(session.captureSession().commit({ accessToken: 'a' })).toBe(false)
  expect(session.getAccessToken()).toBeUndefined()
})

it('never shares the record that it was given', () => {
  const session = createSessionHolder('consumer')
  const record = { accessToken: 'a' }
  session.setSession(record)
  record.accessToken = 'b'
  expect(session.getAccessToken()).toBe('a')
})
