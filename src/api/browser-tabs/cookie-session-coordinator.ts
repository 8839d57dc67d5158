import { pause } from '@/lib/pause'
import { findBrowserTabs, type BrowserTabs } from '@/platform/browser-tabs'
import { monotonicNowMs } from '@/platform/clock'
import { ApiClientError, failureFacts } from '../api-client-error'
import type { CookieSessionCoordinator } from '../lane-instances'
import type { SessionHolder, SessionLease } from '../session-holder'
import { readAccessTokenClaims } from './access-token-claims'
import {
  activeMarker,
  clearedMarker,
  isTokenOf,
  isTokenOver,
  parseMarker,
  type CookieSessionMarker,
} from './session-marker'
import { createTokenExchange, type TabMessage } from './token-exchange'

/** What one tab stores reaches the others a little later than its messages and locks do. */
const STORAGE_DELAY_MS = 100

const sessionChanged = () => new ApiClientError('aborted', '登录状态已改变，请重新登录当前窗口。')
const cannotRestore = () => new ApiClientError('refresh_failed', '暂时无法恢复登录，请重新登录当前窗口。')
/** What the service says to a browser without a cookie. */
const NOBODY = 'refresh_token_required'
const nobodySignedIn = () => new ApiClientError('refresh_failed', '请先登录', { status: 401, serverCode: NOBODY })

/** What the tab held when an operation began. */
interface Operation {
  lease: SessionLease
  signal?: AbortSignal
  ownerId?: string
  epoch?: string
}

/** Keeps the tabs of one browser in step: they share a refresh token in a cookie, and nothing else. */
export function createCookieSessionCoordinator(
  origin: string,
  session: SessionHolder,
  tabs: BrowserTabs | undefined = findBrowserTabs(),
): CookieSessionCoordinator {
  return tabs
    ? coordinate(tabs, `lumo.cookie-session.v1:${origin.replace(/\/$/, '')}:consumer`, session)
    : UNCOORDINATED
}

const UNCOORDINATED: CookieSessionCoordinator = {
  synchronize: async () => undefined,
  refresh: () => Promise.reject(cannotRestore()),
  beforeCommit: () => undefined,
  change: (action) => action(),
  dispose: () => undefined,
}

