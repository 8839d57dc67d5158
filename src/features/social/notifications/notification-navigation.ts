import type { QueryRecord } from '@/lib/query'
import { openPage, type NavigationOutcome } from '@/platform/page-host'
import { NOTIFICATION_PAGES } from '../inbox/notification-kinds'

/** Null: it may not be opened, and nothing happens. */
export const openAllowListedNotificationRoute = (
  routePath: string,
  params: QueryRecord,
): Promise<NavigationOutcome> | null => (NOTIFICATION_PAGES.has(routePath) ? openPage(`/${routePath}`, params) : null)
