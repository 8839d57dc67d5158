import { createDanmakuLaneAllocator, type DanmakuFlight } from './danmaku-lanes'
import type { DanmakuItem, DanmakuReceipt } from './danmaku-records'

/** A danmaku on its way over the video. */
export interface ActiveDanmaku extends DanmakuFlight {
  readonly renderId: string
  /** The viewer's own one has the id of its message until the server has stored it. */
  readonly danmakuId: string
  readonly content: string
  readonly creator: boolean
  /** The viewer's own, as long as it flies. */
  readonly own: boolean
  /** Not yet confirmed. */
  readonly pending: boolean
}

export type ShownDanmaku = Pick<ActiveDanmaku, 'danmakuId' | 'content' | 'creator' | 'own' | 'pending'>

/** What flies now, and the viewer's own danmaku that wait for a paused video to go on. */
export function createDanmakuScreen(onChange: (active: readonly ActiveDanmaku[]) => void = () => undefined) {
  const lanes = createDanmakuLaneAllocator('vod')
  const held = new Map<string, ShownDanmaku>()
  let active: readonly ActiveDanmaku[] = []
  let count = 0

  function change(next: readonly ActiveDanmaku[]): void {
    active = next
    onChange(active)
  }

  function show(danmaku: ShownDanmaku): void {
    if (active.some(({ danmakuId }) => danmakuId === danmaku.danmakuId)) return
    count += 1
    change([...active, { ...danmaku, ...lanes.next(), renderId: `render-${count}` }])
  }

  const remove = (renderId: string): void => {
    const others = active.filter((one) => one.renderId !== renderId)
    if (others.length < active.length) change(others)
  }

  function settleHeld(clientMessageId: string, receipt: DanmakuReceipt | null): void {
    if (receipt) held.set(clientMessageId, { ...storedDanmaku(receipt.item), own: true })
    else held.delete(clientMessageId)
  }

  function settleActive(own: ActiveDanmaku, receipt: DanmakuReceipt | null): void {
    if (!receipt) return remove(own.renderId)
    const settled: ActiveDanmaku = { ...own, danmakuId: receipt.danmakuId, pending: false }
    // The server may have sent it to all viewers, and so to this one, before it answered.
    const others = active.filter(({ danmakuId }) => danmakuId !== receipt.danmakuId)
    change(others.map((one) => (one === own ? settled : one)))
  }

  return {
    getActive: () => active,
    show,
    remove,
    hold: (danmaku: ShownDanmaku) => void held.set(danmaku.danmakuId, danmaku),
    releaseHeld(): void {
      const waiting = [...held.values()]
      held.clear()
      waiting.forEach(show)
    },
    dropHeld: () => held.clear(),
    /** Ends the wait of an own danmaku. Gives false when it is neither held nor on screen any more. */
    settle(clientMessageId: string, receipt: DanmakuReceipt | null): boolean {
      const own = active.find((one) => one.pending && one.danmakuId === clientMessageId)
      if (held.has(clientMessageId)) settleHeld(clientMessageId, receipt)
      else if (own) settleActive(own, receipt)
      else return false
      return true
    },
    clear(): void {
      if (active.length > 0) change([])
    },
  }
}

export const storedDanmaku = ({ danmakuId, content, actorRole }: DanmakuItem): ShownDanmaku => ({
  danmakuId,
  content,
  creator: actorRole === 'creator',
  own: false,
  pending: false,
})
