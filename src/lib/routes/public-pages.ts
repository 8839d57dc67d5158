import type { PageRoute } from './page-routes'

/** What a shared link is for. */
export type ShareLinkKind =
  | 'release'
  | 'profile'
  | 'interview'
  | 'premiere'
  | 'premiere_live'
  | 'premiere_poster'
  | 'download'

export interface PublicPage {
  /** All that a link to it may carry, parted by blanks. "inv" tells who has shared it. */
  readonly params: string
  /** "verified-link" for pages that shared links open, "internal" for those that the app links to itself. */
  readonly linkPolicy: 'internal' | 'verified-link'
  /**
   * "at-once": what people share with those who may have no account opens before it is known who is signed in. The other pages
   * ask only once: for the seat at a premiere, for instance, or the words that somebody has begun to write.
   */
  readonly opens: 'at-once' | 'when-known' | 'signed-in'
  /** What a message shows in place of such a link, and the parameter that names it. Null: the link stays text. */
  readonly card: { readonly kind: ShareLinkKind; readonly idParam: string } | null
  /** The screen that an accepted link reports instead. */
  readonly aliasOf?: string
}

type InvitationPage = Extract<PageRoute, `pages/h5/${string}`>

/** The pages that a link may open. Anything else a link says is refused. */
export const PUBLIC_PAGES = {
  'pages/trailer/promo-creation': internal('workId novelVersionId source scenario creationId new newCreationKey'),
  'pages/h5/share-page': shared('id from t inv', 'at-once', { kind: 'release', idParam: 'id' }),
  'pages/h5/premiere-live-share': shared('premiereId inv', 'at-once', { kind: 'premiere_live', idParam: 'premiereId' }),
  'pages/h5/share-landing': { ...shared('id from t inv', 'at-once', null), aliasOf: 'share-page' },
  'pages/consume/user-profile': shared('userId inv', 'at-once', { kind: 'profile', idParam: 'userId' }),
  'pages/consume/drama-detail': internal('id', 'at-once'),
  'pages/consume/novel-read-content': internal(
    'novelId releaseId id t chapter storyPreview storyId draftSequence shared',
  ),
  'pages/consume/novel-directory': internal('novelId releaseId id t'),
  'pages/h5/h5-invite': shared('id inviteId', 'when-known', null),
  'pages/h5/h5-accept': shared('id inviteId inv', 'at-once', { kind: 'interview', idParam: 'inviteId' }),
  'pages/h5/h5-chat': shared('id inviteId', 'when-known', null),
  'pages/h5/h5-complete': shared('id inviteId', 'when-known', null),
  'pages/launch/support-h5': shared('launchId from premiereId sig inv', 'at-once', null),
  'pages/cast/cast-accept': shared('invitationId capability role inv', 'at-once', null),
  'pages/social/add-friend': shared('targetUserId targetPublicUserId inv', 'signed-in', null),
  'pages/launch/conference': internal('state'),
  'pages/launch/premiere-drama-detail': {
    ...internal('premiereId inv', 'at-once'),
    card: { kind: 'premiere', idParam: 'premiereId' },
  },
  'pages/launch/conference-lobby': internal('premiereId'),
  'pages/launch/conference-check-in': internal('premiereId'),
  'pages/launch/conference-room': internal('premiereId role'),
  'pages/launch/conference-theater': internal('premiereId'),
  'pages/launch/conference-creator-ready': internal('premiereId'),
  'pages/launch/conference-pre-ad': internal('premiereId'),
  'pages/launch/conference-live': internal('premiereId'),
  'pages/launch/conference-live-creator': internal('premiereId'),
  'pages/launch/conference-credits': internal('premiereId'),
  'pages/launch/conference-curtain-call': internal('premiereId'),
  'pages/launch/conference-premiere-poster': shared('premiereId inv', 'at-once', {
    kind: 'premiere_poster',
    idParam: 'premiereId',
  }),
  'pages/launch/conference-report': internal('premiereId'),
  'pages/launch/my-launch-invite-watch': internal('premiereId tier', 'signed-in'),
  'pages/launch/launch-watch-reserve-h5': shared('inviteId from premiereId sig inv', 'at-once', {
    kind: 'premiere',
    idParam: 'premiereId',
  }),
  'pages/launch/watch-reserve-success': shared('', 'when-known', null),
  'pages/consume/home': internal(''),
  'pages/h5/app-download': shared('from platform inv', 'at-once', { kind: 'download', idParam: 'from' }),
  'pages/create/create-entry': internal('chatId chatOperation conversationId', 'signed-in'),
  'pages/me/mine-home': internal('', 'signed-in'),
  'pages/me/points-tasks': internal('', 'signed-in'),
  'pages/me/points-referrals': internal('', 'signed-in'),
  // An app that is too old for a document sends its user to the web.
  'pages/me/privacy-policy': internal(''),
  'pages/me/user-agreement': internal(''),
  'pages/me/settings-privacy-brief': internal(''),
  'pages/me/settings-info-collect': internal(''),
} satisfies Partial<Record<PageRoute, PublicPage>> & Record<InvitationPage, PublicPage>

/** The path of a link that this app opens. */
export type PublicPath = `/${keyof typeof PUBLIC_PAGES}`

export const PUBLIC_PATHS: ReadonlyMap<string, PublicPage> = new Map(
  Object.entries(PUBLIC_PAGES).map(([route, page]) => [`/${route}`, page]),
)

function internal(params: string, opens: PublicPage['opens'] = 'when-known'): PublicPage {
  return { params, opens, linkPolicy: 'internal', card: null }
}

function shared(params: string, opens: PublicPage['opens'], card: PublicPage['card']): PublicPage {
  return { params, opens, linkPolicy: 'verified-link', card }
}
