import type { DanmakuHistoryPage, DanmakuItem, DanmakuRealtimeCursor } from './danmaku-records'
import type { DanmakuTimelineIdentity } from './danmaku-requests'
import type { Retry } from './danmaku-retry'
import type { DanmakuTransport } from './danmaku-transport'

const BEHIND_MS = 1000
const WINDOW_MS = 30_000
/** How close playback comes to the end of what is loaded before more is asked for. */
const MARGIN_MS = 10_000

interface HistoryOptions {
  readonly transport: Pick<DanmakuTransport, 'history'>
  readonly video: DanmakuTimelineIdentity & { readonly capabilityToken?: string | null }
  readonly retry: Retry
  onItems(items: readonly DanmakuItem[]): void
  /** Where the danmaku begin that are sent from now on. Told once for each window. */
  onRealtime(cursor: DanmakuRealtimeCursor): void
}

/** Loads the danmaku around the position of a video, and more as it goes on. */
export function createDanmakuHistory({ transport, video, retry, onItems, onRealtime }: HistoryOptions) {
  /** Pages of an earlier generation are dropped. */
  let generation = 0
  let loaded: { fromMs: number; untilMs: number } | undefined
  let isLoadingOn = false

  /** Gives whether the window was loaded to its end and is still wanted. */
  async function load(fromMs: number, toMs: number): Promise<boolean> {
    const started = generation
    let cursor: string | null = null
    do {
      const page: DanmakuHistoryPage = await transport.history({ ...video, fromMs, toMs, cursor })
      if (started !== generation) return false
      if (!cursor) onRealtime(page.realtime)
      onItems(page.items)
      // A page that names itself is the last one.
      cursor = page.nextCursor === cursor ? null : page.nextCursor
    } while (cursor)
    loaded = { fromMs: loaded?.untilMs === fromMs ? loaded.fromMs : fromMs, untilMs: toMs }
    return true
  }

  async function loadFrom(fromMs: number): Promise<void> {
    isLoadingOn = true
    const started = generation
    try {
      await load(fromMs, fromMs + WINDOW_MS)
      retry.reset()
    } catch {
      // Playback ticks several times a second, and a server in trouble must not be asked as often.
      if (started === generation) retry.start(() => undefined)
    }
    isLoadingOn = false
  }

  function cancel(): void {
    generation += 1
    retry.cancel()
  }

  return {
    loadAround(positionMs: number): Promise<boolean> {
      cancel()
      return load(Math.max(0, positionMs - BEHIND_MS), positionMs + WINDOW_MS)
    },
    /** Loads what comes next, and the beginning for a video that goes back to it by itself. */
    follow(positionMs: number): void {
      if (isLoadingOn || retry.isWaiting() || !loaded) return
      if (positionMs < loaded.fromMs) void loadFrom(Math.max(0, positionMs - BEHIND_MS))
      else if (positionMs >= loaded.untilMs - MARGIN_MS) void loadFrom(loaded.untilMs)
    },
    /** What was loaded says nothing about the place that playback has jumped to. */
    forget: () => void (loaded = undefined),
    cancel,
  }
}
