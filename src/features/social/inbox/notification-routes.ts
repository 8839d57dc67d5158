export interface NotificationRoute {
  routePath: string
  /** The query key that carries the resource's id. Lists have none. */
  idParam?: string
}

/** The page that opens what a notification is about. */
export const NOTIFICATION_ROUTES: ReadonlyMap<string, NotificationRoute> = new Map(
  Object.entries({
    release: { routePath: 'pages/consume/drama-detail', idParam: 'id' },
    premiere: { routePath: 'pages/launch/conference-lobby', idParam: 'premiereId' },
    premiere_application: { routePath: 'pages/launch/conference-apply', idParam: 'dramaId' },
    cast: { routePath: 'pages/me/cast-reupload-detail', idParam: 'invitationId' },
    conversation: { routePath: 'pages/social/chat-thread', idParam: 'conversationId' },
    profile: { routePath: 'pages/social/message-following-detail', idParam: 'profileRef' },
    earnings: { routePath: 'pages/me/earnings-center' },
    support: { routePath: 'pages/me/support-tickets' },
    promo: { routePath: 'pages/trailer/promo-share-center', idParam: 'assetId' },
    novel: { routePath: 'pages/create/novel-editor', idParam: 'novelId' },
  }),
)
