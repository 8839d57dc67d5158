import { isObjectRecord } from '@/lib/object-record'
import { pause } from '@/lib/pause'
import { ageMs, serverNowMs } from '@/platform/clock'
import { ApiClientError, failureFacts, isRefreshRejected } from './api-client-error'
import { mapFailedResponse } from './map-failed-response'
import { raceWithTimeout } from './race-with-timeout'
import type { SessionCoordination } from './request-types'
import { envelopeData, sendRequest, type ServerReply, type Transport } from './send-request'
import { ACCOUNT_CLOSING, type SessionHolder, type SessionLease, type SessionRecord } from './session-holder'

export interface RefreshSettings extends Transport {
  session: SessionHolder
  refreshPath: string
  createRequestId(): string
  nativeDevicePlatform?: () => string | undefined
  sessionCoordination?: SessionCoordination
  /** Asked before a session is given up: its token may be all that somebody has to keep an account that is being closed. */
  isAccountClosing?: (refreshToken: string) => Promise<boolean>
  /** Only on the phone. A token that isn't wanted any more when its turn comes isn't stored. */
  storeRefreshToken?: (refreshToken: string, isWanted: () => boolean) => Promise<void>
}

export interface SessionRefresh {
  /**
   * Joins the refresh under way, or starts one. Gives the new access token. A phone's guest has no refresh token at hand,
   * only perhaps the stored one of who was signed in before; they stay a guest until the new session is there.
   */
  run(signal?: AbortSignal, rejectedAccessToken?: string, storedRefreshToken?: string): Promise<string>
  isRunning(): boolean
}

interface RunningRefresh {
  lease: SessionLease
  accessToken: Promise<string>
}

/** From this refusal in a row on, the server isn't asked again for a while. The first ones hold nobody up. */
const FIRST_HEEDED_REFUSAL = 3
const REFUSED_PAUSE_MS = 10_000
const LONGEST_PAUSE_MS = 60_000

const REFRESH_TEXTS = { timeout: 'Refresh timed out', aborted: 'Refresh aborted', failed: 'Refresh network failure' }

/** One refresh for everybody: however many requests are refused together, the server is asked once. */
export function createSessionRefresh(settings: RefreshSettings): SessionRefresh {
  const { session, timeoutMs, sessionCoordination: coordination } = settings
  const tokens = createTokenKeeper(settings)
  let running: RunningRefresh | undefined
  let refusals = 0
  /** The last one that is heeded. */
  let refusal: { failure: ApiClientError; atMs: number; pauseMs: number } | undefined
  // Told when a refresh has worked, and when somebody signs in: guests of a browser are refused each time.
  session.subscribe(() => {
    refusals = 0
    refusal = undefined
  })

  // A refresh of a replaced session runs on until it finds out; the new session gets one of its own.
  const isRunning = (): boolean => running?.lease.isCurrent() === true

  function start(rejectedAccessToken?: string, refreshToken = session.getRefreshToken()): RunningRefresh {
    const lease = session.captureSession()
    const operation = (signal: AbortSignal): Promise<string> => {
      const isOwned = (): boolean => lease.isCurrent() && running === refresh && !signal.aborted
      const perform = (): Promise<string> => fetchSession(settings, { lease, refreshToken, tokens, signal, isOwned })
      return coordination ? coordination.refresh({ lease, signal, rejectedAccessToken, perform }) : perform()
    }
    const accessToken = raceWithTimeout(operation, {
      timeoutMs,
      timeoutError: new ApiClientError('timeout', REFRESH_TEXTS.timeout),
    })
    const refresh = { lease, accessToken }
    const finish = (failure?: unknown): void => {
      if (running === refresh) running = undefined
      noteOutcome(failure)
    }
    void accessToken.then(() => finish(), finish)
    return refresh
  }

  function noteOutcome(failure?: unknown): void {
    if (!(failure instanceof ApiClientError) || failure.status === undefined) return
    refusals += 1
    if (refusals >= FIRST_HEEDED_REFUSAL) refusal = { failure, atMs: Date.now(), pauseMs: readPauseMs(failure) }
  }

  return {
    isRunning,
    async run(signal, rejectedAccessToken, storedRefreshToken) {
      const abortError = new ApiClientError('aborted', 'Refresh wait aborted')
      if (signal?.aborted) throw abortError
      if (!running || !isRunning()) {
        // Whoever has no token is just being restored, which keeps a pace of its own.
        if (refusal && session.getAccessToken() && ageMs(refusal.atMs) < refusal.pauseMs) throw refusal.failure
        running = start(rejectedAccessToken, storedRefreshToken)
      }
      const { accessToken } = running
      if (!signal) return accessToken
      const timeoutError = new ApiClientError('timeout', 'Refresh wait timed out')
      return raceWithTimeout(() => accessToken, { timeoutMs, signal, timeoutError, abortError })
    },
  }
}

/** `Retry-After` tells seconds, or a time. */
function readPauseMs({ responseHeaders }: ApiClientError): number {
  const told = responseHeaders?.get('Retry-After') ?? ''
  const pauseMs = Number(told) * 1000 || Date.parse(told) - serverNowMs()
  return pauseMs > 0 ? Math.min(pauseMs, LONGEST_PAUSE_MS) : REFUSED_PAUSE_MS
}

