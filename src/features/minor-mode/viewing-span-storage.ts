import * as v from 'valibot'
import { storage, windowStorage } from '@/platform/storage'
import type { MinorViewingSpan } from './minor-mode-decode'

/** Two reports may lie 4.5 s apart; a longer span was not written by this app. */
const LONGEST_STORED_SPAN_MS = 5000

const serverTime = v.pipe(v.number(), v.safeInteger())
const storedSchema = v.object({
  round: v.number(),
  spans: v.array(v.unknown()),
  refusedMs: v.optional(v.pipe(v.number(), v.minValue(0)), 0),
})
const spanSchema = v.pipe(
  v.object({ from: serverTime, to: serverTime }),
  v.check(({ from, to }) => to > from && to - from <= LONGEST_STORED_SPAN_MS),
)

export const ALL_COUNTED: UncountedViewing = { pendingSpans: [], refusedMs: 0 }

/** Viewing that waits to be reported outlives the page: in the browser's window, on the phone a restart. */
const texts = __PHONE__ ? storage : windowStorage

/** What the server hasn't counted of one round. */
export interface UncountedViewing {
  /** To be reported, the oldest first. */
  pendingSpans: readonly MinorViewingSpan[]
  /** The length of what it refuses to count. */
  refusedMs: number
}

export function writeUncountedViewing(
  origin: string,
  subject: string,
  round: number,
  { pendingSpans, refusedMs }: UncountedViewing,
): void {
  const key = keyOf(origin, subject)
  try {
    if (pendingSpans.length || refusedMs) texts.set(key, JSON.stringify({ round, spans: pendingSpans, refusedMs }))
    else texts.remove(key)
  } catch {
    // It is still in memory; only a restart would lose it.
  }
}

/** Only viewing of this very round counts; a span that is damaged is left out. */
export function readUncountedViewing(origin: string, subject: string, round: number): UncountedViewing {
  try {
    const stored: unknown = JSON.parse(texts.get<string>(keyOf(origin, subject)) ?? 'null')
    const { output, success } = v.safeParse(storedSchema, stored)
    if (!success || output.round !== round) return ALL_COUNTED
    const spans = output.spans.filter((span) => v.is(spanSchema, span))
    return { pendingSpans: spans.filter((span) => span.from >= round), refusedMs: output.refusedMs }
  } catch {
    return ALL_COUNTED
  }
}

function keyOf(origin: string, subject: string): string {
  return `lumo.minor.pending.${encodeURIComponent(origin)}.${encodeURIComponent(subject)}`
}
