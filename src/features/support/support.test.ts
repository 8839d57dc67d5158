/*
 * Runs the support client against a test service with one fixed answer and checks what it returns
 * and how many requests went out. The cases cover tickets refused before sending, the wording for
 * failed or malformed answers, the forgiving fields and the caching of questions. The last one
 * checks the text helpers by themselves, without a client.
 */
import { expect, it } from 'vitest'
import { createRequestClient } from '@/api/request-client'
import { createSessionHolder } from '@/api/session-holder'
import { createTestService, refusalReply, type Answer } from '@/api/test-service'
import { createPageCache } from '@/platform/page-cache'
import { buildReportDescription } from './report-description'
import { createSupportClient, type SupportTicketRequest } from './support-client'
import { formatTicketNumber, formatTicketTime, ticketKindLabel } from './ticket-texts'

const ticket = {
  ticketId: 't1',
  ticketNumber: 7,
  category: 'other',
  description: '打不开',
  status: 'open',
  createdAt: '2026-03-05T08:04:00',
  updatedAt: '2026-03-05T08:04:00',
}

/**
 * Builds the client on a real request client and page cache, with a fetcher that gives the same
 * answer to all requests. Every call starts with a new Map, so nothing cached in one test can
 * reach another.
 */
function connect(answer: Answer) {
  const { fetcher, sent } = createTestService(() => answer)
  const session = createSessionHolder('consumer')
  const client = createRequestClient({ channel: 'web', apiBaseUrl: 'https://api.tavlo.example', session, fetcher })
  const kept = new Map<string, unknown>()
  const cache = createPageCache({
    adapter: {
      read: async (key) => kept.get(key) ?? null,
      write: async (key, value) => void kept.set(key, value),
      remove: async (key) => void kept.delete(key),
      listKeys: async () => [...kept.keys()],
    },
  })
  return { support: createSupportClient({ loadClient: async () => client, cache }), sent }
}

const request: SupportTicketRequest = { category: 'creation', description: '打不开', idempotencyKey: 'k1' }

// The rain cloud takes two UTF-16 units, so 501 of them have length 1002 and exceed 500 by either
// way of counting.
it.each([
  ['blank', { description: ' ' }, '请填写问题描述'],
  ['501 characters', { description: '🌧'.repeat(501) }, '问题描述不能超过 500 字'],
  ['no key', { idempotencyKey: ' ' }, '缺少提交标识'],
])('does not send a ticket with %s', async (_what, changes, message) => {
  // The service would accept the ticket, so an 'invalid' result has to come from the client's own
  // check, which the empty list of sent requests confirms.
  const { support, sent } = connect({ body: { data: ticket } })
  expect(await support.submitTicket({ ...request, ...changes })).toMatchObject({ kind: 'invalid', message })
  expect(sent).toHaveLength(0)
})

it('lets a report be longer than other tickets', async () => {
  const { support, sent } = connect({ body: { data: ticket } })
  const explanation = '雨'.repeat(2000)
  const description = buildReportDescription({ source: 'comment', targetId: 'r1/c1', reason: '其他', explanation })
  expect(description.split('\n')[1]).toBe('内容编号：r1/c1')
  // The same text is refused as 'creation', the category in the base request, and accepted as
  // 'other'. One request in the end shows that the refused one was not sent.
  expect(await support.submitTicket({ ...request, description })).toMatchObject({ kind: 'invalid' })
  expect(await support.submitTicket({ ...request, description, category: 'other' })).toMatchObject({ ok: true })
  expect(sent).toHaveLength(1)
})

// The last two answers arrive with success but break the ticket schema: the number 0 is below the
// minimum of 1, and 'praise' is no known kind. The default kind covers a missing value, not a
// wrong one.
it.each([
  [refusalReply(404, 'ticket_not_found'), 'not-found', '工单不存在或已失效'],
  [refusalReply(400, 'INVALID_KIND'), 'invalid', '提交内容不合法，请检查后重试'],
  [refusalReply(503, 'busy'), 'unknown', '工单详情加载未知，请重试'],
  [{ body: { data: { ...ticket, ticketNumber: 0 } } }, 'unknown', '工单详情格式异常'],
  [{ body: { data: { ...ticket, kind: 'praise' } } }, 'unknown', '工单详情格式异常'],
])('explains what went wrong with a ticket (%#)', async (answer, kind, message) => {
  const result = await connect(answer).support.fetchTicket('t1')
  expect(result).toMatchObject({ ok: false, kind, message, retryable: kind === 'unknown' })
})

it('forgives a ticket what it can live without', async () => {
  // Each oddity is repaired by itself: 'planet' and the absent mediaId become null, the contact 5
  // an empty string and the null replies an empty list.
  const odd = { ...ticket, kind: 'report', reportSource: 'planet', contact: 5, replies: null }
  expect(await connect({ body: { data: odd } }).support.fetchTicket('t1')).toMatchObject({
    data: { reportSource: null, contact: '', replies: [], mediaId: null },
  })
})

it('asks for all questions once a day, and for a search each time', async () => {
  const faq = { faqId: 'f1', category: 'general', question: '怎么改昵称？', answer: '在资料页。' }
  const { support, sent } = connect({ body: { data: { items: [faq] } } })
  await support.listFaqs()
  // A blank search counts as no search, so it is answered from what the first call stored and the
  // count stays at 1. The two equal searches below add one request each, which makes 3.
  expect(await support.listFaqs({ q: ' ' })).toEqual({ ok: true, data: [faq] })
  expect(sent).toHaveLength(1)
  await support.listFaqs({ q: '昵称' })
  await support.listFaqs({ q: '昵称' })
  expect(sent).toHaveLength(3)
})

it('writes numbers and times as users know them', () => {
  // 42 is padded to six digits, 1234567 already has seven and stays whole, and 0 is no valid
  // number.
  expect([formatTicketNumber(42, 'report'), formatTicketNumber(1_234_567), formatTicketNumber(0)]).toEqual([
    'JB000042',
    'FK1234567',
    '待确认',
  ])
  expect([formatTicketTime(ticket.createdAt), formatTicketTime('soon')]).toEqual(['2026-03-05 08:04', '时间待确认'])
  expect(ticketKindLabel({ kind: 'report', reportSource: null })).toBe('私信举报')
})
