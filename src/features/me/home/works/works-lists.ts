import type { WorksTab } from '@/features/create/works/mine/mine-resource-kinds'
import type { MineEmptyCopy } from '../cards/empty-states'

interface WorksList {
  /** On its tab. */
  label: string
  /** In a sentence about the whole list. */
  name: string
  /** What somebody has watched and liked of them; null: nobody can, and the list exists only of one's own. */
  activity: 'novel' | 'drama' | null
  /** The grey cards that stand for it while it is read. */
  skeleton: 'story' | 'promo' | 'drama' | 'premiere'
  /** From one card to the next, in design units and in every text size. */
  rowHeight: number
  empty: MineEmptyCopy
  /** Where the button of the empty list leads: the first work is made there. */
  beginsIn: 'create' | WorksTab
}

/** The lists of the me tab that hold one's own works, in the order of their tabs. */
export const WORKS_LISTS: Readonly<Record<WorksTab, WorksList>> = {
  novels: {
    label: '故事',
    name: '作品',
    activity: 'novel',
    skeleton: 'story',
    rowHeight: 190,
    empty: { picture: 'story', lines: ['去「创作」和 AI 聊聊', '把你的想法变成一个故事'], action: '去创作' },
    beginsIn: 'create',
  },
  promos: {
    label: '宣发视频',
    name: '宣发视频',
    activity: null,
    skeleton: 'promo',
    rowHeight: 190,
    empty: { picture: 'drama', lines: ['暂无宣发视频', '从已完成的故事生成第一部宣发视频'], action: '去故事页' },
    beginsIn: 'novels',
  },
  dramas: {
    label: '视频',
    name: '视频',
    activity: 'drama',
    skeleton: 'drama',
    rowHeight: 254,
    empty: { picture: 'drama', lines: ['暂无视频', '选择一个故事，把它做成视频'], action: '去故事页' },
    beginsIn: 'novels',
  },
  premieres: {
    label: '首映礼',
    name: '首映礼',
    activity: null,
    skeleton: 'premiere',
    rowHeight: 190,
    empty: { picture: 'premiere', lines: ['暂无首映礼', '选择一部视频，申请你的第一场首映礼'], action: '去选视频' },
    beginsIn: 'dramas',
  },
}
