/*
 * Talks to the support endpoints and turns each outcome into a result with a message for the user.
 * The four methods check their input, then go through `call`, which loads the API client, sends
 * the request and decodes the answer by its schema. The full FAQ list is also kept in the page
 * cache; tickets are read from the server each time. The exports at the end share one client.
 */
import type * as v from 'valibot'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import type { RequestClient } from '@/api/request-client'
import { codePointLength } from '@/lib/code-points'
import { decode, decodeOrNull } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { getPageCache, PAGE_CACHE_DOMAIN_SUPPORT_FAQS, type PageCache } from '@/platform/page-cache'
import { isReportDescription } from './report-description'
import { mapSupportError, supportFailure, type SupportResult } from './support-failure'
import {
  faqListSchema,
  ticketDetailSchema,
  ticketPageSchema,
  supportTicketSchema,
  type FaqCategory,
  type SupportFaq,
  type SupportTicket,
  type SupportTicketDetail,
  type SupportTicketPage,
  type SupportTicketRequest,
} from './support-records'

export type { SupportTicketRequest }

export const SUPPORT_TICKET_TEXT_LIMIT = 500
export const SUPPORT_REPORT_TEXT_LIMIT = 4000
/**
 * One day.
 */
const FAQ_TTL_MS = 86_400_000
const TICKETS = '/api/v1/support/tickets'

export interface TicketListQuery {
  afterCursor?: number
  limit?: number
  kind?: SupportTicket['kind']
  status?: SupportTicket['status']
}

/**
 * What `call` needs for one request. Without a body it is sent as a plain read, with one as a
 * POST.
 */
interface Call<Schema> {
  path: string
  body?: object
  schema: Schema
  /** The two things that can go wrong without the server's word. */
  unknown: string
  malformed: string
}

export interface SupportClientOptions {
  loadClient?: () => Promise<RequestClient>
  cache?: PageCache
}

/** Questions, tickets and their answers. Nothing throws; messages are shown as they stand. */
export function createSupportClient({ loadClient = loadConsumerApiClient, cache }: SupportClientOptions = {}) {
  // Sending and decoding fail separately. An error while sending goes through `mapSupportError`,
  // which may find a definite refusal. An answer that doesn't fit the schema is "unknown", because
  // the server has answered and may well have done what was asked.
  async function call<Schema extends v.BaseSchema<unknown, unknown, v.BaseIssue<unknown>>>({
    path,
    body,
    schema,
    unknown,
    malformed,
  }: Call<Schema>): Promise<SupportResult<v.InferOutput<Schema>>> {
    let data: unknown
    try {
      const client = await loadClient()
      data = (await client.request(path, body && { method: 'POST', body: JSON.stringify(body) })).data
    } catch (error) {
      return mapSupportError(error, unknown)
    }
    try {
      return { ok: true, data: decode(schema, data) }
    } catch {
      return supportFailure('unknown', malformed)
    }
  }

  async function listFaqs(filter: { q?: string; category?: FaqCategory } = {}): Promise<SupportResult<SupportFaq[]>> {
    const q = filter.q?.trim()
    // Looked up at the call, not when the client is made, since the shared client is made on
    // import.
    const faqs = cache ?? getPageCache()
    const place = [PAGE_CACHE_DOMAIN_SUPPORT_FAQS, 'all', 1] as const
    // A search or a single category bypasses the cache in both directions, or a part would later
    // pass for the whole list.
    const isWholeList = !q && !filter.category
    // Cached data is decoded like a server answer. If nothing is kept, or it no longer fits the
    // schema, the list is read from the server.
    const kept = isWholeList && decodeOrNull(faqListSchema, { items: (await faqs.read(...place))?.data })
    if (kept) return { ok: true, data: kept.items }
    const result = await call({
      path: withQuery('/api/v1/support/faqs', { q, category: filter.category }),
      schema: faqListSchema,
      unknown: 'FAQ 加载结果未知，请重试',
      malformed: 'FAQ 数据格式异常',
    })
    // Returned before the write, so a failure isn't kept for a day.
    if (!result.ok) return result
    if (isWholeList) await faqs.write(...place, result.data.items, FAQ_TTL_MS)
    return { ok: true, data: result.data.items }
  }

  // Sends the trimmed request under the caller's key. Keeping that key for a repeat is up to the
  // caller: a new one would make it a new ticket.
  async function submitTicket(request: SupportTicketRequest): Promise<SupportResult<SupportTicket>> {
    const { category, contact = '', mediaId = null } = request
    const description = request.description.trim()
    const idempotencyKey = request.idempotencyKey.trim()
    // The longer limit needs both the category and the opening lines of a report. A text of 600
    // characters passes as such a report, but is refused under "creation" or without those lines.
    const isReport = category === 'other' && isReportDescription(description)
    const limit = isReport ? SUPPORT_REPORT_TEXT_LIMIT : SUPPORT_TICKET_TEXT_LIMIT
    if (!description) return supportFailure('invalid', '请填写问题描述')
    if (codePointLength(description) > limit) return supportFailure('invalid', `问题描述不能超过 ${limit} 字`)
    if (!idempotencyKey) return supportFailure('invalid', '缺少提交标识')
    return call({
      path: TICKETS,
      body: { category, description, contact: contact.trim(), mediaId, idempotencyKey },
      schema: supportTicketSchema,
      unknown: '工单提交结果未知，请重试',
      malformed: '工单提交结果格式异常',
    })
  }

  // Starts at cursor 0 with 50 rows unless told otherwise. Cursors must be whole and not negative,
  // limits from 1 to 100; anything else is refused before a request is made.
  async function listMyTickets(query: TicketListQuery = {}): Promise<SupportResult<SupportTicketPage>> {
    const { afterCursor = 0, limit = 50, kind, status } = query
    if (!Number.isSafeInteger(afterCursor) || afterCursor < 0) return supportFailure('invalid', '分页游标不合法')
    if (!Number.isSafeInteger(limit) || limit < 1 || limit > 100) return supportFailure('invalid', '分页大小不合法')
    return call({
      path: withQuery(`${TICKETS}/mine`, { afterCursor, limit, kind, status }),
      schema: ticketPageSchema,
      unknown: '工单列表加载未知，请重试',
      malformed: '工单列表格式异常',
    })
  }

  async function fetchTicket(ticketId: string): Promise<SupportResult<SupportTicketDetail>> {
    // An empty id would address the ticket collection instead of one ticket. Encoding keeps a
    // slash in an id from becoming another path segment.
    const id = ticketId.trim()
    if (!id) return supportFailure('invalid', '缺少工单标识')
    return call({
      path: `${TICKETS}/${encodeURIComponent(id)}`,
      schema: ticketDetailSchema,
      unknown: '工单详情加载未知，请重试',
      malformed: '工单详情格式异常',
    })
  }

  return { listFaqs, submitTicket, listMyTickets, fetchTicket }
}

export const { listFaqs, submitTicket, listMyTickets, fetchTicket } = createSupportClient()
