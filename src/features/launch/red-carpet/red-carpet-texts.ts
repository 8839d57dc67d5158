/*
 * Turns the state of the carpet walk into the short lines a viewer reads. A ticket tier is looked
 * up to give a role, a view and its step index give the progress line, and the finale line names
 * the premiere when the photos belong to this visit.
 */
import { titleInMarks } from '@/lib/work-title'
import type { RedCarpetGenerationState } from './generation-state'
import type { RedCarpetRole, RedCarpetState } from './red-carpet-state'

const ROLES: Readonly<Record<string, RedCarpetRole>> = { 预约票: 'audience', 亲友团票: 'family' }

export const carpetRoleOf = (ticketTier: string, other: RedCarpetRole): RedCarpetRole => ROLES[ticketTier] ?? other

const STYLING = ['确认人像', '匹配红毯造型', '准备踏上红毯']
const ENDED: Partial<Record<RedCarpetGenerationState['phase'], string>> = {
  failed: '生成未完成',
  cancelled: '已取消',
  unknown: '核对生成状态',
}
const CUES = ['左侧留影', '正面留影', '右侧留影']

/** How far the viewer has come on the way to their seat. */
export function stepLine(
  { view, stylingStep, cueIndex }: Pick<RedCarpetState, 'view' | 'stylingStep' | 'cueIndex'>,
  phase: RedCarpetGenerationState['phase'],
): string {
  // An ended phase wins over the step: stylingStep 1 with phase failed reads 生成未完成, not 匹配红毯造型.
  if (view === 'styling') return `第 3/5 步 · ${ENDED[phase] ?? STYLING[stylingStep]}`
  if (view === 'red-carpet') return `第 4/5 步 · ${CUES[cueIndex]}`
  return view === 'finale' ? '第 4/5 步 · 查看纪念照' : '第 2/5 步 · 选择人像'
}

/** Photos from an earlier visit may belong to another premiere. */
export function finaleLine(dramaTitle: string, isOfThisVisit: boolean): string {
  if (!isOfThisVisit) return '我的红毯纪念照'
  return `${titleInMarks(dramaTitle.trim())}线上首映礼`
}
