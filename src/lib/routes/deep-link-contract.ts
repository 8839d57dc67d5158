import { ENVIRONMENT_ORIGINS } from '../environments'

export interface ContractScreen {
  readonly screenId: string
  /** Without a leading slash. */
  readonly routePath: string
  readonly allowedParams: readonly string[]
  readonly requiresAuth: boolean
  /** "verified-link" for screens that shared links open, "internal" for those that the app links to itself. */
  readonly linkPolicy: 'internal' | 'verified-link'
  /** The screen that an accepted link reports instead. */
  readonly aliasOf?: string
}

export const OWN_DOMAIN = 'tavlo.example'
/** A host that holds one of these without being ours wants to be taken for us. */
export const LOOK_ALIKE_DOMAINS = [OWN_DOMAIN, 'lumo.example']

const { production, test, staging } = ENVIRONMENT_ORIGINS
const SITES = [production.share, production.h5, test.share, test.h5, staging.h5].map((origin) =>
  origin.replace('https://', ''),
)

/** The screens that a link may open, with all that it may carry there. Anything else a link says is refused. */
const SCREENS: readonly ContractScreen[] = [
  internal('pages/trailer/promo-creation', 'workId novelVersionId source scenario creationId new newCreationKey'),
  shared('pages/h5/share-page', 'id from t inv'),
  shared('pages/h5/premiere-live-share', 'premiereId inv'),
  shared('pages/h5/share-landing', 'id from t inv', { aliasOf: 'share-page' }),
  shared('pages/consume/user-profile', 'userId inv'),
  internal('pages/consume/drama-detail', 'id'),
  internal(
    'pages/consume/novel-read-content',
    'novelId releaseId id t chapter storyPreview storyId draftSequence shared',
  ),
  internal('pages/consume/novel-directory', 'novelId releaseId id t'),
  shared('pages/h5/h5-invite', 'id inviteId'),
  shared('pages/h5/h5-accept', 'id inviteId inv'),
  shared('pages/h5/h5-chat', 'id inviteId'),
  shared('pages/h5/h5-complete', 'id inviteId'),
  shared('pages/launch/support-h5', 'launchId from premiereId sig inv'),
  shared('pages/cast/cast-accept', 'invitationId capability role inv'),
  shared('pages/social/add-friend', 'targetUserId targetPublicUserId inv', { requiresAuth: true }),
  internal('pages/launch/conference', 'state'),
  internal('pages/launch/premiere-drama-detail', 'premiereId inv'),
  internal('pages/launch/conference-lobby', 'premiereId'),
  internal('pages/launch/conference-check-in', 'premiereId'),
  internal('pages/launch/conference-room', 'premiereId role'),
  internal('pages/launch/conference-theater', 'premiereId'),
  internal('pages/launch/conference-creator-ready', 'premiereId'),
  internal('pages/launch/conference-pre-ad', 'premiereId'),
  internal('pages/launch/conference-live', 'premiereId'),
  internal('pages/launch/conference-live-creator', 'premiereId'),
  internal('pages/launch/conference-credits', 'premiereId'),
  internal('pages/launch/conference-curtain-call', 'premiereId'),
  shared('pages/launch/conference-premiere-poster', 'premiereId inv'),
  internal('pages/launch/conference-report', 'premiereId'),
  internal('pages/launch/my-launch-invite-watch', 'premiereId tier', { requiresAuth: true }),
  shared('pages/launch/launch-watch-reserve-h5', 'inviteId from premiereId sig inv'),
  shared('pages/launch/watch-reserve-success', ''),
  internal('pages/consume/home', ''),
  shared('pages/h5/app-download', 'from platform inv'),
  internal('pages/create/create-entry', 'chatId chatOperation conversationId', { requiresAuth: true }),
  internal('pages/me/mine-home', '', { requiresAuth: true }),
  internal('pages/me/points-tasks', '', { requiresAuth: true }),
  internal('pages/me/points-referrals', '', { requiresAuth: true }),
]

export const DEEP_LINK_CONTRACT = {
  allowedHttpsHosts: [...new Set([...SITES, OWN_DOMAIN, `www.${OWN_DOMAIN}`, `m.${OWN_DOMAIN}`])],
  allowedSchemes: ['lumo'],
  httpsPathPrefixes: ['/l/', '/link/', '/pages/'],
  /** Compared in lower case. */
  forbiddenQueryKeys: (
    'token access_token accesstoken refresh_token refreshtoken password authorization bearer redirect url returnurl ' +
    'next cmd command code'
  ).split(' '),
  screens: Object.fromEntries(SCREENS.map((screen) => [screen.screenId, screen])),
  intent: { defaultTtlMs: 900_000 },
}

type ScreenExtras = Partial<Pick<ContractScreen, 'requiresAuth' | 'aliasOf'>>

function internal(routePath: string, params: string, extras?: ScreenExtras): ContractScreen {
  return {
    screenId: routePath.slice(routePath.lastIndexOf('/') + 1),
    routePath,
    allowedParams: params ? params.split(' ') : [],
    requiresAuth: false,
    linkPolicy: 'internal',
    ...extras,
  }
}

function shared(routePath: string, params: string, extras?: ScreenExtras): ContractScreen {
  return { ...internal(routePath, params, extras), linkPolicy: 'verified-link' }
}
