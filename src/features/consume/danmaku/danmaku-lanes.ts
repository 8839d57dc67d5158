export type DanmakuVariant = 'vod' | 'premiere'

export interface DanmakuFlight {
  /** Rows from the top, from 0. */
  readonly lane: number
  readonly durationSeconds: number
}

/** Lanes differ in speed, so that a screen full of danmaku doesn't move like one block. */
const FLIGHT_SECONDS: Readonly<Record<DanmakuVariant, readonly number[]>> = {
  vod: [10, 12],
  premiere: [13, 14.8, 16.6, 18.4, 13],
}

/** Hands out the lanes in turn. */
export function createDanmakuLaneAllocator(variant: DanmakuVariant) {
  const seconds = FLIGHT_SECONDS[variant]
  let count = 0
  return {
    next(): DanmakuFlight {
      const lane = count % seconds.length
      count += 1
      return { lane, durationSeconds: seconds[lane] ?? 10 }
    },
    reset: () => void (count = 0),
  }
}
