import { ADDRESS_MS, signMediaAddress } from './media-addresses'
import { notify } from './social/notifications/notices'
import { replyTo, type KeptTicket } from './tickets'
import type { World } from './world'

const ANSWERED_MS = 20_000
const RESOLVED_MS = 60_000

/** The support answers after a while, and is done a little later. The person who has asked is told of both. */
export function settleTickets(world: World): KeptTicket[] {
  for (const ticket of world.tickets) if (!ticket.isSample) settle(world, ticket)
  return world.tickets
}

function settle(world: World, ticket: KeptTicket): void {
  const filedAtMs = Date.parse(ticket.createdAt)
  const what = ticket.kind === 'report' ? '举报' : '反馈'
  const step = (status: KeptTicket['status'], afterMs: number, title: string, body: string): void => {
    const atMs = filedAtMs + afterMs
    Object.assign(ticket, { status, updatedAt: new Date(atMs).toISOString() })
    notify(world, ticket.ownerId, { kind: 'support', deepLinkKind: 'support', resourceRef: null, title, body }, atMs)
  }
  const ageMs = Date.now() - filedAtMs
  if (ticket.status === 'open' && ageMs >= ANSWERED_MS) {
    const reply = replyTo(ticket.ticketId, filedAtMs + ANSWERED_MS)
    ticket.replies = [reply]
    step('in_progress', ANSWERED_MS, '客服回复了你', reply.text)
  }
  if (ticket.status === 'in_progress' && ageMs >= RESOLVED_MS) {
    step('resolved', RESOLVED_MS, `${what}已处理`, `你的${what}已经处理完毕，打开工单可查看结果。`)
  }
}

/** The address of a screenshot is a new one each time, since it ends. */
export const describeTicket = (ticket: KeptTicket): KeptTicket => ({
  ...ticket,
  screenshotUrl: ticket.mediaId && signMediaAddress(`/ticket-screenshots/${ticket.mediaId}`, Date.now() + ADDRESS_MS),
})
