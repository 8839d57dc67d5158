import type { TurnResult } from '../api/chat-records'

export interface ReplyChunk {
  /** The message that the text belongs to. */
  seq: number
  text: string
}

/** What the stream says about the sound of a reply. The auto-read controller decodes it. */
export type SpeechEvent = Record<string, unknown>

export interface ChatStreamError {
  /** A code. */
  error: string
  /** The HTTP status, when the server refused the stream. */
  status?: number
  /** Only a new sign-in helps. */
  authRecoveryFailed?: boolean
  /** The rest comes from the server, which ended the turn itself. */
  code?: string
  serverCode?: string
  message?: string
  terminal?: boolean
  lastSeq?: number
}

/** Heard in the order in which the server tells it. After an error nothing follows. */
export interface ChatStreamHandlers {
  onChunk(chunk: ReplyChunk): void
  onTool(tool: { name: string }): void
  onDone(result: TurnResult): void
  onTtsReady(event: SpeechEvent): void
  onTtsError(event: SpeechEvent): void
  onError(error: ChatStreamError): void
}

export interface ReplyStreamRequest {
  /** Checked with `isChatStreamPath` before. */
  streamPath: string
  /** The stream ends only after the sound of the reply is settled. */
  autoRead?: boolean
}

export interface ChatStreamHandle {
  /** No handler is called afterwards. */
  close(): void
  /** The page is hidden: from now on nobody refreshes the session for this stream. */
  suspendReconnect(): void
}
