import {
  attachBridge,
  detachBridge,
  findStream,
  type ChatSseTicket,
} from '@/features/create/chat/stream/stream-registry'

const FIRST_EVENTS = 4

/**
 * Reads the interviewer's replies for tests that show no chat screen. Gives the call that ends it. After its first words, each
 * reply waits for `mayGoOn`.
 */
export function readReplyStreams(mayGoOn?: Promise<void>): () => void {
  const known = new Set<number>()

  async function read(ticket: ChatSseTicket): Promise<void> {
    const { url, method, headers, body } = ticket
    try {
      const response = await fetch(url, { method, headers, body })
      const events = (await response.text()).split(/(?=^event: )/m)
      if (mayGoOn) findStream(ticket)?.receive(events.splice(0, FIRST_EVENTS).join(''))
      await mayGoOn
      findStream(ticket)?.receive(events.join(''))
      findStream(ticket)?.end(response.status)
    } catch {
      findStream(ticket)?.end(0)
    }
  }

  const bridge = {
    setTickets(tickets: ChatSseTicket[]) {
      const fresh = tickets.filter(({ generation }) => !known.has(generation))
      for (const ticket of fresh) {
        known.add(ticket.generation)
        void read(ticket)
      }
    },
  }
  attachBridge(bridge)
  return () => detachBridge(bridge)
}
