import { assetItemsOfTab, type PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { isItemConfirmed, type AssetStageFacts } from './stage-facts'
import { TABS } from './steps'

export const TAB_LABELS = ['角色', '道具', '场景'] as const

export interface AssetProgressStep {
  tab: number
  label: string
  text: string
  state: 'current' | 'complete' | 'open'
  isShown: boolean
  /** Its creator has gone on from here, and may be back to look at it again. */
  isPassed: boolean
}

const isNeeded = ({ coverage }: AssetStageFacts, { id, required, separate }: PromoStageRequirement): boolean =>
  required !== false && separate && coverage[id] !== 'not_required'

/** How many of those that are needed have a choice: persons by role, everything else one by one. */
function countChoices(facts: AssetStageFacts, tab: number): { done: number; needed: number } {
  const items = assetItemsOfTab(facts.requirements, tab).filter((item) => isNeeded(facts, item))
  if (tab > 0) return { done: items.filter((item) => isItemConfirmed(facts, item)).length, needed: items.length }
  const roles = new Set(items.map(({ entityRef }) => entityRef))
  return { done: facts.confirmedRoles.filter((role) => roles.has(role)).length, needed: roles.size }
}

function textOf(facts: AssetStageFacts, tab: number): string {
  if (!facts.known) return '等待整理'
  const { done, needed } = countChoices(facts, tab)
  if (needed > 0) return `${done}/${needed} 已确认`
  return tab === 0 && facts.charactersPreparing ? '时期信息待整理' : '无需准备'
}

function isComplete(facts: AssetStageFacts, tab: number): boolean {
  const { done, needed } = countChoices(facts, tab)
  return facts.known && done === needed && !(tab === 0 && facts.charactersPreparing)
}

/** The kinds of assets that the story needs. Empty when there are only characters. */
export function assetProgressSteps(facts: AssetStageFacts): AssetProgressStep[] {
  const { known, requirements, tab: shown, furthestTab } = facts
  const tabs = known ? TABS.filter((tab) => assetItemsOfTab(requirements, tab).length > 0) : TABS
  if (tabs.length === 1 && tabs[0] === 0) return []
  const furthest = Math.max(shown, furthestTab)
  const reached = Math.max(shown, ...tabs.filter((tab) => tab <= furthest))
  return tabs.map((tab) => ({
    tab,
    label: `${TAB_LABELS[tab] ?? ''}资产`,
    text: textOf(facts, tab),
    state: tab === reached ? 'current' : isComplete(facts, tab) ? 'complete' : 'open',
    isShown: tab === shown,
    isPassed: tab < reached,
  }))
}
