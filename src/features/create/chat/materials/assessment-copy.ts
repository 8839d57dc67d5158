/*
 * Words the result of an assessment for people. An outcome that judges nothing, such as a running
 * or failed request, has a fixed text and ends there. The others get a verdict, then the reason if
 * it adds something, then a line for each dimension and for the open questions.
 */
import { isChinese } from '@/lib/chinese-text'
import { joinReasons, localizeAssessmentReason } from './material-assessment'
import type { DimensionView, MaterialAssessmentOutcome } from './assessment-view'

/**
 * Being a key here also makes assessmentFeedback leave out dimensions and questions.
 */
const SYSTEM_COPY: Partial<Record<MaterialAssessmentOutcome, string>> = {
  system_wait: '素材正在整理或更新，请稍后重新评估。不要据此补问或出卡。',
  system_retry: '这次没能完成评估，请重试或稍后再试。不要据此补问或出卡。',
  request_failed: '这次没能完成评估，请重试或稍后再试。不要据此补问或出卡。',
  requesting: '正在评估当前素材…',
  idempotent_replay: '正在等待已有评估结果…',
  idle: '',
}

function verdictOf(outcome: MaterialAssessmentOutcome, reason: string): string {
  if (outcome === 'needs_key_confirmation') return '评估结论：还有关键事实需要确认，还不能出卡。'
  if (outcome === 'optional_deepen') {
    return '评估结论：当前素材已满足出卡所需条件；非关键缺口可继续补充，不会因此阻断。'
  }
  // The fixed outcomes never get here, so what remains is 'ready_for_card'.
  if (outcome !== 'ineligible') return '评估结论：当前素材已满足出卡所需条件。'
  // Looks for the server's code in the raw reason, so a translated reason leads to the other
  // sentence.
  return reason.includes('insufficient_materials')
    ? '评估结论：当前素材还不够，还不能出卡。'
    : '评估结论：同一快照里还缺少可绑定的来源人物或来源事件，还不能出卡。'
}

export function assessmentOutcomeCopy(outcome: MaterialAssessmentOutcome, reasonText: string): string {
  const known = SYSTEM_COPY[outcome]
  // Compared with undefined because the copy for 'idle' is ''; a truth test would go on and give
  // it a verdict.
  if (known !== undefined) return known
  const reason = reasonText.trim()
  const verdict = verdictOf(outcome, reason)
  // A reason is added only if it is Chinese, isn't in the verdict already and doesn't open with a
  // conclusion of its own, which would put two into one text.
  const addsSomething = reason && !verdict.includes(reason) && isChinese(reason) && !reason.startsWith('评估结论')
  return addsSomething ? verdict + reason : verdict
}

interface Feedback {
  outcome: MaterialAssessmentOutcome
  reason: string
  dimensions: readonly DimensionView[]
  confirmationQuestions: readonly string[]
  optionalQuestions: readonly string[]
}

export function assessmentFeedback(feedback: Feedback): string {
  const { outcome, reason, dimensions, confirmationQuestions, optionalQuestions } = feedback
  const copy = assessmentOutcomeCopy(outcome, reason)
  if (outcome in SYSTEM_COPY) return copy
  // An empty list of questions yields false, which the filter removes, so no blank lines appear.
  return [
    copy,
    ...dimensions.map(describeDimension),
    confirmationQuestions.length > 0 && `必要确认：${confirmationQuestions.join('；')}`,
    optionalQuestions.length > 0 && `可选补充：${optionalQuestions.join('；')}`,
  ]
    .filter(Boolean)
    .join('\n')
}

function describeDimension({ label, verdictText, evidence, gaps, suggestedFollowUps }: DimensionView): string {
  // Empty parts vanish together with their headings. For the label 人物 with nothing but the gap 年龄
  // the result is '人物（暂无覆盖说明）。缺口：年龄'.
  const more = [evidence, gaps && `缺口：${gaps}`, suggestedFollowUps && `建议补问：${suggestedFollowUps}`]
  const told = more.flatMap((text) => (text ? [`。${text}`] : [])).join('')
  return `${label}（${verdictText || '暂无覆盖说明'}）${told}`
}

/**
 * Reasons that come back empty are dropped by joinReasons and leave no stray '；'.
 */
export const translateReasons = (reasons: readonly string[]): string =>
  joinReasons(reasons.map((reason) => localizeAssessmentReason(reason)))
