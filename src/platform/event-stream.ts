import { monotonicNowMs, noteAnswerDate } from './clock'

export interface TextStreamRequest {
  url: string
  headers?: Record<string, string>
  signal: AbortSignal
}

export const canStreamText = (): boolean => typeof ReadableStream === 'function' && typeof TextDecoder === 'function'

/** Gives the text of an answer piece by piece, as it arrives. Fails when the server refuses or the connection breaks. */
export async function* streamText({ url, headers, signal }: TextStreamRequest): AsyncGenerator<string, void> {
  const sentAtMs = monotonicNowMs()
  const { ok, body, headers: answered } = await fetch(url, { headers, signal })
  noteAnswerDate(answered, sentAtMs)
  if (!ok || !body) throw new Error('The server offers no stream')
  const reader = body.getReader()
  // A character can be cut between two pieces.
  const decoder = new TextDecoder()
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      yield decoder.decode(piece.value, { stream: true })
    }
  } finally {
    // A reader that stops half-way closes the connection, too.
    reader.cancel().catch(() => undefined)
  }
}
