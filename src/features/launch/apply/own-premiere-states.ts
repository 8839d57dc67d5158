/*
 * Holds, for each status of a premiere, the words its author reads and the one action that is
 * offered. The list of premieres uses `row`, and the page of a single one uses `detail`; both sit
 * beside the shared `action`. The `standing` functions put current numbers into the text, so the
 * table itself never changes. The record's type demands an entry for each list status, so a new
 * one doesn't compile until it has its words here.
 */
import type { KnownPremiereState } from '../wire-rules'
import type { MyPremiereItem } from './my-premieres'
import { PREMIERE_COPY } from './premiere-copy'

/** What the author of a premiere can do for it now. */
export type SupportAction = 'invite-support' | 'invite-watch' | 'enter' | 'reapply' | 'none'

/**
 * What a caller has to gather for `detail`. `PremiereLockSnapshot` has no `remain`, so it must be
 * worked out from the threshold and the count. The bookings are called `reservationCount` here but
 * `watchReserveCount` in a list item.
 */
interface SupportCounts {
  assistCount: number
  threshold: number
  /** How many supporters are missing. */
  remain: number
  slotLabel: string
  deadlineAt: string
  reservationCount: number | null
}

interface OwnPremiereState {
  /** In the list of one's premieres. */
  row: { label: string; standing(premiere: MyPremiereItem): string }
  /** On its own page. */
  detail: {
    label: string
    /** Where its label doesn't say it all: how it stands, and what explains it. */
    standing?(counts: SupportCounts): readonly [title: string, caption: string]
    slotName: string
  }
  action: SupportAction
}

const LOCKED_SLOT = '锁定档期'
const UNKNOWN = '状态待确认'

/** What the author reads of a premiere, and can do for it. */
export const OWN_PREMIERE_STATES: Readonly<Record<MyPremiereItem['status'], OwnPremiereState>> = {
  booking: {
    row: {
      label: PREMIERE_COPY.booking,
      standing: ({ assistCount, threshold }) => `已 ${assistCount}/${threshold} 人助力`,
    },
    detail: {
      label: PREMIERE_COPY.booking,
      // With 48 of 60 supporters the title says that 12 are missing, and the caption gives the
      // deadline and the goal of 60. `remain` is printed as given, so it must not be negative.
      standing: ({ remain, threshold, deadlineAt }) => [
        `还差 ${remain} 人即可锁定档期`,
        `助力截止 ${deadlineAt} · 目标 ${threshold} 人`,
      ],
      slotName: '待锁定档期',
    },
    action: 'invite-support',
  },
  scheduled: {
    row: {
      label: PREMIERE_COPY.reserveSuccess,
      // A count of 0 is shown as 0; the dash stands for a count that isn't known.
      standing: ({ watchReserveCount }) => `${watchReserveCount ?? '—'} 人预约观看`,
    },
    detail: {
      label: PREMIERE_COPY.reserveSuccess,
      standing: ({ reservationCount, slotLabel }) => [
        `档期已锁定 · ${reservationCount ?? '—'} 人预约观看`,
        `${slotLabel} 开场`,
      ],
      slotName: LOCKED_SLOT,
    },
    action: 'invite-watch',
  },
  live: {
    row: { label: '首映中', standing: () => '首映礼进行中' },
    detail: { label: '直播中', slotName: LOCKED_SLOT },
    action: 'enter',
  },
  ended: {
    row: { label: PREMIERE_COPY.ended, standing: () => '首映礼已结束' },
    detail: { label: PREMIERE_COPY.ended, slotName: LOCKED_SLOT },
    action: 'none',
  },
  cancelled: {
    row: { label: '首映礼发起未成功', standing: () => '档期已释放，可重新申请' },
    detail: {
      label: PREMIERE_COPY.cancelled,
      standing: ({ assistCount, threshold }) => [
        '助力未达标 · 档期已释放',
        `截止时 ${assistCount}/${threshold} 人 · 可重新申请`,
      ],
      slotName: '已释放档期',
    },
    action: 'reapply',
  },
  unknown: {
    row: { label: UNKNOWN, standing: () => '可稍后查看进度' },
    detail: { label: UNKNOWN, slotName: LOCKED_SLOT },
    action: 'none',
  },
}

/**
 * A draft has no entry in the table, because list items don't have that status. Without the first
 * line the lookup would give undefined and reading `detail` would throw.
 */
export function detailOfState(state: KnownPremiereState): OwnPremiereState['detail'] {
  if (state === 'draft') return { label: '草稿中', slotName: LOCKED_SLOT }
  return OWN_PREMIERE_STATES[state].detail
}
