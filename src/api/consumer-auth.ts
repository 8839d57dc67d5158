import { isReleaseBuild } from '@/lib/build-settings'
import { createMemoryTokenStore, createSecureNativeTokenStore } from '@/platform/native-refresh-token-store'
import { shellModule } from '@/platform/shell'
import type { ConsumerLaneClients, ConsumerSession } from './consumer-lane-clients'
import { createConsumerAuth, type ConsumerAuth, type ConsumerAuthHooks } from './create-consumer-auth'
import { createNativeFetcher } from './native-fetcher'
import type { RefreshTokenStore } from './refresh-token-store'
import type { ApiResponse, RequestClient } from './request-client'
import { isAlipaySandboxBuild } from './service-lanes'
import { captureConsumerScope, consumerServiceContext } from './service-runtime'
import type { SessionRestoreState } from './session-restore'

export type { ConsumerSession, SignInHandle } from './consumer-lane-clients'
export type { ConsumerAuthHooks } from './create-consumer-auth'
export type { SessionEvent, SessionLease, SessionRecord } from './session-holder'
export type { SessionRestoreState } from './session-restore'

const hooks: ConsumerAuthHooks = {}
let instance: ConsumerAuth | undefined

/** Made on first use, so that this module can be loaded without a phone around it. */
function auth(): ConsumerAuth {
  instance ??= createConsumerAuth({
    channel: __PHONE__ ? 'native' : 'web',
    backend: __PHONE__
      ? createSecureNativeTokenStore({ usesSandboxSlot: isAlipaySandboxBuild() })
      : createMemoryTokenStore(),
    isRelease: isReleaseBuild(),
    fetcher: createNativeFetcher(),
    captureScope: captureConsumerScope,
    lanes: consumerServiceContext,
    hooks,
  })
  return instance
}

/** The app calls this once, before anything else here. A released app doesn't start where it can't keep a secret. */
export function connectConsumerAuth(connections: ConsumerAuthHooks): void {
  const needsSecureStore = __PHONE__ && isReleaseBuild()
  if (needsSecureStore && !shellModule('lumo-secure-session')) throw new Error('release_secure_store_required')
  Object.assign(hooks, connections)
}

/** What the client asks before every request. Requests that are sent without the client ask, too. It throws when it refuses. */
export const guardConsumerRequest: NonNullable<ConsumerAuthHooks['guardRequest']> = (url, method, body) =>
  hooks.guardRequest?.(url, method, body)

/** The one road to the server. What outlives its session fails with "consumer_session_changed". */
export const getConsumerApiClient = (): RequestClient => auth().lanes.client
export const getConsumerSession = (): ConsumerSession => auth().lanes.session
export const getConsumerSessionSecretStore = (): RefreshTokenStore => auth().store

export const restoreConsumerSessionState = (): Promise<SessionRestoreState> => auth().restoreSessionState()
export const restoreConsumerSession = async (): Promise<boolean> =>
  (await restoreConsumerSessionState()).state === 'authenticated'

/** True while an account is being closed and nobody else has signed in. */
export const hasPendingAccountClosure = (): boolean => auth().closure.isPending()
/** Asks about the closure, or with a body changes it, in the name of the account that is being closed. */
export const requestConsumerClosureRecovery = (path: string, body?: string): Promise<ApiResponse> =>
  auth().closure.request(path, body)
export const enterAccountClosureRecovery = (): Promise<void> => auth().closure.enter()
export const clearAccountClosureRecovery = (): Promise<void> => auth().closure.leave()

/** For the sign-in service, the only one that makes sessions. */
export const consumerLaneClients: Omit<ConsumerLaneClients, 'session' | 'client' | 'restoreSession'> = {
  withCookieSessionChange: (action, kind) => auth().lanes.withCookieSessionChange(action, kind),
  capture: (check, lane) => auth().lanes.capture(check, lane),
  select: (lane) => auth().lanes.select(lane),
  clearPersisted: () => auth().lanes.clearPersisted(),
  readStoredRefreshToken: () => auth().lanes.readStoredRefreshToken(),
}
