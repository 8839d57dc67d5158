/*
 * Turns ticket fields into the Chinese wording users see, with placeholders for numbers and times
 * that can't be shown.
 */
import { formatLocalTime } from '@/lib/date-time'
import type { FaqCategory, SupportTicket, TicketCategory } from './support-records'

/**
 * The Record type demands a label for every FAQ and ticket category, so adding one without its
 * label fails to compile.
 */
export const TICKET_CATEGORY_LABELS: Readonly<Record<FaqCategory | TicketCategory, string>> = {
  general: '通用',
  creation: '创作',
  payment: '支付',
  premiere: '首映礼',
  casting: '参演授权',
  withdrawal: '收益提现',
  other: '其他',
}

export const TICKET_STATUS_LABELS: Readonly<Record<SupportTicket['status'], string>> = {
  open: '待处理',
  in_progress: '处理中',
  resolved: '已解决',
}

const REPORT_LABELS = { ai: 'AI 对话举报', private: '私信举报', release: '作品举报', comment: '评论举报' } as const

export function formatTicketNumber(ticketNumber: number, kind: SupportTicket['kind'] = 'feedback'): string {
  // Zero, negatives, fractions and NaN all end here, before any prefix is added.
  if (!Number.isSafeInteger(ticketNumber) || ticketNumber <= 0) return '待确认'
  return (kind === 'report' ? 'JB' : 'FK') + String(ticketNumber).padStart(6, '0')
}

export function ticketKindLabel({ kind, reportSource }: Pick<SupportTicket, 'kind' | 'reportSource'>): string {
  // A report whose source was unreadable has null here and is labelled as a private one.
  return kind === 'feedback' ? '意见反馈' : REPORT_LABELS[reportSource ?? 'private']
}

/** Local time as "2026-03-05 08:04". */
export const formatTicketTime = (instant: string): string => formatLocalTime(instant) ?? '时间待确认'
