/*
 * Turns a level into a colour and seconds into a clock.
 */
import { twoDigits } from '@/lib/date-time'

export const HIGHEST_LEVEL = 10

export function movedTone(level: number): 'green' | 'yellow' | 'red' {
  if (level <= 3) return 'green'
  return level <= 6 ? 'yellow' : 'red'
}

/** "02:05", and "1:02:05" from an hour on. */
export function screeningClock(seconds: number): string {
  // Parts of a second are dropped and negative times read 00:00. 3725 seconds are 62 minutes,
  // shown as 1:02:05.
  const whole = Math.max(0, Math.floor(seconds))
  const minutes = Math.floor(whole / 60)
  const clock = `${twoDigits(minutes % 60)}:${twoDigits(whole % 60)}`
  return minutes < 60 ? clock : `${Math.floor(minutes / 60)}:${clock}`
}
