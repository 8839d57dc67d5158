/*
 * Answers questions, takes in support tickets, and blocks people. Tickets are kept in
 * world.tickets; the list and the detail route first call settleTickets, which moves tickets on by
 * their age, so a ticket changes when somebody reads. Screenshots are put together from the parts
 * in world.uploads. Both ways of blocking, by user and by the author of a work or comment, end in
 * the same check.
 */
import { randomUUID } from 'node:crypto'
import type { SupportFaq, SupportTicketDetail } from '@/features/support/support-records'
import { commentsOf } from './kept-comments'
import { checkAddress } from './media-addresses'
import { blockPerson } from './relationships'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'
import { describeTicket, settleTickets } from './support-desk'
import type { KeptTicket } from './tickets'
import type { World } from './world'

/**
 * Ids come from the position, so an entry put in anywhere but last gives those after it new ids.
 */
const FAQS: SupportFaq[] = [
  ['general', '如何修改昵称和头像？', '在“我的”页点头像，进入资料页即可修改。昵称每 30 天可改一次。'],
  ['creation', '写到一半的故事会丢吗？', '不会。每次对话都会自动保存，换一部手机登录也能接着写。'],
  ['creation', 'AI 会用我的故事做什么？', '只用来回答你、整理你的大纲和正文。未经你同意，不会公开发布。'],
  ['payment', '购买的积分多久到账？', '通常几秒内到账。超过 10 分钟没有到账，请带上订单号提交反馈。'],
  ['premiere', '错过首映礼还能看吗？', '正片放映结束后，可以在作品页观看回放。'],
  ['casting', '参演授权可以撤回吗？', '可以。在“我的授权”里撤回后，新的剧集不会再使用你的形象。'],
  ['withdrawal', '提现需要多长时间？', '审核通过后 1 至 3 个工作日到账。'],
].map(([category, question, answer], index) => ({
  faqId: `faq-${index + 1}`,
  category: category as SupportFaq['category'],
  question: question ?? '',
  answer: answer ?? '',
}))

/**
 * A report is told from feedback by the head of its description: a title line with the source, one
 * line of anything, then the reason with a line break after it. With 评论 in the title and 骚扰 as the
 * reason, the ticket gets the source "comment" and the reason 骚扰.
 */
const REPORT = /^【内容举报·(.+)】\n.+\n举报原因：(.+)\n/
const REPORT_SOURCES: Record<string, SupportTicketDetail['reportSource']> = {
  'AI 对话': 'ai',
  好友私信: 'private',
  作品: 'release',
  评论: 'comment',
}

/**
 * Anything but a string counts as not given.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

function fileTicket(world: World, ownerId: string, body: Record<string, unknown>): KeptTicket {
  const description = textOf(body.description)
  // Without a match the reason stays null, which makes the ticket feedback. A source that is not
  // in the table still makes a report, with a null reportSource.
  const [, source = '', reason = null] = REPORT.exec(description) ?? []
  const now = new Date().toISOString()
  // The number counts everybody's tickets, not the owner's alone. It grows with each push, and the
  // list uses it as its cursor, so tickets must stay in the array in this order.
  const ticket: KeptTicket = {
    ownerId,
    idempotencyKey: textOf(body.idempotencyKey),
    ticketId: randomUUID(),
    ticketNumber: world.tickets.length + 1,
    category: body.category as KeptTicket['category'],
    description,
    status: 'open',
    createdAt: now,
    updatedAt: now,
    kind: reason ? 'report' : 'feedback',
    reportSource: REPORT_SOURCES[source] ?? null,
    reportReason: reason,
    contact: textOf(body.contact),
    mediaId: textOf(body.mediaId) || null,
    replies: [],
    screenshotUrl: null,
  }
  world.tickets.push(ticket)
  return ticket
}

/**
 * The owner has to match too, so nobody can attach a picture that somebody else uploaded.
 */
const hasUploaded = (world: World, userId: string, id: unknown): boolean =>
  [...world.uploads.values()].some(({ ownerId, mediaId }) => ownerId === userId && mediaId === id)

function block(world: World, userId: string, blockedId = ''): void {
  // Blocking oneself gets the same 404 as blocking somebody who has no account.
  if (!world.accounts.has(blockedId) || blockedId === userId) throw new Refusal(404, 'not_found')
  blockPerson(world, userId, blockedId)
}

