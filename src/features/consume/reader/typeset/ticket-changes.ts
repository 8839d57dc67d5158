/*
 * Compares two successive tickets, so that text, place and style can each be redone only when
 * needed.
 */
import type { ReaderLayoutTicket } from './reader-view-records'

/** What a new ticket asks for, compared with the one before. */
export function changesOf(previous: ReaderLayoutTicket | undefined, next: ReaderLayoutTicket) {
  // With nothing to compare, everything is due.
  if (!previous) return { text: true, place: true, style: true }
  return {
    text: previous.key !== next.key || previous.title !== next.title || !areEqual(previous.paragraphs, next.paragraphs),
    place: previous.seek !== next.seek,
    style: (['mode', 'fontSize', 'lineHeight'] as const).some((name) => previous[name] !== next[name]),
  }
}

/**
 * Compares content, not identity: a new array with the same paragraphs doesn't count as new text.
 */
const areEqual = (one: readonly string[], other: readonly string[]): boolean =>
  one.length === other.length && one.every((text, index) => text === other[index])
