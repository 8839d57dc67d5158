/*
 * Shapes the tickets that are kept and makes a history of them for one sample person. The samples
 * carry isSample, which has the support desk leave their status alone. Both the samples and the
 * desk take their answer from replyTo.
 */
import type { SupportTicketDetail } from '@/features/support/support-records'
import { findSamplePerson } from './people'

/** A ticket with what only the desk keeps. */
export interface KeptTicket extends SupportTicketDetail {
  ownerId: string
  idempotencyKey: string
  /** It stays as it is. */
  isSample?: true
}

const DAY_MS = 24 * 3_600_000
const ANSWERED_MS = 20_000

const TEXTS: readonly [category: KeptTicket['category'], description: string][] = [
  ['creation', '和 AI 聊到一半切出去接电话，回来以后输入框里的字没了。'],
  ['payment', '积分充值到账了，但是订单页还显示确认中。'],
  ['premiere', '首映礼的邀请函能不能换一张底图？'],
  ['casting', '想撤回上个月的参演授权，在哪里操作？'],
  ['withdrawal', '提现提交两天了，还在处理中。'],
  ['other', '希望夜里看故事的时候背景能再暗一点。'],
]
/**
 * Three rounds of 21, which gives three reports. More than 83 tickets would make a fourth, for
 * which the list of report sources has no entry.
 */
const COUNT = 63

/** 林晚 has written to the support a lot, and has reported something now and then. */
export function sampleTickets(): KeptTicket[] {
  const ownerId = findSamplePerson('linwan')?.userId ?? ''
  return Array.from({ length: COUNT }, (_ticket, index) => {
    const [category, description] = TEXTS[index % TEXTS.length] ?? TEXTS[0] ?? ['other', '']
    // Indexes 20, 41 and 62 are reports, and dividing by 21 gives them the sources 0, 1 and 2:
    // private, comment, ai.
    const isReport = index % 21 === 20
    // Index 0 is 63 days old and index 62 one day, so ticket numbers rise with time as they do for
    // new ones.
    const at = new Date(Date.now() - (COUNT - index) * DAY_MS).toISOString()
    const status = (['resolved', 'resolved', 'in_progress', 'open'] as const)[index % 4] ?? 'open'
    return {
      ownerId,
      idempotencyKey: `sample-${index}`,
      ticketId: `ticket-sample-${index}`,
      ticketNumber: index + 1,
      category: isReport ? 'other' : category,
      status,
      createdAt: at,
      updatedAt: at,
      contact: '13800010001',
      description: isReport ? '对方反复发送广告链接。' : description,
      mediaId: null,
      screenshotUrl: null,
      kind: isReport ? 'report' : 'feedback',
      reportSource: isReport ? (['private', 'comment', 'ai'] as const)[Math.floor(index / 21)] : null,
      reportReason: isReport ? '骚扰辱骂' : null,
      replies: status === 'resolved' ? [replyTo(`ticket-sample-${index}`, Date.parse(at) + ANSWERED_MS)] : [],
      isSample: true,
    } as KeptTicket
  })
}

/**
 * The reply's id follows from the ticket's, so answering a ticket again gives the same id.
 */
export const replyTo = (ticketId: string, atMs: number): KeptTicket['replies'][number] => ({
  replyId: `reply-${ticketId}`,
  actorType: 'admin',
  text: '您好，已经收到您的反馈。我们核对后会在这里继续回复，感谢您的耐心。',
  createdAt: new Date(atMs).toISOString(),
})
