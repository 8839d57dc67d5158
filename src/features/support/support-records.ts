import * as v from 'valibot'

const FAQ_CATEGORIES = ['general', 'creation', 'payment', 'premiere', 'casting', 'withdrawal'] as const
/** What a user can write about, in the order of the picker. */
export const TICKET_CATEGORY_ORDER = ['creation', 'payment', 'premiere', 'casting', 'withdrawal', 'other'] as const
const REPORT_SOURCES = ['ai', 'private', 'release', 'comment'] as const

export type FaqCategory = (typeof FAQ_CATEGORIES)[number]
export type TicketCategory = (typeof TICKET_CATEGORY_ORDER)[number]
export type ReportSource = (typeof REPORT_SOURCES)[number]

/** Each rule fails with the same code: what it says never leaves this feature. */
function rules(code: string) {
  const text = v.pipe(v.string(code), v.minLength(1, code))
  const oneOf = <const Values extends readonly string[]>(values: Values) => v.picklist(values, code)
  return { text, oneOf }
}

const faq = rules('faq_malformed')
export const faqSchema = v.object(
  { faqId: faq.text, category: faq.oneOf(FAQ_CATEGORIES), question: faq.text, answer: faq.text },
  'faq_missing_record',
)
export const faqListSchema = v.object({ items: v.array(faqSchema, 'faq_list_malformed') }, 'faq_list_malformed')
export type SupportFaq = v.InferOutput<typeof faqSchema>

const ticket = rules('ticket_malformed')
const ticketFields = {
  ticketId: ticket.text,
  /** What users know it by. */
  ticketNumber: v.pipe(
    v.number('ticket_malformed'),
    v.safeInteger('ticket_number_invalid'),
    v.minValue(1, 'ticket_number_invalid'),
  ),
  category: ticket.oneOf(TICKET_CATEGORY_ORDER),
  description: ticket.text,
  status: ticket.oneOf(['open', 'in_progress', 'resolved']),
  createdAt: ticket.text,
  updatedAt: ticket.text,
  kind: v.optional(v.picklist(['feedback', 'report'], 'ticket_kind_invalid'), 'feedback'),
  reportSource: lenient(v.picklist(REPORT_SOURCES)),
  reportReason: lenient(v.string()),
}
export const ticketSchema = v.object(ticketFields, 'ticket_missing_record')
export type SupportTicket = v.InferOutput<typeof ticketSchema>

export const ticketPageSchema = v.object(
  { items: v.array(ticketSchema, 'ticket_page_malformed'), nextCursor: lenient(v.number()) },
  'ticket_page_malformed',
)
export type SupportTicketPage = v.InferOutput<typeof ticketPageSchema>

const reply = rules('reply_malformed')
const replySchema = v.object(
  { replyId: reply.text, actorType: reply.oneOf(['admin', 'system']), text: reply.text, createdAt: reply.text },
  'reply_missing_record',
)
export type SupportTicketReply = v.InferOutput<typeof replySchema>

export const ticketDetailSchema = v.object(
  {
    ...ticketFields,
    contact: v.optional(v.fallback(v.string(), ''), ''),
    mediaId: lenient(v.string()),
    replies: v.pipe(
      v.unknown(),
      v.transform((value) => (Array.isArray(value) ? (value as unknown[]) : [])),
      v.array(replySchema),
    ),
    screenshotUrl: lenient(v.string()),
  },
  'ticket_missing_record',
)
export type SupportTicketDetail = v.InferOutput<typeof ticketDetailSchema>

/** Absent and unreadable both mean that there is none. */
function lenient<Schema extends v.BaseSchema<unknown, unknown, v.BaseIssue<unknown>>>(schema: Schema) {
  return v.optional(v.fallback(v.nullable(schema), null), null)
}
