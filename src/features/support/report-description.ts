/*
 * Writes a content report as ticket text and recognises such text again. Both sides use the same
 * labels, and `submitTicket` grants recognised text the longer limit, so a change to the lines has
 * to be made in both.
 */
import type { ReportSource } from './support-records'

export const REPORT_SOURCE_LABELS: Readonly<Record<ReportSource, string>> = {
  ai: 'AI 对话',
  private: '好友私信',
  release: '作品',
  comment: '评论',
}

export interface ContentReport {
  source: ReportSource
  targetId: string
  reason: string
  explanation: string
}

/** The support desk reads reports by these four lines. */
export function buildReportDescription({ source, targetId, reason, explanation }: ContentReport): string {
  const what = source === 'ai' || source === 'private' ? '会话' : '内容'
  return [
    `【内容举报·${REPORT_SOURCE_LABELS[source]}】`,
    `${what}编号：${targetId}`,
    `举报原因：${reason}`,
    `举报说明：${explanation.trim()}`,
  ].join('\n')
}

/**
 * Open at the end: the explanation may be empty or run over several lines.
 */
const DESCRIPTION = new RegExp(
  `^【内容举报·(?:${Object.values(REPORT_SOURCE_LABELS).join('|')})】\n(?:会话|内容)编号：[^\r\n]+\n举报原因：[^\r\n]+\n举报说明：`,
)

export const isReportDescription = (text: string): boolean => DESCRIPTION.test(text)
