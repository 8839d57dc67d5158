import type { ChatStreamHandle, ChatStreamHandlers, ReplyStreamRequest } from './reply-stream-types'

/** Reads the reply to a turn while it is being written. */
export function openReplyStream(_request: ReplyStreamRequest, _handlers: ChatStreamHandlers): ChatStreamHandle {
  throw new Error('not built yet')
}
