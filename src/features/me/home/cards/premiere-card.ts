/*
 * Turns a premiere into the texts, tone, date, metric and action that its card shows.
 * describePremiere picks them by status and leaves the details to small helpers: endOf tells the
 * two kinds of cancellation apart, supportGoal and dateLabel supply texts for values that aren't
 * known. supportPercent and premiereTitle are asked for separately, the latter with the video's
 * work where there is one. Nothing is stored between calls.
 */
import type { WorkItem } from '@/features/create/works/work-item'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { OWN_PREMIERE_STATES } from '@/features/launch/apply/own-premiere-states'
import { PREMIERE_COPY } from '@/features/launch/apply/premiere-copy'
import { formatPremiereTime } from '@/lib/date-time'
import type { WorkStatusTone } from '@/lib/work-status'
import { withChineseDate } from './mine-card-texts'

export type PremiereActionKind = 'invite-support' | 'invite-watch' | 'enter' | 'reapply'

/** How a premiere stands, as its card in the me tab tells it. */
export interface PremiereStanding {
  state: string
  tone: WorkStatusTone
  situation: string
  /** Of the date that counts now, or no longer. */
  datePrefix: string
  date: string
  /**
   * Set only when the support goal was missed, not when a premiere was called off or has ended.
   */
  isExpired?: boolean
  /**
   * Missing once a premiere has ended, was called off or has an unknown status.
   */
  metric?: 'support' | 'reservations'
  action?: { kind: PremiereActionKind; label: string }
}

const COPY = PREMIERE_COPY
const REAPPLY = { kind: 'reapply', label: COPY.reapplyPremiere } as const

export function describePremiere(premiere: MyPremiereItem): PremiereStanding {
  const slot = { datePrefix: COPY.myLaunchListSlotPrefix, date: dateLabel(premiere.slotLabel) }
  // There is no default branch: with strict type checks, a new status fails to compile until it
  // gets a case of its own.
  switch (premiere.status) {
    case 'booking':
      return {
        state: COPY.booking,
        tone: 'warning',
        situation: supportGoal(premiere.threshold),
        datePrefix: COPY.myLaunchListDeadlinePrefix,
        date: dateLabel(premiere.deadlineAt),
        metric: 'support',
        action: { kind: 'invite-support', label: COPY.inviteSupport },
      }
    case 'scheduled':
    case 'live':
      return {
        state: COPY.reserveSuccess,
        tone: 'success',
        situation: COPY.myLaunchSituationLocked,
        ...slot,
        metric: 'reservations',
        action:
          premiere.status === 'live'
            ? { kind: 'enter', label: COPY.enterPremiere }
            : { kind: 'invite-watch', label: COPY.myLaunchListInviteWatch },
      }
    case 'cancelled':
      // endOf must be spread after slot. For a missed goal its datePrefix replaces the one of the
      // slot, while the slot's date stays; for one called off, both stay.
      return { situation: COPY.canReselect, ...slot, ...endOf(premiere), action: REAPPLY }
    case 'ended':
      return { state: COPY.ended, tone: 'neutral', situation: COPY.myLaunchSituationEnded, ...slot }
    case 'unknown': {
      const { label: state, standing } = OWN_PREMIERE_STATES.unknown.row
      return { state, tone: 'neutral', situation: standing(premiere), ...slot }
    }
  }
}

/** Too few people have supported it, or it was called off. */
const endOf = ({ cancelReason }: MyPremiereItem) =>
  cancelReason === 'assist_threshold_unmet'
    ? ({
        state: COPY.myLaunchListFailed,
        tone: 'danger',
        datePrefix: COPY.myLaunchListExpiredPrefix,
        isExpired: true,
        metric: 'support',
      } as const)
    : ({ state: COPY.cancelled, tone: 'neutral' } as const)

const supportGoal = (threshold: number): string =>
  threshold > 0
    ? `${COPY.myLaunchSituationSupportPrefix}${threshold}${COPY.myLaunchSituationSupportSuffix}`
    : COPY.myLaunchSituationTargetUnknown

/**
 * Blank and "—" both read 待确认. A text that formatPremiereTime can't format is kept, and only a
 * date such as 2025-06-21 at its start is rewritten.
 */
function dateLabel(given: string): string {
  const label = given.trim()
  return !label || label === '—' ? '待确认' : withChineseDate(formatPremiereTime(label) ?? label)
}

/**
 * 30 of 120 gives 25, and 150 of 120 stops at 100. A threshold of 0 gives 0 instead of a division
 * by zero. The result isn't rounded.
 */
export const supportPercent = ({ assistCount, threshold }: MyPremiereItem): number =>
  threshold > 0 ? Math.min(100, Math.max(0, (assistCount / threshold) * 100)) : 0

/** The server puts an id in place of a title that it doesn't know. */
export function premiereTitle({ id, dramaId, dramaTitle }: MyPremiereItem, work: WorkItem | undefined): string {
  // The video's own title wins, then the premiere's unless it is merely an id, then the fallback
  // text. Blank titles are passed over too, since each step uses ||.
  const title = dramaTitle.trim()
  const isKnown = title !== id && title !== dramaId
  return work?.title.trim() || (isKnown && title) || COPY.myLaunchTitleFallback
}
