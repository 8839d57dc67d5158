import type { World } from '../../world'
import { eveningsOf, isoTime, placeAt } from '../evening'
import { deskOf } from './desk'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
/** Shanghai has no summer time. */
const ZONE_MS = 8 * HOUR_MS

interface Slot {
  slotId: string
  startsAtMs: number
  /** Until then enough people have to support a premiere. */
  deadlineAtMs: number
  capacity: number
  reservedCount: number
}

/** Soon enough for trying it out: every ten minutes, and two of them at a time. */
const SOON = { everyMs: 10 * MINUTE_MS, fromMs: 10 * MINUTE_MS, count: 2, capacity: 3, gatherUntilMs: 3 * MINUTE_MS }
/** Days from now, the hour, and how many hours before it friends have to be there. */
const EVENINGS = [
  { day: 3, hour: 20, deadlineHours: 48 },
  { day: 4, hour: 20, deadlineHours: 48, isTaken: true },
  { day: 4, hour: 21.5, deadlineHours: 24 },
  { day: 9, hour: 19.5, deadlineHours: 72 },
]

/** An hour in Shanghai, so many days from now. */
export function eveningAt(nowMs: number, day: number, hour: number): number {
  const todayMs = Math.floor((nowMs + ZONE_MS) / DAY_MS) * DAY_MS - ZONE_MS
  return todayMs + day * DAY_MS + hour * HOUR_MS
}

export function slotsOf(world: World, nowMs: number): Slot[] {
  const { takenSlots } = deskOf(world)
  const granted = [...eveningsOf(world).values()].filter((evening) => placeAt(evening, nowMs).state !== 'cancelled')
  const describe = (startsAtMs: number, deadlineAtMs: number, capacity: number, isTaken = false): Slot => {
    const slotId = `slot-${isoTime(startsAtMs).slice(0, 16).replaceAll(/\D/g, '')}`
    const count = granted.filter(({ application }) => application?.slotId === slotId).length
    const reservedCount = isTaken || takenSlots.has(slotId) ? capacity : Math.min(count, capacity)
    return { slotId, startsAtMs, deadlineAtMs, capacity, reservedCount }
  }
  const firstMs = Math.ceil((nowMs + SOON.fromMs) / SOON.everyMs) * SOON.everyMs
  const soon = Array.from({ length: SOON.count }, (_, index) => firstMs + index * SOON.everyMs)
  return [
    ...soon.map((startsAtMs) => describe(startsAtMs, startsAtMs - SOON.gatherUntilMs, SOON.capacity)),
    ...EVENINGS.map(({ day, hour, deadlineHours, isTaken }) => {
      const startsAtMs = eveningAt(nowMs, day, hour)
      return describe(startsAtMs, startsAtMs - deadlineHours * HOUR_MS, 1, isTaken)
    }),
  ]
}
