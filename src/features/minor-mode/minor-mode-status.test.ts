/*
 * Checks how a status answer changes the shared minor mode state, and which pages and playback
 * that state then permits. Some tests hand an answer straight to applyMinorModeStatus; others sign
 * somebody in and let refreshMinorModeStatus fetch what `status` holds. The state is one object
 * for the whole module, so it is put back after each test, or a status or epoch would leak into
 * the next.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl } from '@/api/service-runtime'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'
import { readMinorModeSubject, writeMinorModeSubject } from './marker'
import type { MinorModeReply } from './minor-mode-decode'
import { isRouteAllowedInMinorMode, minorModeRedirect } from './minor-mode-gate'
import { manageMinorMode } from './minor-mode-management'
import {
  createMinorModeState,
  minorMode,
  minorModeBlock,
  minorModeBusy,
  minorModeEnabled,
  minorModeStatus,
} from './minor-mode-state'
import { applyMinorModeStatus, refreshMinorModeAnew, refreshMinorModeStatus } from './minor-mode-status'
import { writeUncountedViewing } from './viewing-span-storage'

const HOME = '/pages/consume/home'
const SETTINGS = '/pages/me/settings'
const DRAMA = '/pages/consume/drama-detail'

const ROUND = 1_000_000
/**
 * One minute is left. `off` keeps the same round and moment, so going from one to the other is
 * neither a new round nor an older answer.
 */
const on: MinorModeReply = { enabled: true, roundStartedAtMs: ROUND, remainingMs: 60_000, serverTimeMs: ROUND + 10 }
const off: MinorModeReply = { ...on, enabled: false }

let app: AccountApp
let status: MinorModeReply | undefined
let refusal: number
// The handlers look at `status` and `refusal` when a request comes in, so a test may change both
// after the app is open.
beforeEach(() => {
  status = off
  app = openAccountApp({
    '/api/v1/minor-mode': () => (status ? { data: status } : { status: 500, error: 'down' }),
    '/api/v1/minor-mode/manage': () => ({ status: refusal, error: 'refused' }),
    // The service renews no session, and names no error.
    '/api/v1/auth/refresh': () => ({ data: {} }),
  })
})
afterEach(() => {
  app.close()
  Object.assign(minorMode.state, createMinorModeState().state)
})

describe('applying a status', () => {
  // An answer of the same server time is still taken, so 30 seconds replace 60, but the 50 that
  // follow lose to the 30 already held. A start 5 ms later makes a new round, whose 60 seconds
  // count in full.
  it('ignores an older answer and never gives time back within a round', () => {
    applyMinorModeStatus(on, 'ana')
    applyMinorModeStatus({ ...on, serverTimeMs: on.serverTimeMs - 1, remainingMs: 5 }, 'ana')
    expect(minorModeStatus.value?.remainingMs).toBe(60_000)
    applyMinorModeStatus({ ...on, remainingMs: 30_000 }, 'ana')
    applyMinorModeStatus({ ...on, remainingMs: 50_000 }, 'ana')
    expect(minorModeStatus.value?.playableMs).toBe(30_000)
    applyMinorModeStatus({ ...on, roundStartedAtMs: ROUND + 5, remainingMs: 60_000 }, 'ana')
    expect(minorModeStatus.value?.playableMs).toBe(60_000)
  })

  it('stops playback when the round is used up', () => {
    applyMinorModeStatus({ ...on, remainingMs: 0 }, 'ana')
    expect(minorModeBlock.value).toBe('round_limit')
  })

  // A span is dropped when it is too long or begins before the round. The 4000 ms that remain
  // leave 60,000 - 4000 = 56,000 playable.
  it('waits for viewing from before a restart to be reported', () => {
    const good = { from: ROUND, to: ROUND + 4000 }
    const tooLong = { from: ROUND, to: ROUND + 5001 }
    const tooEarly = { from: ROUND - 1, to: ROUND + 1 }
    writeUncountedViewing(apiBaseUrl(), 'ana', ROUND, { pendingSpans: [good, tooLong, tooEarly], refusedMs: 0 })
    applyMinorModeStatus(on, 'ana')
    expect(minorMode.state.pendingSpans).toEqual([good])
    expect([minorModeBlock.value, minorModeBusy.value]).toEqual(['verify', true])
    expect(minorModeStatus.value?.playableMs).toBe(56_000)

    // A plain reading is ignored while a span waits, even with 1 ms left. The forced answer, after
    // the list is emptied, lifts the block.
    applyMinorModeStatus({ ...on, remainingMs: 1 }, 'ana')
    expect(minorModeStatus.value?.playableMs).toBe(56_000)
    minorMode.state.pendingSpans = []
    applyMinorModeStatus({ ...on, remainingMs: 56_000 }, 'ana', true)
    expect(minorModeBlock.value).toBeUndefined()
  })

  // The span itself lies inside the current round; it is dropped because it was stored under the
  // start of another.
  it('drops the viewing of another round and, once switched off, all of it', () => {
    writeUncountedViewing(apiBaseUrl(), 'ana', ROUND - 1, {
      pendingSpans: [{ from: ROUND, to: ROUND + 1 }],
      refusedMs: 9,
    })
    applyMinorModeStatus(on, 'ana')
    expect(minorMode.state.pendingSpans).toEqual([])
    applyMinorModeStatus(off, 'ana')
    expect(window.localStorage.length).toBe(0)
  })
})

