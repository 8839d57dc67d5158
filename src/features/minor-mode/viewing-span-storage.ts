import * as v from 'valibot'
import { storage, windowStorage } from '@/platform/storage'
import type { MinorViewingSpan } from './minor-mode-decode'

/** Two reports may lie 4.5 s apart; a longer span was not written by this app. */
const LONGEST_STORED_SPAN_MS = 5000

const serverTime = v.pipe(v.number(), v.safeInteger())
const storedSpansSchema = v.object({ round: v.number(), spans: v.array(v.unknown()) })
const spanSchema = v.pipe(
  v.object({ from: serverTime, to: serverTime }),
  v.check(({ from, to }) => to > from && to - from <= LONGEST_STORED_SPAN_MS),
)

/** Viewing that waits to be reported outlives the page: in the browser's window, on the phone a restart. */
const texts = __PHONE__ ? storage : windowStorage

export function writeViewingSpans(
  origin: string,
  subject: string,
  round: number,
  spans: readonly MinorViewingSpan[],
): void {
  const key = keyOf(origin, subject)
  try {
    if (spans.length) texts.set(key, JSON.stringify({ round, spans }))
    else texts.remove(key)
  } catch {
    // The spans are still in memory; only a restart would lose them.
  }
}

/** Only spans of this very round count; one that is damaged is left out. */
export function readViewingSpans(origin: string, subject: string, round: number): MinorViewingSpan[] {
  try {
    const stored: unknown = JSON.parse(texts.get<string>(keyOf(origin, subject)) ?? 'null')
    if (!v.is(storedSpansSchema, stored) || stored.round !== round) return []
    return stored.spans.filter((span) => v.is(spanSchema, span)).filter((span) => span.from >= round)
  } catch {
    return []
  }
}

function keyOf(origin: string, subject: string): string {
  return `lumo.minor.pending.${encodeURIComponent(origin)}.${encodeURIComponent(subject)}`
}
