import { creationPath } from '../api/creation-request'
import type { ReadAloudTarget } from '../messages/display-message'
import { openAuthorizedStream } from '../stream/authorized-stream'
import { openBridgedStream } from '../stream/stream-registry'
import { createReadAloudReceiver, type ReadAloudCallbacks } from './read-aloud-events'

interface ReadAloudRequest {
  /** The open chat. The target may name another one. */
  chatId: string
  target: ReadAloudTarget
  requestId: string
}

let closeOpenStream = (): void => undefined

/** Has a message read aloud, piece by piece, until the signal ends it. One message is read at a time. */
export function openReadAloudStream(
  request: ReadAloudRequest,
  callbacks: ReadAloudCallbacks,
  signal: AbortSignal,
): void {
  closeOpenStream()
  if (signal.aborted) return
  const { chatId: ownChatId, ...ref } = request.target
  const order = {
    method: 'POST',
    path: `/api/v1/creation${creationPath`/chats/${ownChatId ?? request.chatId}`}/read-aloud/stream`,
    headers: { 'Content-Type': 'application/json', 'X-Request-ID': request.requestId },
    body: JSON.stringify(ref),
    // The server may take its time, as long as it goes on speaking.
    timeoutMs: 0,
  } as const

  const stream = openAuthorizedStream(
    ({ accessToken, fail }) => {
      const receiver = createReadAloudReceiver({
        onSegment: callbacks.onSegment,
        onComplete() {
          stream.close()
          callbacks.onComplete()
        },
        onError(error) {
          stream.close()
          callbacks.onError(error)
        },
      })
      const close = openBridgedStream({ ...order, accessToken }, { ...receiver, fail })
      return () => {
        receiver.close()
        close()
      }
    },
    ({ error, status }) => {
      const code = error === 'sse_bridge_unavailable' ? error : 'network_error'
      callbacks.onError({ code, stage: 'request', status })
    },
  )
  closeOpenStream = stream.close
  signal.addEventListener('abort', stream.close, { once: true })
}
