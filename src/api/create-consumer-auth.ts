import { writeLog } from '@/platform/log'
import type { TokenBackend } from '@/platform/native-refresh-token-store'
import { getPageCache } from '@/platform/page-cache'
import { nativePlatformName } from '@/platform/system-info'
import { createClosureRecovery, hasPendingClosure } from './closure-recovery'
import { createConsumerLaneClients } from './consumer-lane-clients'
import type { CookieSessionCoordinator } from './lane-instances'
import { createRefreshTokenStore } from './refresh-token-store'
import type { Channel, RequestFetcher } from './request-types'
import { ReviewLaneError, type ConsumerServiceScope, type ServiceLane, type ServiceLaneSwitcher } from './service-lanes'
import { ACCOUNT_CLOSING, type SessionHolder } from './session-holder'
import { createSessionPersistence } from './session-persistence'
import type { SessionRestoreState } from './session-restore'

/** What the session needs of the features above it. A missing member means that there is no such feature. */
export interface ConsumerAuthHooks {
  /** Runs before every request leaves. It refuses one by throwing an `ApiClientError`. */
  guardRequest?(url: string, method: string, body?: string | FormData): void | Promise<void>
  /** Only for browsers, whose tabs share one sign-in. */
  createCookieSessionCoordinator?(origin: string, session: SessionHolder): CookieSessionCoordinator | undefined
  refreshWelcomeReward?(): void
  forgetAiConsentReturnAddress?(): void
  forgetLoginIdentity?(): void
}

export interface ConsumerAuthOptions {
  channel: Channel
  backend: TokenBackend
  /** A released app refuses a session that it can't store; others keep it in memory and say so in the log. */
  isRelease: boolean
  fetcher: RequestFetcher
  captureScope(): ConsumerServiceScope
  lanes: ServiceLaneSwitcher | null
  hooks: ConsumerAuthHooks
}

export type ConsumerAuth = ReturnType<typeof createConsumerAuth>

export function createConsumerAuth(options: ConsumerAuthOptions) {
  const { channel, hooks, lanes: switcher } = options
  const store = createRefreshTokenStore({ channel, backend: options.backend })
  const onSaveFailure = options.isRelease ? undefined : warnOfMemorySession
  const lanes = createConsumerLaneClients({
    channel,
    persistence: createSessionPersistence({ channel, store, onSaveFailure }),
    fetcher: guardFetcher(options.fetcher, hooks),
    nativeDevicePlatform: nativePlatformName,
    captureScope: options.captureScope,
    originForLane: (lane) => (switcher ? switcher.originForLane(lane) : onlyOrigin(lane, options.captureScope())),
    selectLane: (lane) => (switcher ? switcher.switchLane(lane) : onlyOrigin(lane, options.captureScope())),
    createCoordinator: (origin, session) => hooks.createCookieSessionCoordinator?.(origin, session),
    hasPendingClosure,
  })
  const closure = createClosureRecovery(lanes, forgetUser)

  lanes.session.subscribe((event) => {
    hooks.refreshWelcomeReward?.()
    if (event.type === 'session_invalidated') endSession(event.reason === ACCOUNT_CLOSING)
  })
  switcher?.subscribe(() => {
    hooks.refreshWelcomeReward?.()
    endSession()
  })

  function endSession(isClosing = false): void {
    hooks.forgetAiConsentReturnAddress?.()
    closure.setActive(isClosing)
    void forgetUser()
  }

  async function forgetUser(): Promise<void> {
    hooks.forgetLoginIdentity?.()
    await Promise.all([getPageCache().clearAll(), clearCovers()])
  }

  return {
    store,
    lanes,
    closure,
    async restoreSessionState(): Promise<SessionRestoreState> {
      const isSignedIn = (): boolean => Boolean(lanes.session.getAccessToken())
      if (isSignedIn()) return { state: 'authenticated' }
      const outcome = await lanes.restoreSession()
      if (isSignedIn()) {
        closure.setActive(false)
        const isKnownAgain = channel === 'web' || outcome.state === 'authenticated'
        return isKnownAgain ? { state: 'authenticated' } : { state: 'authenticated', hasSignedIn: true }
      }
      if (outcome.state !== 'retryable') closure.setActive(outcome.state === 'closure_pending')
      return outcome
    },
  }
}

/** A start needs none of its code. Browsers, where a script may not arrive, keep no covers. */
async function clearCovers(): Promise<void> {
  const covers = await import('@/platform/cover-file-cache').catch(() => undefined)
  await covers?.clearCoverCache()
}

function guardFetcher(fetcher: RequestFetcher, hooks: ConsumerAuthHooks): RequestFetcher {
  return async (url, init) => {
    await hooks.guardRequest?.(url, init.method, init.body)
    return fetcher(url, init)
  }
}

/** In an app with one service, the only lane is the one that it is on. */
function onlyOrigin(lane: ServiceLane, scope: ConsumerServiceScope): string {
  if (lane !== scope.lane) throw new ReviewLaneError('review_lane_disabled')
  return scope.origin
}

function warnOfMemorySession(): void {
  writeLog({
    level: 'warning',
    source: 'api/consumer-auth',
    message:
      'native_refresh_token_degraded_to_memory: refresh token was not persisted; session is memory-only and re-login is required after app restart',
  })
}
