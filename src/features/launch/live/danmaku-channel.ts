/*
 * Sends danmaku for a premiere and keeps the list of those flying over its film. Events from the
 * attached source and the viewer's own pending messages both enter through `show`, and each change
 * hands a new list to `onActiveChange`. The ids in `seen` and the step in `settleOwnSend` keep a
 * message that arrives as both receipt and event from flying twice. `attach` must come before
 * events can arrive, and `beginClip` marks the moment from which words count for the clip.
 */
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import type { RequestClient } from '@/api/request-client'
import { createDanmakuLaneAllocator } from '@/features/consume/danmaku/danmaku-lanes'
import type { ActiveDanmaku } from '@/features/consume/danmaku/danmaku-screen'
import { decodeAt } from '@/lib/decode-at'
import { serverNowMs } from '@/platform/clock'
import { premierePath } from '../wire-rules'
import {
  decodePremiereDanmakuEvent,
  premiereDanmakuReceiptSchema,
  type PremiereDanmaku,
  type PremiereDanmakuReceipt,
  type PremiereRealtimeEvent,
} from './event-decode'

export interface PremiereDanmakuMessage {
  premiereId: string
  /** The server knows a repeated message by it. */
  clientMessageId: string
  content: string
}

/** Fails with what the client or the decoder throws. */
export function createPremiereDanmakuSend(client?: Pick<RequestClient, 'request'>) {
  return async ({ premiereId, ...message }: PremiereDanmakuMessage): Promise<PremiereDanmakuReceipt> => {
    // A blank id would end up in the path, so it is refused before a client is loaded.
    if (!premiereId.trim()) throw new Error('premiere danmaku send requires premiereId')
    const path = premierePath(premiereId, 'danmaku')
    const init = { method: 'POST', body: JSON.stringify(message) }
    // Without a given client the shared one is loaded at the first send, not when the function is
    // created.
    const { data } = await (client ?? (await loadConsumerApiClient())).request(path, init)
    return decodeAt('premiere danmaku receipt', premiereDanmakuReceiptSchema, data)
  }
}

type Words = Pick<PremiereDanmaku, 'actorRole' | 'actorDisplayName' | 'content'>

/**
 * A viewer 小满 who says 好 gives 小满：好, and a creator gets 主创 · in front.
 */
export const premiereDanmakuText = ({ actorRole, actorDisplayName, content }: Words): string =>
  `${actorRole === 'creator' ? '主创 · ' : ''}${actorDisplayName}：${content}`

const OLDEST_MS = 10_000

interface ChannelOptions {
  isVisible(): boolean
  onActiveChange(active: readonly ActiveDanmaku[]): void
}

interface EventSource {
  subscribeEvents(listener: (event: PremiereRealtimeEvent) => void): () => void
}

/** What flies over the film of a premiere: the danmaku of all, and one's own before the server has answered. */
export function createPremiereDanmakuSession({ isVisible, onActiveChange }: ChannelOptions) {
  const lanes = createDanmakuLaneAllocator('premiere')
  // Holds ids of danmaku that were received, also of those too old or hidden to be shown.
  const seen = new Set<string>()
  let active: readonly ActiveDanmaku[] = []
  // It goes on counting across `attach` and `detach`, so a render id isn't used twice in one
  // session.
  let count = 0
  /** The clip's own words begin here, on the server's clock. */
  let clipSinceMs = -Infinity
  let stopListening = (): void => undefined

  function change(next: readonly ActiveDanmaku[]): void {
    active = next
    onActiveChange(active)
  }

  function clearActive(): void {
    if (active.length > 0) change([])
  }

  function show(danmakuId: string, content: string, own: boolean): void {
    count += 1
    // One's own message carries the client's id as `danmakuId` until the receipt brings the
    // server's.
    const danmaku = { renderId: `premiere-render-${count}`, danmakuId, content, creator: false, own, pending: own }
    change([...active, { ...danmaku, ...lanes.next() }])
  }

  function accept(event: PremiereRealtimeEvent): void {
    const danmaku = decodePremiereDanmakuEvent(event)?.payload
    if (!danmaku || seen.has(danmaku.danmakuId)) return
    // Marked before the checks below, so a danmaku that was skipped once doesn't appear when its
    // event is repeated.
    seen.add(danmaku.danmakuId)
    const saidAtMs = Date.parse(danmaku.occurredAt)
    // Words said 12 s ago are too old, and words said 2 s ago are dropped as well if the clip
    // began 1 s ago.
    const isFresh = serverNowMs() - saidAtMs <= OLDEST_MS && saidAtMs >= clipSinceMs
    if (isFresh && isVisible()) show(danmaku.danmakuId, premiereDanmakuText(danmaku), false)
  }

  function removeActive(renderId: string): void {
    // An unknown render id leaves the list as it is, and nobody is told.
    const others = active.filter((one) => one.renderId !== renderId)
    if (others.length < active.length) change(others)
  }

  function detach(): void {
    stopListening()
    stopListening = () => undefined
    seen.clear()
    clearActive()
  }

  return {
    /** Begins with an empty screen. */
    attach(source: EventSource, premiereId: string): void {
      detach()
      lanes.reset()
      clipSinceMs = -Infinity
      stopListening = source.subscribeEvents((event) => {
        // One source may carry events of several premieres, so others are dropped before they
        // reach `seen`.
        if (event.premiereId === premiereId) accept(event)
      })
    },
    detach,
    beginClip(): void {
      // Clearing alone isn't enough: words about the previous clip may still arrive afterwards.
      clipSinceMs = serverNowMs()
      clearActive()
    },
    clearActive,
    removeActive,
    addOwnPending(clientMessageId: string, content: string): void {
      // Nothing is added while danmaku are hidden, and `settleOwnSend` then finds nothing to
      // settle.
      if (isVisible()) show(clientMessageId, content, true)
    },
    /** Receipt and event of one danmaku come in any order; it flies once. Null: it wasn't sent. */
    settleOwnSend(clientMessageId: string, receipt: PremiereDanmakuReceipt | null): void {
      const own = active.find(({ pending, danmakuId }) => pending && danmakuId === clientMessageId)
      // The message may have left the screen before the answer came; a receipt doesn't bring it
      // back.
      if (!own) return
      if (!receipt) return removeActive(own.renderId)
      const { danmakuId, item } = receipt
      // From here on an event with the same id is ignored.
      seen.add(danmakuId)
      // Render id and lane stay the same, so only the words and the state of the flying message
      // change.
      const stored = { ...own, danmakuId, content: premiereDanmakuText(item), pending: false }
      // If the event came first, its copy is already flying; that one goes and the viewer's own
      // stays in its place.
      const others = active.filter((one) => one.danmakuId !== danmakuId)
      change(others.map((one) => (one === own ? stored : one)))
    },
  }
}
