/*
 * Puts together the figures that the me tab offers, own works first and then those of the activity
 * lists, and tells which work tabs belong to each. Own works have all the tabs; another figure
 * keeps those whose entry in `WORKS_LISTS` has a truthy `activity`.
 */
import { WORKS_TABS } from '@/features/create/works/mine/mine-resource-kinds'
import { ACTIVITY_LISTS, ACTIVITY_METRICS, type ActivityMetric } from '../activity/activity-lists'
import { WORKS_LISTS } from './works/works-lists'

export type MineMetric = 'works' | ActivityMetric

export const MINE_METRICS: readonly { id: MineMetric; label: string }[] = [
  { id: 'works', label: '作品' },
  ...ACTIVITY_METRICS.map((id) => ({ id, label: ACTIVITY_LISTS[id].label })),
]

/** What one has watched or liked has fewer lists. */
export const worksTabsOf = (metric: MineMetric) =>
  WORKS_TABS.map((id) => ({ id, ...WORKS_LISTS[id] })).filter(({ activity }) => metric === 'works' || activity)
