import { apiBaseUrl, registerConsumerCancellation } from '@/api/service-runtime'
import { assertAiConsent } from '@/features/account/ai-consent/ai-consent'
import { createChatEventParser } from './chat-event-parser'
import type { ChatStreamError, ChatStreamHandlers, ReplyStreamRequest } from './reply-stream-types'

/** A stream that the page's view shall read. It holds the access token: never log it. */
export interface ChatSseTicket {
  requestId: string
  url: string
  /** "" for none. */
  authorization: string
  /** Grows with every stream. */
  generation: number
}

export type TicketKey = Pick<ChatSseTicket, 'requestId' | 'generation'>

/** The component through which the page's view reads streams. */
export interface StreamBridge {
  setTickets(tickets: ChatSseTicket[]): void
}

export interface OpenStream {
  receive(text: string): void
  /** The response has ended; 0 stands for none. */
  end(status: number): void
  fail(error: ChatStreamError): void
  /** Without a word to the handlers. */
  close(): void
}

interface Entry extends OpenStream {
  ticket: ChatSseTicket
  bridge: StreamBridge
}

export const TRANSPORT_ERROR: ChatStreamError = { error: 'stream_transport_error' }

/** All reply streams that are open. They go through one bridge, that of the newest chat screen. */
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

/** Its streams fail; whoever opened them finds another way to the reply. */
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

/** Throws when the user hasn't agreed to the use of AI. Gives the call that closes the stream. */
export function openBridgedStream(
  { streamPath, autoRead = false }: ReplyStreamRequest,
  handlers: ChatStreamHandlers,
  accessToken: string,
): () => void {
  assertAiConsent()
  const bridge = activeBridge
  if (!bridge) {
    handlers.onError({ error: 'sse_bridge_unavailable' })
    return () => undefined
  }
  lastNumber += 1
  const requestId = `create-chat-${lastNumber}`
  const parser = createChatEventParser({ ...handlers, onError: fail })
  const entry: Entry = {
    bridge,
    ticket: {
      requestId,
      url: apiBaseUrl().replace(/\/$/, '') + streamPath,
      authorization: accessToken && `Bearer ${accessToken}`,
      generation: lastNumber,
    },
    receive: parser.feed,
    end,
    fail,
    close,
  }
  const isOpen = (): boolean => entries.get(requestId) === entry

  function close(): void {
    if (!isOpen()) return
    entries.delete(requestId)
    stopListening()
    publishTickets(entry.bridge)
  }

  function fail(error: ChatStreamError): void {
    if (!isOpen()) return
    close()
    handlers.onError(error)
  }

  function end(status: number): void {
    if (status === 0) return fail(TRANSPORT_ERROR)
    if (status < 200 || status > 299) return fail({ error: `HTTP ${status}`, status })
    parser.flush()
    if (parser.isComplete(autoRead)) close()
    else fail({ error: 'stream_ended_before_terminal_event' })
  }

  entries.set(requestId, entry)
  const stopListening = registerConsumerCancellation(close)
  publishTickets(bridge)
  return close
}
