import type { DanmakuItem } from './danmaku-records'

interface Entry {
  readonly item: DanmakuItem
  /** What lies before it has been passed already. */
  watermarkMs: number
  hasFired: boolean
}

/** Every danmaku of a video that was ever loaded, and which of them come due as the video goes on. */
export function createDanmakuDueIndex(startMs: number) {
  const entries = new Map<string, Entry>()
  let positionMs = Math.max(0, startMs)

  function reset(toMs: number): void {
    positionMs = Math.max(0, toMs)
    for (const entry of entries.values()) Object.assign(entry, { hasFired: false, watermarkMs: positionMs })
  }

  return {
    /** A danmaku whose moment has passed stays silent until the video goes back. */
    ingest(items: readonly DanmakuItem[]): void {
      for (const item of items) {
        if (!entries.has(item.danmakuId)) {
          entries.set(item.danmakuId, { item, watermarkMs: positionMs, hasFired: false })
        }
      }
    },
    reset,
    /** Gives what has come due since the last call, in the order of the video. */
    advance(toMs: number): DanmakuItem[] {
      const next = Math.max(0, toMs)
      if (next < positionMs) reset(next)
      if (next === positionMs) return []
      positionMs = next
      const due = [...entries.values()].filter(
        ({ item: { playbackMs }, watermarkMs, hasFired }) =>
          !hasFired && playbackMs >= watermarkMs && playbackMs <= next,
      )
      for (const entry of due) entry.hasFired = true
      return due.map(({ item }) => item).sort(byMoment)
    },
  }
}

const byMoment = (one: DanmakuItem, other: DanmakuItem): number =>
  one.playbackMs - other.playbackMs || (one.danmakuId < other.danmakuId ? -1 : 1)
