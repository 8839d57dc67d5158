import { chineseTextOr } from '@/lib/chinese-text'
import type { InterviewExport } from '../../chat/history/interview-export'
import type { M2Handoff } from '../../chat/interview/m2-handoff'
import type { M1FinishRoom } from '../../chat/interview/use-m1-finish-intent'
import type { M2HandoffRoom } from '../../chat/interview/use-m2-handoff'

export interface InterviewEndAction {
  readonly kind: 'retry' | 'refresh' | 'check'
  readonly label: string
  readonly disabled: boolean
}

/** How far an interview is that has come to its end, below the last words of the chat. */
export interface InterviewEndView {
  /** What has happened last, told as soon as it changes. */
  readonly line: string
  /** What stays true meanwhile. */
  readonly note: string
  readonly actions: readonly InterviewEndAction[]
}

const NOTHING_LOST = '整理进度暂未完成，已经讲过的内容已保留。'
const WORKING = ['preparing', 'organizing', 'completed']

function handoffLine({ status, notice = '' }: M2Handoff): string {
  if (WORKING.includes(status)) return ''
  if (status === 'ready_to_start') return '采访素材已整理好，回复“开始整理故事”就可以继续。'
  return chineseTextOr(notice, status === 'failed' ? NOTHING_LOST : '')
}

interface HandoffStanding {
  handoff: M2HandoffRoom
  /** The curator has been at work for long, and hasn't said a word. */
  isLong: boolean
  /** Somebody speaks, or is being answered. */
  isTalking: boolean
}

export function describeHandoff({ handoff, isLong, isTalking }: HandoffStanding): InterviewEndView {
  const { value: state } = handoff.state
  const busy = handoff.busy.value
  const isUnclear = isLong || handoff.timedOut.value || (handoff.readFailed.value && !state)
  const retry = { kind: 'retry', label: '重试整理', disabled: busy || isTalking } as const
  const refresh = { kind: 'refresh', label: '查看整理进度', disabled: busy || handoff.checking.value } as const
  return {
    line: busy ? '正在处理' : state ? handoffLine(state) : '',
    note: '',
    actions: [...(state?.status === 'failed' ? [retry] : []), ...(isUnclear ? [refresh] : [])],
  }
}

/** What stands in for a reply while the interview is being arranged; empty when nothing is. */
export function handoffLabel({ state, busy, confirmationPending }: M2HandoffRoom, isOrganizing: boolean): string {
  if (busy.value || confirmationPending.value) return '正在准备整理'
  if (state.value?.status === 'preparing') return chineseTextOr(state.value.notice ?? '', '正在整理采访素材')
  return isOrganizing ? '整理师正在准备故事线' : ''
}

function exportLine(finish: M1FinishRoom, isExported: boolean): string {
  const { status, reason } = finish.task.value ?? {}
  if (finish.submitting.value) return '正在提交采访素材整理'
  if (finish.uncertain.value) return '正在核对整理进度，原话已保留'
  if (finish.readFailed.value && !isExported) return '暂时无法查看采访素材整理进度'
  if (finish.working.value) return '正在整理采访素材。可以离开，回来继续查看。'
  if (status === 'needs_story' && finish.requested.value) return '还没有具体经历。请继续讲述发生过的一件事。'
  if (status === 'ready_to_freeze') return '采访素材已整理，回复“开始写小说”即可确认。'
  if (status !== 'failed') return ''
  return reason === 'no_events'
    ? '已用已有原话重新整理，仍未提取到事件。原话已保留。'
    : '素材整理未完成，采访原话已保存。'
}

/** The older way, in which the interview is written into a file. `lastSeq` is that of the last thing somebody has told. */
export function describeExport(finish: M1FinishRoom, found: InterviewExport | null, lastSeq: number): InterviewEndView {
  const isUnclear =
    finish.uncertain.value || finish.task.value?.status === 'failed' || (finish.readFailed.value && !found)
  return {
    line: exportLine(finish, found !== null),
    note: found && lastSeq <= found.captureCutoff ? '采访素材已整理好。' : '',
    actions: isUnclear ? [{ kind: 'check', label: '核对整理进度', disabled: finish.checking.value }] : [],
  }
}
