/*
 * Fetches a poster's picture with the reader's token and wraps the local file in a handle that
 * knows whether it may still be used. The address is checked against the service and the premiere
 * before any token is attached. The session is captured before the request and compared again
 * before each attempt, after the download and whenever the handle is asked, so a file fetched for
 * one person is not handed to the next.
 */
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { parseHttpsOrigin, type HttpsAddress } from '@/lib/https-origin'
import { whileSame } from '@/lib/while-same'
import { posterAssetPath } from './post-event-records'
import { defaultPosterPort, PosterDownloadError, type PosterPort } from './poster-port'

export interface PosterDownload {
  assetUrl: string
  premiereId: string
  /** What the page shows. */
  source: string
  file: string
  /** Whether it may still be used: the same person, and nobody has released it. */
  current(): boolean
  release(): void
}

// eslint-disable-next-line no-control-regex
const IS_SAFE_ID = /^(?!\.{1,2}$)[^\s\u0000-\u001f\u007f-\u009f/\\]+$/
/** The service of developers and tests has no certificate. */
const LOCAL = /^http(?=:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:\/|$))/

function parseServiceAddress(text: string): HttpsAddress | null {
  if (!LOCAL.test(text)) return parseHttpsOrigin(text)
  const address = parseHttpsOrigin(text.replace(LOCAL, 'https'))
  return address && { ...address, origin: address.origin.replace('https', 'http') }
}

/** The token goes to the poster of this premiere at this service, and nowhere else. */
function resolvePosterUrl(assetUrl: string, premiereId: string, serviceUrl: string): string {
  const service = parseServiceAddress(serviceUrl)
  const basePath = service?.path.replace(/\/$/, '') ?? ''
  // A base path with percent signs, double slashes or dot segments could be read in more than one
  // way, which would make the comparison of paths below unreliable.
  const isPlainBase = !/%|\/\/|\/\.{1,2}(?:\/|$)/.test(basePath)
  if (!service || !isPlainBase || !IS_SAFE_ID.test(premiereId)) throw new Error('poster_asset_unavailable')
  const posterPath = posterAssetPath(premiereId)
  // A bare path is completed with the service's own origin and base path. A full address must
  // match both exactly.
  if (assetUrl === posterPath) return service.origin + basePath + posterPath
  const asset = parseServiceAddress(assetUrl)
  if (asset?.origin !== service.origin || asset.path !== basePath + posterPath) {
    throw new Error('poster_asset_unavailable')
  }
  return assetUrl
}

/** Gives the picture of a poster as a local file. Without an account it is only asked for where guests may see it. */
export async function downloadPremierePoster(
  assetUrl: string,
  premiereId: string,
  port: PosterPort = defaultPosterPort(),
  { allowAnonymous = false }: { allowAnonymous?: boolean } = {},
): Promise<PosterDownload> {
  // Read anew for every attempt, so the second one carries the refreshed token.
  const readToken = () => getConsumerSession().getAccessToken()
  const url = resolvePosterUrl(assetUrl, premiereId, captureConsumerScope().origin || port.serviceOrigin)
  const isSamePerson = whileSame(captureSessionCurrency(), captureConsumerScope, getAccountState().getAccountId)
  const isAnonymous = allowAnonymous && !readToken() && !getAccountState().getAccountId()
  let isReleased = false
  const current = (): boolean => !isReleased && isSamePerson()

  function requireCurrent(): void {
    if (!current()) throw new Error('poster_session_changed')
  }

  function attempt(): Promise<string> {
    const token = readToken()
    requireCurrent()
    // Guests must have no token and everybody else must have one. If a guest gains a token, or a
    // member loses theirs, both sides are equal and the attempt stops.
    if (Boolean(token) === isAnonymous) throw new Error('poster_session_changed')
    return port.download(url, token ? { Authorization: `Bearer ${token}` } : {})
  }

  const file = await attempt().catch(async (error: unknown) => {
    const isRefused = error instanceof PosterDownloadError && error.status === 401
    // Only a 401 for a signed-in person who is still the same earns a second attempt. That one has
    // no handler of its own, so another 401 reaches the caller.
    if (!isRefused || isAnonymous || !current()) throw error
    await getConsumerApiClient().refreshSession()
    return attempt()
  })
  // The person may have changed while the file was on its way.
  requireCurrent()
  const source = port.source(file)
  return {
    assetUrl,
    premiereId,
    source,
    file,
    current,
    release(): void {
      // The port is told once, however often the holder releases.
      if (isReleased) return
      isReleased = true
      port.release(source)
    },
  }
}
