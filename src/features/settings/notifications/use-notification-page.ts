import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onShow, usePage } from '@/platform/page-host'
import { useNotificationSwitches } from './notification-switches'

/** A page with switches for notifications. They are read again at each show. */
export function useNotificationPage() {
  const page = usePage()
  const notifications = useNotificationSwitches()
  onShow(() => {
    if (requireConsumerSession(currentRouteForRedirect(page))) void notifications.load()
  })
  return notifications
}
