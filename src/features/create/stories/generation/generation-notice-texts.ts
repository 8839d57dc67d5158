export type GenerationState = 'running' | 'done' | 'failed' | 'unknown'

export interface GenerationNoticeFacts {
  state: GenerationState
  /** How far it is, or why it rests without having failed. */
  activity?: string
  metadata?: string
  canPreview?: boolean
  retryable?: boolean
  hasOutline?: boolean
  busy?: boolean
  /** How the recovery of the reply before stands. */
  retryRecoveryState?: string
}

type NoticeAction = 'confirm' | 'retry' | 'outline' | 'open'

/** What a notice says of a story's writing, and what can be done next. */
export function describeGeneration(outcome: GenerationNoticeFacts) {
  const { state, activity, metadata, canPreview, retryable, hasOutline, busy = false, retryRecoveryState } = outcome
  const isRetryOffered = state === 'failed' && retryable === true
  const hasRecoveryFailed = isRetryOffered && retryRecoveryState === 'failed'
  const isOutlineOffered = state === 'failed' && !retryable && !activity && hasOutline === true
  const isConfirming = isRetryOffered && retryRecoveryState === 'confirming'

  function statusLine(): string {
    if (state === 'running') return activity || '故事正在生成'
    return state === 'done' ? '故事文稿已生成' : ''
  }
  function description(): string {
    if (hasRecoveryFailed) return '上一轮回复的结果尚未确认，核对后再继续。'
    if (isConfirming) return '正在确认上一轮回复，请稍候。'
    if (isRetryOffered) return '本次写作失败。重新准备契约卡，确认报价后继续。'
    if (isOutlineOffered) return '这次没有写成。可以从大纲重新生成。'
    if (state === 'failed') {
      // The list of stories leads here, so it is no way on.
      return activity ? `${activity}，可查看原任务状态。` : '本次生成已结束，请在故事对话中重新确认后再试。'
    }
    if (state === 'unknown') return '生成结果尚未确认，正在核对原任务状态。'
    return state === 'running' ? '写完后，文稿会显示在这段对话里。' : (metadata ?? '')
  }
  function action(): { label: string; kind: NoticeAction } {
    if (hasRecoveryFailed) return { label: '重试确认', kind: 'confirm' }
    if (isConfirming) return { label: '正在确认…', kind: 'retry' }
    if (isRetryOffered) return { label: busy ? '正在准备…' : '重新准备契约卡', kind: 'retry' }
    if (isOutlineOffered) return { label: '查看大纲', kind: 'outline' }
    const isPreview = state === 'done' && canPreview !== false
    return { label: isPreview ? '预览故事文稿' : '查看我的故事', kind: 'open' }
  }
  return {
    statusLine: statusLine(),
    description: description(),
    action: state === 'running' ? null : action(),
    isWaiting: busy || isConfirming,
  }
}
