import {
  attachBridge,
  detachBridge,
  findStream,
  type ChatSseTicket,
} from '@/features/create/chat/stream/stream-registry'

/**
 * Reads the interviewer's replies for tests that show no chat screen. Gives the call that ends it. Each event of a reply waits for
 * `beforeEvent`.
 */
export function readReplyStreams(beforeEvent?: (event: string, index: number) => unknown): () => void {
  const known = new Set<number>()

  async function read(ticket: ChatSseTicket): Promise<void> {
    const { url, method, headers, body } = ticket
    try {
      const response = await fetch(url, { method, headers, body })
      const events = (await response.text()).split(/(?=^event: )/m)
      for (const [index, event] of events.entries()) {
        await beforeEvent?.(event, index)
        findStream(ticket)?.receive(event)
      }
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