function coordinate(tabs: BrowserTabs, key: string, session: SessionHolder): CookieSessionCoordinator {
  let known: CookieSessionMarker | undefined
  /** Nobody answered for this one; asking again before each request would only slow a guest down. */
  let unansweredRevision = ''
  let refreshing: Operation | undefined
  let isChanging = false
  let isSilent = false
  let isDisposed = false

  const exchange = createTokenExchange(tabs, key, (message) => {
    if (peekMarker()?.revision === message.revision) hearSafely(message)
    else setTimeout(() => hearSafely(message), STORAGE_DELAY_MS)
  })

  function hearSafely(message: TabMessage): void {
    try {
      if (!isDisposed) hear(message)
    } catch {
      // The tab has just signed itself out; its listeners know.
    }
  }

  function readMarker(): CookieSessionMarker | undefined {
    try {
      return parseMarker(tabs.read(key))
    } catch {
      throw cannotRestore()
    }
  }

  /** For callers that can do without: guests, and somebody who signs out. */
  function peekMarker(): CookieSessionMarker | undefined {
    try {
      return readMarker()
    } catch {
      return undefined
    }
  }

  /** After another tab's turn: the marker that it left behind, if it left one. */
  async function awaitNews(oldRevision?: string): Promise<void> {
    const end = monotonicNowMs() + STORAGE_DELAY_MS
    while (peekMarker()?.revision === oldRevision && monotonicNowMs() < end) {
      await pause(10)
    }
  }

  function publish(marker: CookieSessionMarker | undefined, accessToken?: string): void {
    if (!marker) return
    try {
      tabs.write(key, JSON.stringify(marker))
    } catch {
      // The storage is full. Signing in and out must work all the same; each tab is then on its own. The marker of an older sign-in
      // would end this one. That of the same sign-in still keeps the tabs together.
      if (peekMarker()?.epoch !== marker.epoch) tabs.remove(key)
      return
    }
    known = marker
    exchange.post({ kind: 'session', revision: marker.revision, accessToken })
  }

  function publishCleared(): void {
    // A guest's tab has nothing to end, and neither has one whose sign-in another tab has replaced since.
    if (known && (peekMarker() ?? known).epoch === known.epoch) publish(clearedMarker(known.ownerId))
  }

  function silently<T>(action: () => T): T {
    isSilent = true
    try {
      return action()
    } finally {
      isSilent = false
    }
  }

  function endSession(): never {
    silently(() => session.emitInvalidated('account_changed'))
    throw sessionChanged()
  }

  function begin(lease: SessionLease, signal?: AbortSignal): Operation {
    const ownerId = readAccessTokenClaims(session.getAccessToken())?.sub
    return { lease, signal, ownerId, epoch: known?.epoch }
  }

  /** A tab that holds no token is a guest's: it may read on after others have signed in or out. */
  function check({ lease, signal, ownerId, epoch }: Operation): void {
    if (isDisposed || signal?.aborted || !lease.isCurrent()) throw sessionChanged()
    const marker = ownerId ? readMarker() : undefined
    if (!marker) return
    if (marker.state === 'cleared' || marker.ownerId !== ownerId || marker.epoch !== epoch) endSession()
  }

  function adopt(token: string | undefined, marker: CookieSessionMarker, lease: SessionLease): boolean {
    const isStored = readMarker()?.revision === marker.revision
    const claims = readAccessTokenClaims(token)
    if (!token || !claims || !isStored || !isTokenOf(marker, token) || !lease.isCurrent()) return false
    known = marker
    const accessExpiresAt = new Date(claims.exp * 1000).toISOString()
    return silently(() => lease.commit({ accessToken: token, accessExpiresAt }))
  }

  async function adoptNewestToken(): Promise<void> {
    const marker = readMarker()
    if (marker) adopt(await askOtherTabs(marker), marker, session.captureSession())
  }

  async function askOtherTabs(marker: CookieSessionMarker): Promise<string | undefined> {
    const held = session.getAccessToken()
    if (known?.revision === marker.revision && isTokenOf(marker, held) && !isTokenOver(held)) return held
    if (marker.state === 'cleared') return undefined
    return exchange.ask(marker.revision)
  }

  function hear(message: TabMessage): void {
    const marker = readMarker()
    if (!marker || message.revision !== marker.revision) return
    const held = session.getAccessToken()
    if (message.kind === 'request') {
      if (!held || !known || !isTokenOf(known, held) || isTokenOver(held)) return
      exchange.post({ kind: 'session', requestId: message.requestId, revision: marker.revision, accessToken: held })
    } else if (message.accessToken && isTokenOf(marker, message.accessToken)) {
      if (message.requestId) return exchange.answer(message.requestId, message.accessToken)
      if (!held) return
      const operation = begin(session.captureSession())
      check(operation)
      // A tab that has slept in the background hears of it only now.
      if (!isTokenOver(message.accessToken)) adopt(message.accessToken, marker, operation.lease)
    } else if (marker.state === 'cleared' && held) {
      endSession()
    }
  }

  const stopListening = session.subscribe((event) => {
    if (isSilent || isDisposed) return
    if (event.type === 'session_invalidated') return publishCleared()
    const token = session.getAccessToken()
    if (token && !refreshing) publish(activeMarker(token), token)
  })

  return {
    async synchronize(lease, signal) {
      if (isChanging) return
      const operation = begin(lease, signal)
      check(operation)
      const isNews = (marker?: CookieSessionMarker): marker is CookieSessionMarker =>
        marker?.state === 'active' && ![known?.revision, unansweredRevision].includes(marker.revision)
      if (!isNews(peekMarker())) return
      await tabs.withLock(key, async () => {
        check(operation)
        const marker = readMarker()
        if (!isNews(marker)) return
        const token = await askOtherTabs(marker)
        check(operation)
        if (!adopt(token, marker, lease)) unansweredRevision = marker.revision
      })
    },

    async refresh({ lease, signal, rejectedAccessToken, perform }) {
      const oldRevision = known?.revision
      // The sign-out may not have reached the service; then the cookie would sign them in again.
      if (!session.getAccessToken() && peekMarker()?.state === 'cleared') throw nobodySignedIn()
      return tabs.withLock(key, async (hasWaited) => {
        const operation = begin(lease, signal)
        if (hasWaited) await awaitNews(oldRevision)
        check(operation)
        const marker = readMarker()
        const offered = marker && (await askOtherTabs(marker))
        if (offered && offered !== rejectedAccessToken && adopt(offered, marker, lease)) return offered
        check(operation)
        if (marker?.state === 'cleared') throw nobodySignedIn()
        refreshing = operation
        try {
          return await perform()
        } catch (error) {
          // The next start needn't ask.
          const isGuest = !marker && failureFacts(error).serverCode === NOBODY
          if (isGuest) publish(clearedMarker(''))
          throw error
        } finally {
          refreshing = undefined
        }
      })
    },

    beforeCommit({ accessToken }) {
      const ownerId = readAccessTokenClaims(accessToken)?.sub
      if (!ownerId || (refreshing?.ownerId && ownerId !== refreshing.ownerId)) endSession()
      if (!refreshing) return
      check(refreshing)
      // Listeners to the new session send requests at once, and then its marker must be there.
      const stored = readMarker()
      publish(activeMarker(accessToken, stored?.state === 'active' ? stored.epoch : undefined), accessToken)
    },

    change: (action, kind) =>
      tabs.withLock(key, async () => {
        // Only so that the service accepts the sign-out; this tab signs out in any case.
        if (kind === 'logout') await adoptNewestToken().catch(() => undefined)
        isChanging = true
        try {
          return await action()
        } finally {
          isChanging = false
        }
      }),

    dispose() {
      isDisposed = true
      stopListening()
      exchange.close()
    },
  }
}
