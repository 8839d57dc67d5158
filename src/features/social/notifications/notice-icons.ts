import type { CandidateIconName } from '@/components/icon/candidate-icon-paths'
import type { NotificationScope } from '../inbox/inbox-texts'
import type { NotificationInboxRow } from './notification-inbox-row'

/** By what a notification tells of, or a list of them. */
export const NOTICE_ICONS: Readonly<Record<NotificationInboxRow['kind'] | NotificationScope, CandidateIconName>> = {
  interaction: 'message',
  system: 'bell',
  support: 'help',
  earnings: 'wallet',
  creation: 'fileText',
  all: 'bell',
  'system-inbox': 'bell',
}
