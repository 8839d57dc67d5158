/*
 * Keeps the sentences shown while a story has no contract yet, and picks one for a request that
 * failed or for a prerequisite that is still open. Both functions only map their input to text and
 * change no state. Each has a general sentence to fall back on when nothing more exact is known.
 */
import type { ContractOutcome } from '../../../chat/support/writing-contract-calls'
import { readinessIssueText } from '../../../chat/writing/readiness'
import { isReadinessAwaitingAssessment, UNASSESSED } from '../../../project/asset-reading'
import type { CreationProject } from '../../../project/creation-project'

export const ASK_NEXT_VISIT = '故事状态有更新，重新进入页面后可核对新版契约。'
export const READING_AGAIN = '故事状态刚有更新，正在重新读取后再核对。'
export const NOT_READ = '故事状态已更新，暂时无法读取最新核对结果；尚未准备故事契约，稍后可重试。'
export const ARRANGING = '正在整理可审阅的故事契约。'
export const REPLACED = '旧契约已过期，尚未取得与当前确认内容对应的新版契约。'

const CHECKING = '正在核对已确认的大纲和素材，完成后会准备故事契约。'
const MORE_TO_DO = '还有写作前置条件未完成，故事契约尚未准备好。'

const REFUSALS: Partial<Record<ContractOutcome['status'], string>> = {
  conflict: '故事状态发生冲突，尚未准备故事契约；请重新进入页面核对。',
  unavailable: '写作服务暂不可用，尚未准备故事契约；稍后可重新进入页面重试。',
}
export const refusalNotice = (status: ContractOutcome['status']): string =>
  REFUSALS[status] ?? '暂时无法核实写作条件，尚未准备故事契约；请稍后重进页面。'

/** What is still missing before there can be a contract. */
export function prerequisiteNotice(project: CreationProject, blockers: readonly string[]): string {
  // One unassessed blocker is enough: if one of two blockers is listed in UNASSESSED, the reader
  // is told to wait, and the concrete issue isn't looked up.
  const isChecking = isReadinessAwaitingAssessment(project) || blockers.some((blocker) => UNASSESSED.includes(blocker))
  return isChecking ? CHECKING : (readinessIssueText(project) ?? MORE_TO_DO)
}
