/**
 * Holds the tabs for lists of works; `WorkTab` follows from their ids, and 'all' becomes no
 * filter.
 */
export const WORK_TABS = [
  { id: 'all', label: '全部' },
  { id: 'novel', label: '故事' },
  { id: 'drama', label: '视频' },
] as const

export type WorkTab = (typeof WORK_TABS)[number]['id']

/** What the server is asked for. */
export const contentKindOf = (tab: WorkTab): 'novel' | 'drama' | undefined => (tab === 'all' ? undefined : tab)
