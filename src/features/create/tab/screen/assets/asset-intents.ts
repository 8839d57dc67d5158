import type { AssetStage } from '../../../project/creation-project'
import type { AssetActionDetails } from '../../story/story-view-types'

export type AssetIntent = [kind: string, stage: AssetStage, details?: AssetActionDetails]

/** "依据 3 条采访素材", with their ids when somebody wants to see them. */
export function materialText(ids: readonly string[], showsIds: boolean): string {
  if (ids.length === 0) return ''
  return `依据 ${ids.length} 条采访素材${showsIds ? `（${ids.join('、')}）` : ''}`
}
