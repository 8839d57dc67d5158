import type { ViewContext, ViewModule } from '@/platform/view-link'
import type { ChatSseTicket, TicketKey } from './stream-registry'

export interface SseWatched {
  tickets: ChatSseTicket[]
}

export interface SseCalls {
  onSseText: TicketKey & { text: string }
  /** After the last text; 0 when the server has not answered. */
  onSseStatus: TicketKey & { status: number }
  onSseFail: TicketKey & { error: 'transport' | 'timeout' }
  onSseAbort: TicketKey
}

/** Reads the streams whose tickets it is given, and drops those whose tickets are taken away. */
export function createChatSseBridge({ call }: ViewContext<SseCalls>): ViewModule<SseWatched> {
  const connections = new Map<string, { ticket: ChatSseTicket; abort(): void }>()

  function onTicketsChange(tickets: readonly ChatSseTicket[]): void {
    const wanted = tickets.filter(({ requestId, url, generation }) => requestId && url && generation)
    for (const [requestId, { ticket, abort }] of connections) {
      const isWanted = wanted.some((one) => one.requestId === requestId && one.generation === ticket.generation)
      if (isWanted) continue
      connections.delete(requestId)
      abort()
    }
    for (const ticket of wanted) {
      if (!connections.has(ticket.requestId)) connections.set(ticket.requestId, { ticket, abort: read(ticket, call) })
    }
  }

  return {
    change: (_name, tickets) => onTicketsChange(tickets),
    destroy: () => onTicketsChange([]),
  }
}

/**
 * Gives the call that ends it without a word. A browser tells of new text every 50 ms at most, which is as often as a
 * list should change, and never cuts a character in two.
 */
function read(ticket: ChatSseTicket, call: ViewContext<SseCalls>['call']): () => void {
  const key: TicketKey = { requestId: ticket.requestId, generation: ticket.generation }
  const request = new XMLHttpRequest()
  let passedOn = 0

  function passOnText(): void {
    const text = request.responseText.slice(passedOn)
    if (!text) return
    passedOn += text.length
    call('onSseText', { ...key, text })
  }

  request.onprogress = passOnText
  request.onload = () => {
    passOnText()
    call('onSseStatus', { ...key, status: request.status })
  }
  request.onerror = () => call('onSseFail', { ...key, error: 'transport' })
  request.ontimeout = () => call('onSseFail', { ...key, error: 'timeout' })
  request.onabort = () => call('onSseAbort', key)

  request.open(ticket.method, ticket.url)
  request.timeout = ticket.timeoutMs
  for (const [name, value] of Object.entries(ticket.headers)) request.setRequestHeader(name, value)
  request.send(ticket.body)

  return () => {
    request.onprogress = request.onload = request.onerror = request.ontimeout = request.onabort = null
    request.abort()
  }
}
