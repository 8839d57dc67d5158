import type { Listeners } from '@/lib/listeners'

/** What happens somewhere, in one order that only grows. */
export interface EventStream {
  /** All events so far; their sequences rise. */
  read(): { sequence: number }[]
  /** Open streams, which want to know of the next one. */
  listeners: Listeners
}

export function readNumber(url: URL, name: string, usual: number): number {
  const value = url.searchParams.get(name)
  return value === null ? usual : Number(value)
}
