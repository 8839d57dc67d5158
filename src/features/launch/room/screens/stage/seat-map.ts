import type { CandidateIconName } from '@/components/icon/candidate-icon-paths'
import type { SeatCounts } from '../../../lobby/lobby-ticket-view'

export type SeatZoneKey = keyof SeatCounts

interface SeatZone {
  readonly key: SeatZoneKey
  readonly name: string
  readonly icon: CandidateIconName
  readonly rows: number
  readonly seatsPerRow: number
}

/** From the stage to the back of the house. */
export const PREMIERE_SEAT_ZONES: readonly SeatZone[] = [
  { key: 'guest', name: '嘉宾席', icon: 'premiereGuestSeat', rows: 1, seatsPerRow: 12 },
  { key: 'family', name: '亲友席', icon: 'premiereFamilySeat', rows: 2, seatsPerRow: 16 },
  { key: 'audience', name: '观众席', icon: 'premiereAudienceSeat', rows: 3, seatsPerRow: 20 },
]

export const capacityOf = ({ rows, seatsPerRow }: SeatZone): number => rows * seatsPerRow

/** The viewer's own place: seats of a zone are counted from 1. */
export interface SelfSeat {
  readonly zone: SeatZoneKey
  readonly number: number
}

/** "B-08": the zone's letter and a number. */
const LETTERED = /^([A-Z])-(\d+)$/
/** "C07": a row of twenty and a place in it. There is no row I. */
const IN_ROWS = /^([A-HJK])(\d\d)$/
const ROWS = 'ABCDEFGHJK'
const ROW_LENGTH = 20

/** What tickets call the zones, in the order in which they count. */
const ZONE_WORDS: readonly [SeatZoneKey, readonly string[], string][] = [
  ['family', ['星光助力', '亲友'], 'F'],
  ['audience', ['预约观礼', '观众'], 'A'],
  ['guest', ['嘉宾'], 'G'],
]

function numberOf(code: string): number {
  const [, row = '', place = ''] = IN_ROWS.exec(code) ?? []
  if (Number(place) >= 1 && Number(place) <= ROW_LENGTH) return ROW_LENGTH * ROWS.indexOf(row) + Number(place)
  return Number(LETTERED.exec(code)?.[2] ?? 0)
}

/** Null for a ticket that names no seat which could be shown. */
export function resolveSelfSeat(seatLabel: string, seatCode: string): SelfSeat | null {
  const code = seatCode.toUpperCase()
  const letter = LETTERED.exec(code)?.[1]
  const zoneKey = ZONE_WORDS.find(([, words, own]) => words.some((word) => seatLabel.includes(word)) || letter === own)
  const zone = PREMIERE_SEAT_ZONES.find(({ key }) => key === zoneKey?.[0])
  const number = numberOf(code)
  if (!zone || !Number.isSafeInteger(number) || number < 1) return null
  return { zone: zone.key, number: ((number - 1) % capacityOf(zone)) + 1 }
}
