/*
 * Provides the states of the help pages: the questions and feedback form, a single answer, the
 * thank-you page, and support tickets as a list and in detail. One ticket is the base; the report
 * and the second list entry are copies of it with a few fields changed, so an edit to the ticket
 * reaches them too.
 */
import type { SupportTicketDetail } from '@/features/support/support-records'
import { sampleOf } from '../screen-sample'

/**
 * Ids run from f0 to f2 and the questions share one answer. A null items, as in the loading and
 * failed states, means not read, and the message tells those two apart.
 */
const faqs = {
  items: ['如何修改昵称和头像？', '写到一半的故事会丢吗？', '购买的积分多久到账？'].map((question, index) => ({
    faqId: `f${index}`,
    question,
    answer: '在“我的”页点头像，进入资料页即可修改。昵称每 30 天可改一次。',
    category: 'general' as const,
  })),
  message: '',
}
const ticket: SupportTicketDetail = {
  ticketId: 't1',
  ticketNumber: 42,
  category: 'payment',
  description: '积分充值到账了，但是订单页还显示确认中。',
  status: 'in_progress',
  createdAt: '2026-12-20T04:05:00Z',
  updatedAt: '2026-12-20T04:05:00Z',
  kind: 'feedback',
  reportSource: null,
  reportReason: null,
  contact: '13800010001',
  mediaId: 'm',
  screenshotUrl: null,
  replies: [{ replyId: 'r', actorType: 'admin', text: '您好，已经收到您的反馈。', createdAt: '2026-12-20T05:05:00Z' }],
}
/**
 * A report needs its source and reason, which are null on plain feedback. Its replies are emptied
 * to show a ticket nobody has answered.
 */
const report: SupportTicketDetail = {
  ...ticket,
  kind: 'report',
  reportSource: 'comment',
  reportReason: '骚扰辱骂',
  replies: [],
}
/**
 * The copy gets its own ticketId so the two rows stay distinct, though both show the same ticket
 * number.
 */
const page = { items: [ticket, { ...ticket, ticketId: 't2', status: 'resolved' as const }], nextCursor: 41 }
/**
 * The page's fields stand here twice, spread out and whole under page. Overriding items on the
 * list does not change those inside page.
 */
const list = { ...page, page, running: null, failed: null }

export default {
  HelpFeedbackScreen: sampleOf(() => import('@/features/support/help/HelpFeedbackScreen.vue'), {
    route: 'pages/me/help-feedback',
    states: {
      full: { faqs, ticketsHint: '2 条处理中' },
      form: { faqs, ticketsHint: '2 条处理中', compose: true },
      loading: { faqs: { items: null, message: '' }, ticketsHint: '查看进度' },
      failed: { faqs: { items: null, message: 'FAQ 加载结果未知，请重试' }, ticketsHint: '查看进度' },
    },
  }),
  HelpFaqDetailScreen: sampleOf(() => import('@/features/support/help/HelpFaqDetailScreen.vue'), {
    route: 'pages/me/help-faq-detail',
    states: { full: { faq: faqs.items[0] ?? null, message: '' }, failed: { faq: null, message: '未找到该 FAQ。' } },
  }),
  HelpFeedbackSuccessScreen: sampleOf(() => import('@/features/support/help/HelpFeedbackSuccessScreen.vue'), {
    route: 'pages/me/help-feedback-success',
    states: { full: { ticketNumber: 42 } },
  }),
  SupportTicketsScreen: sampleOf(() => import('@/features/support/help/SupportTicketsScreen.vue'), {
    route: 'pages/me/support-tickets',
    states: {
      full: { kind: 'feedback', list, filter: 'all' },
      empty: { kind: 'report', list: { ...list, items: [], nextCursor: null }, filter: 'pending' },
    },
  }),
  SupportTicketDetailScreen: sampleOf(() => import('@/features/support/help/SupportTicketDetailScreen.vue'), {
    route: 'pages/me/support-ticket-detail',
    states: {
      full: { ticket, message: '' },
      report: { ticket: report, message: '' },
      failed: { ticket: null, message: '工单不存在或已失效' },
    },
  }),
}
