import { noteOwnChange } from '@/api/own-changes'
import { apiBaseUrl, registerConsumerCancellation } from '@/api/service-runtime'
import { assertAiConsent } from '@/features/account/ai-consent/ai-consent'
import type { ChatStreamError } from './reply-stream-types'

/** A stream that the page's view shall read. It holds the access token: never log it. */
export interface ChatSseTicket {
  requestId: string
  url: string
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: string
  /** For the whole stream; 0 is no limit. */
  timeoutMs: number
  /** Grows with every stream. */
  generation: number
}

export type TicketKey = Pick<ChatSseTicket, 'requestId' | 'generation'>

/** The component through which the page's view reads streams. */
export interface StreamBridge {
  setTickets(tickets: ChatSseTicket[]): void
}

export interface StreamRequest extends Partial<Pick<ChatSseTicket, 'method' | 'headers' | 'body' | 'timeoutMs'>> {
  /** Below the service's origin. */
  path: string
  accessToken: string
}

/** Hears what a stream says. After an end or a failure nothing follows. */
export interface StreamReceiver {
  receive(text: string): void
  /** The whole answer has arrived. */
  end(): void
  fail(error: ChatStreamError): void
}

interface OpenStream extends Omit<StreamReceiver, 'end'> {
  /** The response has ended; 0 stands for none. */
  end(status: number): void
}

interface Entry extends OpenStream {
  ticket: ChatSseTicket
  bridge: StreamBridge
}

export const TRANSPORT_ERROR: ChatStreamError = { error: 'stream_transport_error' }

const TIMEOUT_MS = 300_000

/** All streams that are open. They go through one bridge, that of the newest chat screen. */
const entries = new Map<string, Entry>()
let activeBridge: StreamBridge | undefined
let lastNumber = 0

function publishTickets(bridge: StreamBridge): void {
  bridge.setTickets([...entries.values()].filter((entry) => entry.bridge === bridge).map((entry) => entry.ticket))
}

export function attachBridge(bridge: StreamBridge): void {
  if (activeBridge) detachBridge(activeBridge)
  activeBridge = bridge
}

/** Its streams fail, and their callers find another way to the reply. */
export function detachBridge(bridge: StreamBridge): void {
  if (bridge !== activeBridge) return
  activeBridge = undefined
  const ofBridge = [...entries.values()].filter((entry) => entry.bridge === bridge)
  for (const entry of ofBridge) entry.fail({ error: 'sse_bridge_detached' })
}

/** What the view says of a stream that has been closed or replaced concerns nobody: then there is no stream. */
export function findStream({ requestId, generation }: TicketKey): OpenStream | undefined {
  const entry = entries.get(requestId)
  return entry?.ticket.generation === generation ? entry : undefined
}

/**
 * Throws when the user hasn't agreed to the use of AI. Gives the call that closes the stream, without a word to the
 * receiver.
 */
export function openBridgedStream(request: StreamRequest, receiver: StreamReceiver): () => void {
  assertAiConsent()
  const bridge = activeBridge
  if (!bridge) {
    receiver.fail({ error: 'sse_bridge_unavailable' })
    return () => undefined
  }
  lastNumber += 1
  const ticket = ticketOf(request, lastNumber)
  const { requestId } = ticket

  function close(): void {
    if (entries.get(requestId) !== entry) return
    entries.delete(requestId)
    stopListening()
    publishTickets(entry.bridge)
  }

  function fail(error: ChatStreamError): void {
    close()
    receiver.fail(error)
  }

  function end(status: number): void {
    if (status === 0) return fail(TRANSPORT_ERROR)
    if (status < 200 || status > 299) return fail({ error: `HTTP ${status}`, status })
    close()
    receiver.end()
  }

  /** What it tells has just been written down. */
  function receive(text: string): void {
    noteOwnChange(ticket.url)
    receiver.receive(text)
  }

  const entry: Entry = { bridge, ticket, receive, end, fail }
  entries.set(requestId, entry)
  const stopListening = registerConsumerCancellation(close)
  publishTickets(bridge)
  return close
}

function ticketOf({ path, accessToken, headers, ...request }: StreamRequest, generation: number): ChatSseTicket {
  return {
    method: 'GET',
    timeoutMs: TIMEOUT_MS,
    ...request,
    requestId: `create-chat-${generation}`,
    generation,
    url: apiBaseUrl().replace(/\/$/, '') + path,
    headers: { Accept: 'text/event-stream', Authorization: `Bearer ${accessToken}`, ...headers },
  }
}
