import { currentItem, isHandingOver, isStageLocked, type AssetStageFacts } from './stage-facts'
import { nextPlace } from './steps'

export interface StageAction {
  intent: 'next' | 'retry' | 'recover'
  label: string
  isDisabled: boolean
  isWaiting: boolean
}

function intentOf(facts: AssetStageFacts): StageAction['intent'] {
  const { tab, usePending, recoverLabel, previewOpen, pending, personPending, paused, status } = facts
  const isOfPersons = tab === 0 && !usePending && recoverLabel === undefined
  if (isHandingOver(facts) || isOfPersons || previewOpen) return 'next'
  if (facts.loadError) return 'retry'
  const isHalted = pending && !personPending && (paused || status !== '')
  return facts.personGenerationRecovery || isHalted ? 'recover' : 'next'
}

/** "Next" then confirms all of them. */
export const isLastAsset = (facts: AssetStageFacts): boolean =>
  facts.requirements.length > 0 && nextPlace(facts.requirements, facts) === null

function labelOf(facts: AssetStageFacts, intent: StageAction['intent']): string {
  if (isHandingOver(facts)) return facts.handoffPhase === 'checking' ? '核对中…' : '确认中…'
  if (intent === 'retry') return '重新加载'
  if (intent === 'recover') return facts.recoverLabel ?? '重试确认'
  return isLastAsset(facts) && !facts.automaticObjectAssets ? '确认全部资产' : '下一步'
}

/** The button that leads on, or that gets going again what has come to a halt. */
export function primaryAction(facts: AssetStageFacts): StageAction {
  const intent = intentOf(facts)
  const isDisabled = isStageLocked(facts) || (intent === 'next' && facts.nextDisabled === true)
  return { intent, label: labelOf(facts, intent), isDisabled, isWaiting: isHandingOver(facts) }
}

/** Looks after characters whose state isn't clear. Null when there is nothing to look after. */
export function refreshAction(facts: AssetStageFacts): { intent: 'recover' | 'refresh'; label: string } | null {
  const { tab, previewOpen, usePending, recoverLabel, status, operationPending, personPending } = facts
  const isCovered = facts.loading || facts.loadError !== ''
  if (isCovered || isHandingOver(facts) || tab !== 0 || previewOpen || usePending || recoverLabel) return null
  if (status === '' && !(operationPending && !personPending)) return null
  return facts.pending && !personPending
    ? { intent: 'recover', label: '核对原操作' }
    : { intent: 'refresh', label: '刷新进度' }
}

const LEAST_SWIPE = 40

/** A stroke to the left leads on, one to the right back. 0 when it wasn't meant so. */
export function swipeDirection(dx: number, dy: number): -1 | 0 | 1 {
  if (Math.abs(dx) < LEAST_SWIPE || Math.abs(dx) < 1.5 * Math.abs(dy)) return 0
  return dx < 0 ? 1 : -1
}

/** What there is to say where no picture is shown yet. */
export function objectHint(facts: AssetStageFacts, tabLabel: string): string {
  const { defaultStatus, choice, activeGeneration, listState } = facts
  const item = currentItem(facts)
  if (item && facts.coverage[item.id] === 'registered_bindable') {
    return listState === 'loading' ? '正在读取已采用图片' : '已确认，可从下方查看资产'
  }
  if (facts.cardConfirmation) return ''
  if (defaultStatus) return defaultStatus
  if (choice) return ''
  if (activeGeneration) return '在下方查看生成进度'
  return listState === 'ready' ? `从下方${tabLabel}资产选择或创建` : ''
}