interface RefreshOwner {
  lease: SessionLease
  refreshToken?: string
  tokens: TokenKeeper
  signal: AbortSignal
  isOwned(): boolean
}

async function fetchSession(settings: RefreshSettings, owner: RefreshOwner): Promise<string> {
  const { lease, tokens, signal, isOwned } = owner
  const requestId = settings.createRequestId()
  const assertOwned = (): void => {
    if (!isOwned()) throw new ApiClientError('aborted', 'Refresh ownership expired', { requestId })
  }
  async function send(token?: string): Promise<ServerReply> {
    const sending = { method: 'POST', body: buildBody(settings, requestId, token), signal, requestId }
    const answer = await sendRequest(settings, settings.refreshPath, sending, REFRESH_TEXTS)
    assertOwned()
    return answer
  }
  let { refreshToken } = owner
  let reply = await send(refreshToken)
  const unstored = tokens.readUnstored()
  if (unstored && !reply.isOk && isRefreshRejected(mapFailedResponse(reply, requestId))) {
    // Some servers take each token only once.
    refreshToken = unstored
    reply = await send(refreshToken)
  }
  if (!reply.isOk) throw await refuse(settings, { reply, requestId, assertOwned })

  const record = readSession(reply, refreshToken)
  if (!record) {
    const { status } = reply
    throw new ApiClientError('refresh_failed', 'Refresh response missing accessToken', { requestId, status })
  }
  settings.sessionCoordination?.beforeCommit(record)
  if (!lease.commit({ ...record, refreshToken })) {
    throw new ApiClientError('aborted', 'Refresh session replaced', { requestId })
  }
  if (record.refreshToken && record.refreshToken !== refreshToken) void tokens.keep(record.refreshToken, lease)
  return record.accessToken
}

type TokenKeeper = ReturnType<typeof createTokenKeeper>

/**
 * A refresh token is used once it is stored, since the phone may die at any moment: the server takes the older one until then,
 * and answers with the same new one. The session goes on meanwhile, also while the phone's store fails.
 */
function createTokenKeeper({ session, storeRefreshToken }: RefreshSettings) {
  let newest: { refreshToken: string; lease: SessionLease } | undefined
  const readUnstored = (): string | undefined => (newest?.lease.isCurrent() ? newest.refreshToken : undefined)

  return {
    /** The newest refresh token, while the phone hasn't stored it. */
    readUnstored,
    async keep(refreshToken: string, lease: SessionLease): Promise<void> {
      if (readUnstored() === refreshToken) return
      const own = { refreshToken, lease }
      newest = own
      const isWanted = (): boolean => newest === own && lease.isCurrent()
      for (let pauseMs = 1000; isWanted(); pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
        try {
          await storeRefreshToken?.(refreshToken, isWanted)
          if (!isWanted()) return
          session.setRefreshToken(refreshToken)
          newest = undefined
        } catch {
          await pause(pauseMs)
        }
      }
    },
  }
}

function buildBody(settings: RefreshSettings, requestId: string, refreshToken?: string): string {
  const { channel, nativeDevicePlatform } = settings
  if (channel === 'web') return JSON.stringify({ clientChannel: 'web' })
  if (!refreshToken) {
    throw new ApiClientError('refresh_failed', 'Missing refresh token for native channel', { requestId })
  }
  return JSON.stringify({ refreshToken, clientChannel: 'native', platform: nativeDevicePlatform?.() })
}

/** Only a refresh token that the server has given up ends the session; everything else may pass. */
async function refuse(
  settings: RefreshSettings,
  { reply, requestId, assertOwned }: { reply: ServerReply; requestId: string; assertOwned(): void },
): Promise<ApiClientError> {
  const { session, isAccountClosing } = settings
  const error = mapFailedResponse(reply, requestId)
  if (!isRefreshRejected(error) || isGuestRefusal(settings, error)) return error
  const refreshToken = session.getAccessToken() && session.getRefreshToken()
  const isClosing = refreshToken && (await isAccountClosing?.(refreshToken))
  assertOwned()
  session.emitInvalidated(isClosing ? ACCOUNT_CLOSING : error.code)
  return error
}

/** In a browser this code only says that nobody was signed in. */
export function isGuestRefusal({ channel }: Pick<RefreshSettings, 'channel'>, error: unknown): boolean {
  return channel === 'web' && failureFacts(error).serverCode === 'refresh_token_required'
}

function readSession({ body }: ServerReply, heldRefreshToken?: string): SessionRecord | undefined {
  const data = envelopeData(body)
  if (!isObjectRecord(data)) return undefined
  const text = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined)
  const accessToken = text(data.accessToken)
  return accessToken === undefined
    ? undefined
    : {
        accessToken,
        refreshToken: text(data.refreshToken) ?? heldRefreshToken,
        accessExpiresAt: text(data.accessExpiresAt),
        refreshExpiresAt: text(data.refreshExpiresAt),
      }
}
