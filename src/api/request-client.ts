import { pause } from '@/lib/pause'
import { randomHex } from '@/platform/random'
import { ApiClientError, failureFacts, isOutcomeUnknown, isRefreshRejected } from './api-client-error'
import { mapFailedResponse } from './map-failed-response'
import { createNativeFetcher } from './native-fetcher'
import { noteOwnChange, waitForOwnChanges } from './own-changes'
import type { ApiRequestOptions, ApiResponse } from './request-types'
import { envelopeData, sendRequest, type OutgoingRequest, type ServerReply } from './send-request'
import { isTokenEnding, type Realm, type SessionHolder, type SessionLease } from './session-holder'
import { createSessionRefresh, isGuestRefusal, type RefreshSettings } from './session-refresh'

export type { ApiRequestOptions, ApiResponse, Channel, RequestFetcher, SessionCoordination } from './request-types'

export interface RequestClient {
  readonly realm: Realm
  /** Sends to a path below the service's origin. Throws an `ApiClientError`. */
  request(path: string, options?: ApiRequestOptions): Promise<ApiResponse>
  /** Gives the new access token. A phone's guest becomes known with the refresh token that it has stored. */
  refreshSession(signal?: AbortSignal, storedRefreshToken?: string): Promise<string>
}

type Settings = Omit<RefreshSettings, 'session' | 'apiBaseUrl' | 'channel'>

export interface RequestClientOptions extends Partial<Settings> {
  session: SessionHolder
  apiBaseUrl: string
  channel: RefreshSettings['channel']
}

export const REFRESH_PATHS: Readonly<Record<Realm, string>> = {
  consumer: '/api/v1/auth/refresh',
  admin: '/api/v1/admin/auth/refresh',
}

const TIMEOUT_MS = 15_000
/** A guest may turn out to be signed in. What they read waits no longer for that. */
const GUEST_WAIT_MS = 800

export function createRequestClient(options: RequestClientOptions): RequestClient {
  const { session, sessionCoordination: coordination } = options
  const settings: RefreshSettings = {
    fetcher: createNativeFetcher(),
    timeoutMs: TIMEOUT_MS,
    refreshPath: REFRESH_PATHS[session.realm],
    createRequestId: () => randomHex(32),
    ...options,
  }
  const refresh = createSessionRefresh(settings)

  async function request(path: string, requestOptions: ApiRequestOptions = {}): Promise<ApiResponse> {
    const sending = { ...requestOptions, requestId: requestOptions.requestId ?? settings.createRequestId() }
    if (isRead(sending)) return exchange(path, sending)
    let failure: unknown
    try {
      return await exchange(path, sending)
    } catch (error) {
      failure = error
      throw error
    } finally {
      // Also after a refusal: web views repeat a call by themselves when its connection breaks, and the server may then refuse what
      // it has just done.
      noteOwnChange(path, failure)
    }
  }

  async function exchange(path: string, sending: OutgoingRequest): Promise<ApiResponse> {
    const lease = session.captureSession()
    const agreement = isRead(sending) ? waitForOwnChanges() : undefined
    if (agreement) await whileLeased(lease, agreement, sending.requestId)
    const reply = await (sending.auth === 'anonymous'
      ? sendRequest(settings, path, sending)
      : sendInSession(path, sending, lease))
    const requestId = reply.headers.get('X-Request-ID') ?? sending.requestId
    if (!reply.isOk) throw mapFailedResponse(reply, requestId)
    const data = sending.responseMode ? reply.body : envelopeData(reply.body)
    return { data, status: reply.status, requestId, headers: reply.headers }
  }

  async function sendInSession(path: string, sending: OutgoingRequest, lease: SessionLease): Promise<ServerReply> {
    const { requestId, signal, skipAuthRefresh = false } = sending
    const inSession = <T>(step: Promise<T>): Promise<T> => whileLeased(lease, step, requestId)
    const send = (accessToken?: string) => inSession(sendRequest(settings, path, { ...sending, accessToken }))
    const synchronize = async () => coordination && inSession(coordination.synchronize(lease, signal))

    const findToken = async (): Promise<string | undefined> => {
      await synchronize()
      const held = session.getAccessToken()
      if (skipAuthRefresh) return held
      if (held && isTokenEnding(session)) return inSession(renewEnding(held, signal))
      return refresh.isRunning() ? inSession(renew(undefined, signal)) : held
    }

    // Also another window may be asking just now who is there.
    const isGuestReading = !session.getAccessToken() && isRead(sending)
    const accessToken = await (isGuestReading ? inSession(shortly(findToken())) : findToken())
    const reply = await send(accessToken)
    if (reply.status !== 401 || skipAuthRefresh) return reply

    // Whoever has just closed their account is refused when the web view repeats that. The refresh asks whether they have.
    if (!isRead(sending)) noteOwnChange(path)
    await synchronize()
    const held = session.getAccessToken()
    const isRenewed = Boolean(held) && held !== accessToken
    const fresh = isRenewed ? held : await inSession(renew(accessToken, signal))
    return fresh === undefined ? reply : send(fresh)
  }

  /** Nothing when nobody is signed in: then the server's first refusal is the answer. */
  async function renew(rejectedAccessToken?: string, signal?: AbortSignal): Promise<string | undefined> {
    const isGuest = !session.getAccessToken()
    if (settings.channel === 'native' && !session.getRefreshToken() && !refresh.isRunning()) return undefined
    try {
      return await refresh.run(signal, rejectedAccessToken)
    } catch (error) {
      if (isGuestRefusal(settings, error) || (isGuest && isRefreshRejected(error))) {
        // The browser has lost its cookie. While the token lasts, a 401 may speak of a mistyped code.
        const isHeld = rejectedAccessToken === session.getAccessToken()
        if (isHeld && isTokenEnding(session)) session.emitInvalidated('refresh_failed')
        return undefined
      }
      const { status = 500 } = failureFacts(error)
      if (status >= 500 || isRefreshRejected(error)) throw error
      // It speaks of the renewal. What was asked for may well be there.
      throw new ApiClientError('refresh_failed', 'Session not renewed', { cause: error })
    }
  }

  /**
   * What is for everybody is answered with an ended token, too, but as to a guest: a 401 never comes. When the token just can't be
   * renewed, the call leaves with it all the same, so that such pages stay readable.
   */
  async function renewEnding(accessToken: string, signal?: AbortSignal): Promise<string> {
    try {
      return await refresh.run(signal, accessToken)
    } catch (error) {
      const hasNoAnswer = failureFacts(error).status === undefined && isOutcomeUnknown(error)
      const isSessionOver = isRefreshRejected(error) && !isGuestRefusal(settings, error)
      if (hasNoAnswer || isSessionOver) throw error
      return accessToken
    }
  }

  /** The server refuses what isn't for guests, and then the token is waited for. */
  const shortly = (token: Promise<string | undefined>): Promise<string | undefined> =>
    Promise.race([token.catch(() => undefined), pause(GUEST_WAIT_MS)])

  return {
    realm: session.realm,
    request,
    refreshSession: (signal, storedRefreshToken) => refresh.run(signal, session.getAccessToken(), storedRefreshToken),
  }
}

const isRead = ({ method = 'GET' }: ApiRequestOptions): boolean => method === 'GET'

/** Every wait may outlive the session. */
async function whileLeased<T>(lease: SessionLease, step: Promise<T>, requestId: string): Promise<T> {
  const result = await step
  if (!lease.isCurrent()) throw new ApiClientError('aborted', 'Request session replaced', { requestId })
  return result
}
