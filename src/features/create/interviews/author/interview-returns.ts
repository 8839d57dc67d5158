/*
 * Maps an interview record to a row for the list of returns and to a full view of questions and
 * answers. Both are pure functions over the same small helpers, so title, label and counts agree
 * between the row and the view.
 */
import type { InterviewRecord } from '../interview-records'

/** A row in the list of what came back. */
export interface InterviewReturnItem {
  id: string
  title: string
  status: 'returned' | 'pending'
  statusLabel: string
  summary: string
  canOpenSummary: boolean
}

/** All questions and answers of one interview. */
export interface InterviewSummaryView {
  title: string
  status: 'success' | 'warning'
  statusLabel: string
  meta: string
  conclusion: string
  qa: readonly { role: '问' | '答'; text: string }[]
}

const titleOf = ({ title }: InterviewRecord): string => title || '采访记录'
/**
 * One answer is enough for '已回流', even if other questions are still open.
 */
const statusLabelOf = ({ answers }: InterviewRecord): string => (answers.length > 0 ? '已回流' : '待回答')
/**
 * Counts each answer, so two relatives answering one question add two.
 */
const countsOf = ({ questions, answers }: InterviewRecord): string =>
  `${questions.length} 个问题 · ${answers.length} 条回答`

export const interviewReturnItem = (interview: InterviewRecord): InterviewReturnItem => ({
  id: interview.interviewId,
  title: titleOf(interview),
  status: interview.answers.length > 0 ? 'returned' : 'pending',
  statusLabel: statusLabelOf(interview),
  summary: countsOf(interview),
  canOpenSummary: true,
})

/**
 * Follows the order of the questions, and within each that of the answers. An answer to an
 * unlisted question is left out here but still counted in meta.
 */
export const interviewSummary = (interview: InterviewRecord): InterviewSummaryView => ({
  title: titleOf(interview),
  status: interview.answers.length > 0 ? 'success' : 'warning',
  statusLabel: statusLabelOf(interview),
  meta: countsOf(interview),
  conclusion: '以下为采访原始问答。',
  // Each invited relative answers the same question.
  qa: interview.questions.flatMap(({ questionId, prompt }) => [
    { role: '问', text: prompt },
    ...interview.answers
      .filter((answer) => answer.questionId === questionId)
      .map((answer) => ({ role: '答' as const, text: answerText(answer) })),
  ]),
})

function answerText({ text, mediaId }: InterviewRecord['answers'][number]): string {
  // Text wins over media: the media notice appears just when the text is empty.
  return text || (mediaId ? '此回答包含媒体素材' : '空回答')
}
