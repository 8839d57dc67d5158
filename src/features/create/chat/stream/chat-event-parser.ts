/*
 * Checks the events of one reply stream and hands the known ones to their handlers. Text goes in
 * through `feed`, the reader cuts it into blocks, and `dispatch` picks the handler by the event's
 * name. `finish` and `settleSpeech` keep the order: one end, then at most one word on the speech.
 * The first error shuts the parser for good, so a new stream needs a new parser.
 */
import * as v from 'valibot'
import { decode, lenient, textIfGiven, textOrEmpty } from '@/lib/decode'
import { fieldsOf } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'
import { createStreamEventReader, type StreamEvent } from '@/lib/stream-events'
import { decodeTurnResult } from '../api/chat-records'
import type { ChatStreamError, ChatStreamHandlers } from './reply-stream-types'

const number = lenient(v.number())

const chunkSchema = v.object({ seq: v.fallback(v.optional(v.number(), 0), 0), text: textOrEmpty })
const toolSchema = v.object({ name: textOrEmpty })
const errorSchema = v.object({
  error: textOrEmpty,
  code: textIfGiven,
  serverCode: textIfGiven,
  message: textIfGiven,
  status: number,
  terminal: lenient(v.boolean()),
  lastSeq: number,
})

export interface ChatEventParser {
  feed(text: string): void
  /** The response has ended: what is left counts as a last event. */
  flush(): void
  isComplete(needsSpeech: boolean): boolean
}

/** Turns the text of a reply stream into events, and watches over their order. */
export function createChatEventParser(handlers: ChatStreamHandlers): ChatEventParser {
  const events = createStreamEventReader()
  // Data before the first named block stays a 'message', which no branch of `dispatch` knows, and
  // is dropped.
  let eventName = 'message'
  let isDone = false
  let isSpeechSettled = false
  let hasFailed = false

  function readEvent({ name, data }: StreamEvent): void {
    if (name !== undefined) eventName = name
    const value = parseJson(data)
    if (value !== undefined) dispatch(value)
  }

  // A block without a name of its own is another event of the kind before it.
  function dispatch(value: unknown): void {
    // One text can hold several events, and `feed` goes through the rest of them even after a
    // failure.
    if (hasFailed) return
    const record = fieldsOf(value)
    if (eventName === 'creation.chunk') handlers.onChunk(decode(chunkSchema, record))
    else if (eventName === 'creation.tool') handlers.onTool(decode(toolSchema, record))
    else if (eventName === 'creation.error') fail(decode(errorSchema, record))
    else if (eventName === 'creation.done') finish(record)
    else if (eventName === 'creation.tts-ready') settleSpeech(() => handlers.onTtsReady(record))
    else if (eventName === 'creation.tts-error') settleSpeech(() => handlers.onTtsError(record))
  }

  function finish(record: Record<string, unknown>): void {
    if (isDone) return failOrder()
    isDone = true
    handlers.onDone(decodeTurnResult(record))
  }

  function settleSpeech(tell: () => void): void {
    // Speech before the end breaks the order, and so does a second word on it: tts-ready followed
    // by tts-error fails.
    if (!isDone || isSpeechSettled) return failOrder()
    isSpeechSettled = true
    tell()
  }

  const failOrder = (): void => fail({ error: 'stream_protocol_invalid' })

  function fail(error: ChatStreamError): void {
    hasFailed = true
    handlers.onError(error)
  }

  return {
    feed: (text) => events.read(text).forEach(readEvent),
    flush: () => readEvent(events.flush()),
    // A failure counts as complete, so that its error isn't followed by another. After the end
    // alone this is true when no speech is needed, and false when it is.
    isComplete: (needsSpeech) => hasFailed || (isDone && (isSpeechSettled || !needsSpeech)),
  }
}
