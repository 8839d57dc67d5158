/** What is told of a story that is being written. Each may be missing. */
export interface TaskProgress {
  status?: string | null
  errorCode?: string | null
  productStage?: string | null
  stage?: string | null
  activity?: string | null
}

const STATUS_LABELS: Readonly<Record<string, string>> = {
  queued: '等待开始创作',
  cancelling: '正在停止创作',
  cancelled: '创作已取消',
  action_required: '创作待处理',
}
/** Nothing went wrong: the work waits for its teller, or they have ended it. */
const RESTING: readonly string[] = ['action_required', 'cancelled']
const TOO_SHORT = 'writer_manuscript_too_short'

export function creationTaskStatusLabel({ status, errorCode, productStage, stage, activity }: TaskProgress): string {
  const known = STATUS_LABELS[status ?? '']
  if (known) return known
  if (status === 'failed') return errorCode === TOO_SHORT ? '文稿篇幅不足，暂未交付' : '创作暂未完成'
  if (status === 'retrying') return errorCode === TOO_SHORT ? '文稿篇幅不足，正在尝试补写' : '正在恢复创作'
  const step = productStage || stage
  if (step === 'completed') return '文稿已完成'
  if (step === 'delivering') return '正在整理成稿'
  if (step === 'planning') return '故事规划中'
  if (activity === 'reviewing') return '文稿审校中'
  return activity === 'revising' ? '文稿修改中' : '文稿创作中'
}

/** Why work has stopped that hasn't failed; empty otherwise. */
export const creationTaskRestLabel = ({ status }: TaskProgress): string =>
  RESTING.includes(status ?? '') ? (STATUS_LABELS[status ?? ''] ?? '') : ''
