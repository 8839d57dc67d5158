import { formatRunningTime } from '@/lib/date-time'

/** A sentence ends with its mark. */
const SENTENCE = /[^。！？；]*[。！？；]|[^。！？；]+$/g

/** What is heard when so much of a speech is over; empty for a text without words. `part` goes from 0 to 1. */
export function pickSubtitleSentence(text: string, part: number): string {
  const sentences = (text.match(SENTENCE) ?? []).map((sentence) => sentence.trim()).filter(Boolean)
  return sentences[Math.min(sentences.length - 1, Math.floor(part * sentences.length))] ?? ''
}

/** A percentage as the part that a subtitle goes by: the last sentence stays until the end. */
export const partOf = (percent: number): number => Math.min(99, Math.max(0, percent)) / 100

/** "00:07/00:42", or "—" for a speech of which nobody knows how long it takes. */
export const speechClock = (elapsedSeconds: number, totalSeconds: number): string =>
  totalSeconds > 0 ? `${formatRunningTime(elapsedSeconds)}/${formatRunningTime(totalSeconds)}` : '—'
