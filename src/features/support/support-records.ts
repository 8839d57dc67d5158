/*
 * Describes the shape of FAQs, tickets, replies and ticket requests as valibot schemas and infers
 * the matching types from them. The FAQ, ticket and reply fields fail with short error codes,
 * while a few less vital ticket fields fall back to null, an empty string or an empty list. The
 * ticket fields are written once and shared by the list page and the detail, so a change to them
 * affects both.
 */
import * as v from 'valibot'
import { lenientOrNull, textOrEmpty } from '@/lib/decode'

const FAQ_CATEGORIES = ['general', 'creation', 'payment', 'premiere', 'casting', 'withdrawal'] as const
/** What a user can write about, in the order of the picker. */
export const TICKET_CATEGORY_ORDER = ['creation', 'payment', 'premiere', 'casting', 'withdrawal', 'other'] as const
const REPORT_SOURCES = ['ai', 'private', 'release', 'comment'] as const

export type FaqCategory = (typeof FAQ_CATEGORIES)[number]
export type TicketCategory = (typeof TICKET_CATEGORY_ORDER)[number]
export type ReportSource = (typeof REPORT_SOURCES)[number]

/** Each rule fails with the same code: what it says never leaves this feature. */
function rules(code: string) {
  // The code is given to both checks, so a missing value, a wrong type and an empty string end in
  // the same failure. A single space has length 1 and passes.
  const text = v.pipe(v.string(code), v.minLength(1, code))
  // The const type parameter keeps the literal values, so the inferred field is a union such as
  // 'open' | 'resolved' and not a plain string.
  const oneOf = <const Values extends readonly string[]>(values: Values) => v.picklist(values, code)
  return { text, oneOf }
}

const faq = rules('faq_malformed')
const faqSchema = v.object(
  { faqId: faq.text, category: faq.oneOf(FAQ_CATEGORIES), question: faq.text, answer: faq.text },
  'faq_missing_record',
)
/**
 * One malformed question fails the whole list, because the array checks each item and skips none.
 */
export const faqListSchema = v.object({ items: v.array(faqSchema, 'faq_list_malformed') }, 'faq_list_malformed')
export type SupportFaq = v.InferOutput<typeof faqSchema>

const ticket = rules('ticket_malformed')
/**
 * Plain entries and not a schema, so that the detail can spread them beside its own fields.
 */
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
  reportSource: lenientOrNull(v.picklist(REPORT_SOURCES)),
  reportReason: lenientOrNull(v.string()),
}
export const supportTicketSchema = v.object(ticketFields, 'ticket_missing_record')
export type SupportTicket = v.InferOutput<typeof supportTicketSchema>

/** What somebody asks the support for. */
export const ticketRequestSchema = v.object({
  category: v.picklist(TICKET_CATEGORY_ORDER),
  description: v.string(),
  contact: v.optional(v.string()),
  /** The uploaded screenshot. */
  mediaId: v.nullish(v.string()),
  /** Made once for each ticket and sent again with every retry. */
  idempotencyKey: v.string(),
})
export type SupportTicketRequest = v.InferOutput<typeof ticketRequestSchema>

/**
 * A ticket that fails its schema fails the whole page, but an unusable cursor merely becomes null.
 */
export const ticketPageSchema = v.object(
  { items: v.array(supportTicketSchema, 'ticket_page_malformed'), nextCursor: lenientOrNull(v.number()) },
  'ticket_page_malformed',
)
export type SupportTicketPage = v.InferOutput<typeof ticketPageSchema>

const reply = rules('reply_malformed')
const replySchema = v.object(
  { replyId: reply.text, actorType: reply.oneOf(['admin', 'system']), text: reply.text, createdAt: reply.text },
  'reply_missing_record',
)
export type SupportTicketReply = v.InferOutput<typeof replySchema>

/**
 * For the replies, a value that is no array, such as null, becomes an empty list before the items
 * are checked. Inside a real array a malformed reply still fails the whole detail.
 */
export const ticketDetailSchema = v.object(
  {
    ...ticketFields,
    contact: textOrEmpty,
    mediaId: lenientOrNull(v.string()),
    replies: v.pipe(
      v.unknown(),
      v.transform((value) => (Array.isArray(value) ? (value as unknown[]) : [])),
      v.array(replySchema),
    ),
    screenshotUrl: lenientOrNull(v.string()),
  },
  'ticket_missing_record',
)
export type SupportTicketDetail = v.InferOutput<typeof ticketDetailSchema>