export const supportRoutes: Routes = {
  'GET /api/v1/support/faqs': ({ url }) => {
    const [q, category] = [url.searchParams.get('q') ?? '', url.searchParams.get('category')]
    // The search reads the questions only, not the answers, and minds upper and lower case.
    const isWanted = (faq: SupportFaq) => (!category || faq.category === category) && faq.question.includes(q)
    return success({ items: FAQS.filter(isWanted) })
  },

  /** The same key is the same ticket: a reply may have been lost. */
  'POST /api/v1/support/tickets': signedIn(({ world, account, body }) => {
    // Keys count per owner. The same key with the same description returns the ticket already
    // filed; with another description it is a conflict.
    const known = world.tickets.find(
      ({ ownerId, idempotencyKey }) => ownerId === account.userId && idempotencyKey === body.idempotencyKey,
    )
    if (!textOf(body.description)) throw new Refusal(400, 'description_required')
    if (known && known.description !== body.description) throw new Refusal(409, 'ticket_idempotency_conflict')
    if (body.mediaId && !hasUploaded(world, account.userId, body.mediaId)) throw new Refusal(400, 'invalid_media')
    return success(known ?? fileTicket(world, account.userId, body))
  }),

  'GET /api/v1/support/tickets/mine': signedIn(({ world, account, url }) => {
    const read = (name: string): string => url.searchParams.get(name) ?? ''
    const [start, limit] = [Number(read('afterCursor')), Number(read('limit')) || 50]
    // "pending" is no status of a ticket but stands for each one that is not resolved.
    const isMeant = (status: string): boolean =>
      read('status') === 'pending' ? status !== 'resolved' : [status, ''].includes(read('status'))
    // The first filter makes a new array, so reverse puts the newest first without turning
    // world.tickets around.
    const mine = settleTickets(world)
      .filter(({ ownerId }) => ownerId === account.userId)
      .filter(({ kind, status }) => [kind, ''].includes(read('kind')) && isMeant(status))
      .reverse()
      .filter(({ ticketNumber }) => start === 0 || ticketNumber < start)
    // With own tickets 1 to 120 and a limit of 50, the first page is 120 to 71 and the cursor 71.
    // The next starts at 70, and the last one, 20 to 1, has a null cursor.
    const items = mine.slice(0, limit)
    return success({ items, nextCursor: items.length < mine.length ? items.at(-1)?.ticketNumber : null })
  }),

  'GET /api/v1/support/tickets/:id': signedIn(({ world, account, params }) => {
    // Somebody else's ticket looks just like one that does not exist.
    const ticket = settleTickets(world).find(
      ({ ticketId, ownerId }) => ticketId === params.id && ownerId === account.userId,
    )
    if (!ticket) throw new Refusal(404, 'ticket_not_found')
    return success(describeTicket(ticket))
  }),

  'GET /media/ticket-screenshots/:mediaId': ({ world, params, url }) => {
    // Nobody has to be signed in here; the address itself is checked, before any upload is looked
    // up.
    checkAddress(url)
    const upload = [...world.uploads.values()].find(({ mediaId }) => mediaId === params.mediaId)
    if (!upload) throw new Refusal(404, 'not_found')
    // A map keeps the order in which parts came in, which may be 2, 1, 3. Sorting by part number
    // puts the bytes back in file order.
    const parts = [...upload.parts].sort(([first], [second]) => first - second).map(([, { bytes }]) => bytes)
    return new Response(Buffer.concat(parts), { headers: { 'Content-Type': upload.file.mimeType } })
  },

  'PUT /api/v1/privacy/blacklist/:userId': signedIn(({ world, account, params }) => {
    block(world, account.userId, params.userId)
    return success({ userId: params.userId, blocked: true })
  }),

  /** Readers need not know who wrote something to be rid of them, and are not told either. */
  'PUT /api/v1/comments/block-author/:releaseId': signedIn(({ world, account, params, url }) => {
    // Authors are kept under the release id alone for a work, and under "release/comment" for a
    // comment.
    const work = [params.releaseId, url.searchParams.get('comment_id')].filter(Boolean).join('/')
    commentsOf(world, params.releaseId ?? '')
    block(world, account.userId, world.authors.get(work))
    return success({ blocked: true })
  }),

  'GET /api/v1/mobile/operation-capabilities/:operation': signedIn(() => success({ readiness: 'live' })),
}

/**
 * A block is kept as two ids with a space between them, so split gives back the pair.
 */
export const supportTools: Routes = {
  /** Who has blocked whom. */
  'GET /dev/blocks': ({ world }) => success([...world.blocks.keys()].map((pair) => pair.split(' '))),
}
