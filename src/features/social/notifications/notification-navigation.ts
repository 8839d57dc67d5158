import type { QueryRecord } from '@/lib/query'
import { openPage, type NavigationOutcome } from '@/platform/page-host'

/** The only pages that a notification may open, whatever the server names. */
const notificationDeepLinkAllowList: ReadonlySet<string> = new Set([
  'pages/social/message-system-detail',
  'pages/consume/drama-detail',
  'pages/social/chat-thread',
  'pages/social/message-earning-list',
  'pages/social/message-service-list',
  'pages/social/message-following-detail',
  'pages/social/watch-room',
  'pages/me/cast-reupload-detail',
  'pages/me/earnings-center',
  'pages/me/support-tickets',
  'pages/trailer/promo-share-center',
  'pages/create/novel-editor',
  'pages/consume/novel-read-content',
])

/** Null: it may not be opened, and nothing happens. */
export const openAllowListedNotificationRoute = (
  routePath: string,
  params: QueryRecord,
): Promise<NavigationOutcome> | null =>
  notificationDeepLinkAllowList.has(routePath) ? openPage(`/${routePath}`, params) : null
