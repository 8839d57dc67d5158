/*
 * Requests the speech for one place in a chapter and checks the answer before it is used. The
 * schema tests the shape and how the offsets link up, and the request function then tests that the
 * segment holds the place asked for.
 */
import * as v from 'valibot'
import { decode } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { requestWithSignal } from '../page/request-with-signal'
import type { ListenChapterRef } from './listening-records'

const TIMEOUT_MS = 40_000
const INVALID = 'invalid_chapter_audio'

const offset = v.pipe(v.number(INVALID), v.safeInteger(INVALID))

/** All offsets count 16-bit units over the chapter's paragraphs, joined with nothing between them. */
const listenCueSchema = v.object(
  {
    startMs: v.pipe(v.number(INVALID), v.finite(INVALID)),
    startOffset: offset,
    endOffset: offset,
    sentenceStart: offset,
    sentenceEnd: offset,
  },
  INVALID,
)

/**
 * Segments join without a gap: one that ends at 10 names 10 as the next offset, or null. Anything
 * else would skip or repeat text.
 */
export const listenSegmentSchema = v.pipe(
  v.object(
    {
      audioUrl: v.pipe(v.string(INVALID), v.regex(/^https:\/\//i, INVALID)),
      cues: v.pipe(v.array(listenCueSchema, INVALID), v.minLength(1, INVALID)),
      startOffset: offset,
      endOffset: offset,
      /** Null: the chapter ends here. */
      nextOffset: v.nullable(offset),
    },
    INVALID,
  ),
  v.check(({ nextOffset, endOffset }) => nextOffset === null || nextOffset === endOffset, INVALID),
)

export type ListenSegment = v.InferOutput<typeof listenSegmentSchema>

/** Asks for the piece of speech that holds this place of the chapter. */
export async function requestListenSegment(
  { releaseId, chapterId, token }: ListenChapterRef,
  at: number,
  signal: AbortSignal,
): Promise<ListenSegment> {
  const path = `/api/v1/releases/${encodeURIComponent(releaseId)}/chapters/${encodeURIComponent(chapterId)}/listen`
  const { data } = await requestWithSignal(signal)(withQuery(path, { t: token }), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ offset: at }),
    timeoutMs: TIMEOUT_MS,
  })
  const segment = decode(listenSegmentSchema, data)
  // The end is exclusive: a segment from 0 to 10 holds 9 but not 10. `nextOffset` therefore lies
  // behind the place asked for, and going on from it can't loop.
  if (at < segment.startOffset || at >= segment.endOffset) throw new Error(INVALID)
  return segment
}
