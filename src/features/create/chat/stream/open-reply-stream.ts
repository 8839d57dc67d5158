/*
 * Reads one reply by joining the authorized stream, the bridge and the event parser. Text from the
 * bridge goes to the parser, whose events reach the handlers while the stream is current. Errors
 * take another way, through `fail` of the authorized stream. When the text ends, `flush` must come
 * before `isComplete`, or a last event without a blank line would be missed.
 */
import { openAuthorizedStream } from './authorized-stream'
import { createChatEventParser } from './chat-event-parser'
import type { ChatStreamError, ChatStreamHandle, ChatStreamHandlers, ReplyStreamRequest } from './reply-stream-types'
import { openBridgedStream } from './stream-registry'

/** Reads the reply to a turn while it is being written. */
export function openReplyStream(
  { streamPath: path, autoRead = false }: ReplyStreamRequest,
  handlers: ChatStreamHandlers,
): ChatStreamHandle {
  return openAuthorizedStream(({ accessToken, isCurrent, fail }) => {
    // The parser may find an error while the connection is still open. Closing it tells the
    // receiver nothing, so `fail` is called once.
    const onError = (error: ChatStreamError): void => {
      close()
      fail(error)
    }
    const parser = createChatEventParser({ ...onlyWhile(isCurrent, handlers), onError })
    const close = openBridgedStream(
      { path, accessToken },
      {
        receive: parser.feed,
        end() {
          parser.flush()
          if (!parser.isComplete(autoRead)) fail({ error: 'stream_ended_before_terminal_event' })
        },
        fail,
      },
    )
    return close
  }, handlers.onError)
}

function onlyWhile(isCurrent: () => boolean, handlers: ChatStreamHandlers): Omit<ChatStreamHandlers, 'onError'> {
  const guard =
    <Event>(handler: (event: Event) => void) =>
    (event: Event): void => {
      if (isCurrent()) handler(event)
    }
  return {
    onChunk: guard(handlers.onChunk),
    onTool: guard(handlers.onTool),
    onDone: guard(handlers.onDone),
    onTtsReady: guard(handlers.onTtsReady),
    onTtsError: guard(handlers.onTtsError),
  }
}
