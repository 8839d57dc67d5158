/*
 * Sorts premieres into the filters above their list. A filter's id leads to its label and to the
 * text for an empty result, and a table maps each status to the filter that shows it.
 */
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'

export type PremiereFilter = 'all' | 'booking' | 'scheduled' | 'cancelled'

export const PREMIERE_FILTERS: readonly { id: PremiereFilter; label: string; emptyText: string }[] = [
  { id: 'all', label: '全部', emptyText: '' },
  { id: 'booking', label: '助力中', emptyText: '暂无助力中的首映礼' },
  { id: 'scheduled', label: '预约成功', emptyText: '暂无预约成功的首映礼' },
  { id: 'cancelled', label: '未成功', emptyText: '暂无未成功的首映礼' },
]

/**
 * A status mapped to "all" matches no narrower filter, so ended and unknown premieres appear only
 * in the unfiltered list.
 */
const FILTER_OF: Readonly<Record<MyPremiereItem['status'], PremiereFilter>> = {
  booking: 'booking',
  scheduled: 'scheduled',
  live: 'scheduled',
  ended: 'all',
  unknown: 'all',
  cancelled: 'cancelled',
}

export const premiereFilterOf = (id: PremiereFilter) => PREMIERE_FILTERS.find((filter) => filter.id === id)

export function filterPremieres(
  premieres: readonly MyPremiereItem[],
  filter: PremiereFilter,
): readonly MyPremiereItem[] {
  return filter === 'all' ? premieres : premieres.filter(({ status }) => FILTER_OF[status] === filter)
}