// A 401 or 403 settles that nothing was changed. The other answers leave it open, so the status is
// read to find out.
it.each([
  [401, false],
  [403, false],
  [408, true],
  [409, true],
  [429, true],
  [503, true],
])('after a change was answered with %i, asks whether it was made: %s', async (answer, isAsked) => {
  status = on
  refusal = answer
  signInAs('ana')
  await expect(manageMinorMode({ action: 'disable', pin: '2580' })).rejects.toThrow(ApiClientError)
  expect(app.sent.some(({ path }) => path === '/api/v1/minor-mode')).toBe(isAsked)
})

describe('the pages that may open', () => {
  it('are few until a signed-in user is known to be grown up', async () => {
    signInAs('ana')
    // Not awaited yet: the call has already noted the new subject, and without a status the block
    // is `verify` until the answer.
    const isKnown = refreshMinorModeStatus()
    expect([isRouteAllowedInMinorMode(HOME), isRouteAllowedInMinorMode(DRAMA)]).toEqual([true, false])
    await isKnown
    expect(isRouteAllowedInMinorMode(DRAMA)).toBe(true)
  })

  it('are all open to an adult whose answer lacks the numbers that only children need', async () => {
    signInAs('ana')
    // With the mode off, the block is decided before playableMs is looked at, so the missing
    // numbers play no part.
    status = { enabled: false } as MinorModeReply
    await refreshMinorModeStatus()
    expect([isRouteAllowedInMinorMode(DRAMA), minorModeBlock.value]).toEqual([true, undefined])
  })

  it('are few in minor mode, where a drama leads to the player', async () => {
    status = on
    signInAs('ana')
    await refreshMinorModeStatus()
    expect(minorModeBlock.value).toBeUndefined()
    expect(isRouteAllowedInMinorMode(`/${SETTINGS}?from=home#top`)).toBe(true)
    expect(isRouteAllowedInMinorMode(DRAMA)).toBe(false)
    // The drama's `id` becomes `releaseId` and the rest of the query stays. Without an id there is
    // nothing to redirect to.
    expect(minorModeRedirect(`${DRAMA}?id=9&t=30`)).toBe('/pages/consume/player?releaseId=9&t=30')
    expect(minorModeRedirect(DRAMA)).toBeUndefined()
  })

  it('are only the sign-in page once the session has ended by itself, until somebody else signs in', async () => {
    status = on
    signInAs('ana')
    await refreshMinorModeStatus()
    // Nobody is signed in now, so the status is dropped and the marker alone keeps the mode on.
    getConsumerSession().emitInvalidated('refresh_failed')
    await refreshMinorModeStatus()
    expect(minorModeEnabled.value).toBe(true)
    expect([isRouteAllowedInMinorMode(HOME), isRouteAllowedInMinorMode('/pages/auth/login?gate=1')]).toEqual([
      false,
      true,
    ])

    status = off
    signInAs('ben')
    await refreshMinorModeStatus()
    expect(readMinorModeSubject()).toBe('')
    expect(isRouteAllowedInMinorMode(DRAMA)).toBe(true)
  })
})

describe('reading the status', () => {
  it('asks once for everybody who wants to know', async () => {
    signInAs('ana')
    await Promise.all([refreshMinorModeStatus(), refreshMinorModeStatus()])
    expect(app.sent).toHaveLength(1)
  })

  it('drops the answer about a user who has left', async () => {
    status = on
    signInAs('ana')
    const old = refreshMinorModeStatus()
    // The next read can't join the first, as the subject differs. The first one's answer no longer
    // passes `isCurrent`, so it writes neither status nor marker.
    status = off
    signInAs('ben')
    await Promise.all([old, refreshMinorModeStatus()])
    expect([minorModeEnabled.value, readMinorModeSubject()]).toEqual([false, ''])
  })

  it('drops an answer from before the mode was switched', async () => {
    // Its server time is later than that of `on`, so the check for older answers would let it
    // through. Entering the round of `on` raises the epoch, and that is what drops it.
    status = { ...off, serverTimeMs: on.serverTimeMs + 1 }
    signInAs('ana')
    const old = refreshMinorModeStatus()
    applyMinorModeStatus(on, 'ana')
    await old
    expect(minorModeEnabled.value).toBe(true)
  })

  it('asks anew when the network returns, though an older call still hangs', async () => {
    signInAs('ana')
    const fetch = vi.spyOn(globalThis, 'fetch').mockImplementationOnce(() => new Promise(() => undefined))
    const hanging = refreshMinorModeStatus()
    // The stub swallows a single call. Waiting until it is used up makes sure that the hanging
    // read got it and not the new one.
    await vi.waitFor(() => expect(fetch).toHaveBeenCalled())
    // The aborted read settles without setting `hasFailed`, and leaves `isLoading` to the read
    // that replaced it.
    refreshMinorModeAnew()
    await Promise.all([hanging, refreshMinorModeStatus()])
    expect([minorModeBlock.value, minorModeBusy.value]).toEqual([undefined, false])
  })

  it('blocks a marked user whose status cannot be read, until it can', async () => {
    writeMinorModeSubject('ana')
    status = undefined
    signInAs('ana')
    await refreshMinorModeStatus()
    expect([minorModeBlock.value, minorModeBusy.value]).toEqual(['verify', false])
    status = on
    await refreshMinorModeStatus()
    expect(minorModeBlock.value).toBeUndefined()
  })
})
