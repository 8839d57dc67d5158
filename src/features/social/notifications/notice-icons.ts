import type { CandidateIconName } from '@/components/icon/candidate-icon-paths'
import type { NotificationScope } from '../inbox/inbox-texts'
import { NOTIFICATION_KIND_ICONS } from '../inbox/notification-kinds'

/** By what a notification tells of, or a list of them. */
export const NOTICE_ICONS: Readonly<Record<NotificationScope, CandidateIconName>> = {
  ...NOTIFICATION_KIND_ICONS,
  all: 'bell',
  'system-inbox': 'bell',
}
