import { createDanmakuDueIndex } from './danmaku-due-index'
import { createDanmakuHistory } from './danmaku-history'
import { createDanmakuRealtimeLink } from './danmaku-realtime-link'
import type { DanmakuReceipt } from './danmaku-records'
import type { DanmakuTimelineIdentity } from './danmaku-requests'
import { createRetry, type RetryTimers } from './danmaku-retry'
import { createDanmakuScreen, storedDanmaku, type ActiveDanmaku } from './danmaku-screen'
import type { DanmakuTransport } from './danmaku-transport'

export type { ActiveDanmaku }

export interface DanmakuTimelineOptions extends DanmakuTimelineIdentity, RetryTimers {
  readonly transport: Pick<DanmakuTransport, 'history' | 'subscribe'>
  readonly capabilityToken?: string | null
  /** Whether the viewer wants danmaku; without it they are shown. */
  readonly preference?: {
    getSnapshot(): { readonly enabled: boolean; readonly hydrated: boolean }
    subscribe(listener: () => void): () => void
  }
  positionMs(): number
  clockAdvancing(): boolean
  onActiveChange?(active: readonly ActiveDanmaku[]): void
}

export interface OwnDanmaku {
  readonly clientMessageId: string
  readonly content: string
  readonly playbackMs: number
  readonly creator?: boolean
}

export type DanmakuTimeline = ReturnType<typeof createDanmakuTimeline>

const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000, 16_000, 30_000]

const wholeMs = (positionMs: number): number => Math.max(0, Math.round(positionMs))

/** The danmaku of one video: loads them in time, hears of new ones, and decides which enter the screen when. */
export function createDanmakuTimeline(options: DanmakuTimelineOptions) {
  const { transport, preference, capabilityToken, releaseId, episodeId, videoMediaId } = options
  let state: 'created' | 'shown' | 'hidden' | 'disposed' = 'created'
  const isStarted = (): boolean => state === 'shown' || state === 'hidden'

  const index = createDanmakuDueIndex(wholeMs(options.positionMs()))
  const screen = createDanmakuScreen((active) => state !== 'disposed' && options.onActiveChange?.(active))
  const link = createDanmakuRealtimeLink({
    transport,
    capabilityToken,
    retry: createRetry(RETRY_DELAYS_MS, options),
    onItems: index.ingest,
    reconnect: () => void reload().catch(() => undefined),
  })
  const history = createDanmakuHistory({
    transport,
    video: { releaseId, episodeId, videoMediaId, capabilityToken },
    retry: createRetry(RETRY_DELAYS_MS, options),
    onItems: index.ingest,
    onRealtime: link.open,
  })
  const stopFollowingPreference = preference?.subscribe(() => {
    if (!preference.getSnapshot().enabled) screen.clear()
  })

  function isWanted(): boolean {
    if (!preference) return true
    const { enabled, hydrated } = preference.getSnapshot()
    return enabled && hydrated
  }

  async function reload(): Promise<void> {
    const isLoaded = await history.loadAround(wholeMs(options.positionMs()))
    // A subscription that fails at this very moment must not count as a working one.
    await Promise.resolve()
    if (isLoaded) link.confirm()
  }

  function leaveScreen(): void {
    history.cancel()
    link.close()
    screen.dropHeld()
    screen.clear()
  }

  return {
    getActive: screen.getActive,
    removeActive: screen.remove,

    /** Fails when the first danmaku can't be loaded. */
    async start(): Promise<void> {
      if (state !== 'created') return
      state = 'shown'
      await reload()
    },

    /** For jumps; what follows flies again from there. */
    seek(positionMs: number): void {
      if (!isStarted()) return
      const position = wholeMs(positionMs)
      index.reset(position)
      screen.clear()
      history.forget()
      if (state === 'shown') history.loadAround(position).catch(() => undefined)
    },

    /** For every step of the running clock. */
    tick(positionMs: number): void {
      if (!isStarted()) return
      const position = wholeMs(positionMs)
      const due = index.advance(position)
      // A player may tick once more after its page was left; that must not connect it again.
      if (state === 'hidden') return
      if (isWanted()) {
        // The viewer's own was written at this very moment, so it is due by now, too, and would come as a stranger's.
        if (options.clockAdvancing()) screen.releaseHeld()
        for (const item of due) screen.show(storedDanmaku(item))
      }
      history.follow(position)
    },

    /** Shows the viewer's own danmaku while it is being sent, or once the video goes on. */
    addOwnPending({ clientMessageId, content, creator = false }: OwnDanmaku): void {
      if (!isStarted()) return
      const own = { danmakuId: clientMessageId, content, creator, own: true, pending: true }
      if (options.clockAdvancing() && isWanted()) screen.show(own)
      else screen.hold(own)
    },

    /** Takes the stored danmaku in the place of the viewer's own; without a receipt its sending has failed. */
    settleOwnSend(clientMessageId: string, receipt: DanmakuReceipt | null): void {
      if (screen.settle(clientMessageId, receipt) && receipt) index.ingest([receipt.item])
    },

    hide(): void {
      if (!isStarted()) return
      state = 'hidden'
      leaveScreen()
    },
    /** Fails when the danmaku can't be loaded. */
    async show(): Promise<void> {
      if (!isStarted()) return
      state = 'shown'
      await reload()
    },
    dispose(): void {
      state = 'disposed'
      leaveScreen()
      stopFollowingPreference?.()
    },
  }
}
