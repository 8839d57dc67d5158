/** In the order in which the settings list them. */
export const NOTIFICATION_KINDS = ['interaction', 'system', 'earnings', 'support', 'creation'] as const
export type NotificationKind = (typeof NOTIFICATION_KINDS)[number]

interface TargetPage {
  /** Without a leading slash. */
  routePath: string
  /** The query key that carries the resource's id. Lists have none. */
  idParam?: string
}

interface NotificationTargetRow extends TargetPage {
  /** The notifications that may lead there. */
  from: readonly NotificationKind[]
  /** The server may name it, and the row then opens nothing. */
  isClosed?: true
}

/** What a notification may be about, and the page that opens it. */
export const NOTIFICATION_TARGETS = {
  none: { routePath: 'pages/social/message-system-detail', from: ['system'] },
  release: { routePath: 'pages/consume/drama-detail', idParam: 'id', from: ['interaction', 'system'] },
  conversation: { routePath: 'pages/social/chat-thread', idParam: 'conversationId', from: ['interaction'] },
  earnings: { routePath: 'pages/me/earnings-center', from: ['earnings'] },
  support: { routePath: 'pages/me/support-tickets', from: ['support'] },
  profile: { routePath: 'pages/social/message-following-detail', idParam: 'profileRef', from: ['interaction'] },
  // On purpose: people enter a premiere with their ticket.
  premiere: { routePath: 'pages/launch/conference-lobby', idParam: 'premiereId', from: ['system'], isClosed: true },
  cast: { routePath: 'pages/me/cast-reupload-detail', idParam: 'invitationId', from: ['interaction'] },
  promo: { routePath: 'pages/trailer/promo-share-center', idParam: 'assetId', from: ['system'] },
  novel: { routePath: 'pages/create/novel-editor', idParam: 'novelId', from: ['creation'] },
} as const satisfies Record<string, NotificationTargetRow>

type NotificationTargetName = keyof typeof NOTIFICATION_TARGETS
export const NOTIFICATION_TARGET_NAMES = Object.keys(NOTIFICATION_TARGETS) as NotificationTargetName[]

export const targetRowOf = (name: NotificationTargetName): NotificationTargetRow => NOTIFICATION_TARGETS[name]

/** A finished story is read, not edited. */
export const MANUSCRIPT_PAGE: TargetPage = { routePath: 'pages/consume/novel-read-content', idParam: 'novelId' }

/** The only pages that a notification may open, even if the server names others. */
export const NOTIFICATION_PAGES: ReadonlySet<string> = new Set([
  ...NOTIFICATION_TARGET_NAMES.map(targetRowOf).flatMap(({ routePath, isClosed }) => (isClosed ? [] : routePath)),
  MANUSCRIPT_PAGE.routePath,
  'pages/social/message-earning-list',
  'pages/social/message-service-list',
  'pages/social/watch-room',
])
