/*
 * Turns the raw text of a speech stream into checked calls: segments in order, then one completion
 * or one error. Text is split into events, each event is checked by name and shape, and the
 * counters decide whether it fits in the sequence. The silence timer runs from creation and
 * restarts with each text received, so a receiver that is given up must be closed, or it still
 * reports a timeout.
 */
import * as v from 'valibot'
import { decodeOrNull, filled, wholeNumber } from '@/lib/decode'
import { isAbsoluteHttpUrl } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'
import { createStreamEventReader, type StreamEvent } from '@/lib/stream-events'

const place = wholeNumber

const segmentSchema = v.object({
  /** From 0. */
  index: place,
  total: place,
  audioUrl: v.pipe(v.string(), v.check(isAbsoluteHttpUrl)),
  mediaId: filled,
  mimeType: v.picklist(['audio/mpeg', 'audio/wav']),
})

/** A piece of a reply that can be heard. */
export type ReadAloudSegment = v.InferOutput<typeof segmentSchema>

/**
 * An unfamiliar code or stage is replaced instead of refused: 'oops' and 'upload' become
 * 'creation_tts_failed' and 'synthesis'.
 */
const errorSchema = v.object({
  code: v.fallback(v.pipe(v.string(), v.regex(/^creation_tts_[a-z\d_]+$/)), 'creation_tts_failed'),
  stage: v.fallback(v.picklist(['request', 'synthesis']), 'synthesis'),
})

/** `status` is the server's, when it has refused the stream. */
export type ReadAloudError = v.InferOutput<typeof errorSchema> & { status?: number }

export interface ReadAloudCallbacks {
  onSegment(segment: ReadAloudSegment): void
  /** All segments have been told. */
  onComplete(): void
  onError(error: ReadAloudError): void
}

const LONGEST_EVENT = 65_536
const SILENCE_LIMIT_MS = 150_000

/** Reads what the server says while it speaks a reply. After the end or an error nothing follows. */
export function createReadAloudReceiver({ onSegment, onComplete, onError }: ReadAloudCallbacks) {
  const events = createStreamEventReader()
  let received = 0
  let total: number | undefined
  let isOver = false
  let silence = waitForMore()

  function waitForMore(): ReturnType<typeof setTimeout> {
    return setTimeout(() => fail('creation_tts_timeout'), SILENCE_LIMIT_MS)
  }

  function close(): void {
    isOver = true
    clearTimeout(silence)
  }

  function fail(code: string, more: Partial<ReadAloudError> = {}): void {
    // The first ending wins, so `end()` after a completed stream reports nothing.
    if (isOver) return
    // Closed before the callback runs, so that nothing the callback sets off can report a second
    // ending.
    close()
    onError({ code, stage: 'request', ...more })
  }

  const failInvalid = (): void => fail('creation_tts_payload_invalid')

  function hear({ name, data }: StreamEvent): void {
    // One text can hold several events, and those after an ending must be dropped. An event with
    // neither name nor data, as a comment line leaves, is no fault.
    if (isOver || (name === undefined && data === undefined)) return
    const record = parseRecord(data)
    if (record && name === 'segment') hearSegment(record)
    else if (record && name === 'complete') finish(record)
    else if (record && name === 'error') {
      const { code, ...more } = v.parse(errorSchema, record)
      fail(code, more)
    } else failInvalid()
  }

  function hearSegment(record: object): void {
    const segment = decodeOrNull(segmentSchema, record)
    // With a total of 2, the indexes must be 0 and then 1; a repeated, skipped or surplus one
    // fails. The first segment fixes the total for the rest.
    const isNext = segment?.index === received && received < segment.total
    if (!isNext || segment.total !== (total ?? segment.total)) return failInvalid()
    received += 1
    total = segment.total
    onSegment(segment)
  }

  function finish(record: Record<string, unknown>): void {
    // Completion needs at least one segment and the same total again: one segment out of 2 is an
    // invalid end.
    if (received === 0 || received !== total || record.total !== total) return failInvalid()
    close()
    onComplete()
  }

  return {
    receive(text: string): void {
      if (isOver) return
      clearTimeout(silence)
      silence = waitForMore()
      const complete = events.read(text)
      // Measured after reading, so only the unfinished event counts. When it is too long, events
      // completed by the same text aren't told either.
      if (events.pending().length > LONGEST_EVENT) failInvalid()
      else complete.forEach(hear)
    },
    end: (): void => fail('creation_tts_stream_incomplete'),
    fail,
    close,
  }
}

function parseRecord(data: string | undefined): Record<string, unknown> | undefined {
  const value = parseJson(data)
  return isObjectRecord(value) ? value : undefined
}
