import { nextTick, ref, watch } from 'vue'
import { emitAppEvent, onAppEvent } from '@/platform/app-events'
import { onAppVisibility } from '@/platform/app-visibility'
import { startTimer } from '@/platform/clock'
import type { Box } from '@/platform/element-box'
import { nativeWindows } from '@/platform/native-windows'
import { onHide, onResize, onShow, onUnload, topPage } from '@/platform/page-host'
import { previewPosterUrlOf } from '../../playback/feed-item-preview'
import { CARD_DURATION_MS, createExitHandoff } from './ad-exit-handoff'
import { writeAdLog, type AdFeed } from './ad-feed'
import { createAdRuntimeWarmup } from './ad-runtime-warmup'
import { createHomeAdItem } from './home-ad-item'
import { CARRIER_EVENT, COMMAND_EVENT, decodeCarrierEvent } from './home-ad-messages'
import { HOME_AD_SLOT_ID } from './home-ad-probe'
import { createHomeAdWindow } from './home-ad-window'

const HOME = 'pages/consume/home'

export interface HomeAdItemOptions {
  feed: AdFeed
  /** Gives the place of the ad's card, from the corner of the page. */
  measureAdSlot: () => Promise<Box | null>
  /** The page may be in front already when the ad's code arrives. */
  isPageShown: boolean
}

/**
 * Lays the phone's window with the ad over its card in the feed while the card is at rest before the viewer, and hands the viewer
 * back to the feed. A failure takes the card out of the feed. Call it in a setup inside the home page.
 */
export function useHomeAdItem({ feed, measureAdSlot, ...options }: HomeAdItemOptions) {
  const swiperDuration = ref(CARD_DURATION_MS)
  let isPageShown = options.isPageShown
  let isAppVisible = true
  let isUnloaded = false
  let settledIndex = feed.activeIndex.value
  /** Grows when a session must not open any more. */
  let generation = 0
  /** The feed in which the ad is open. */
  let openedKey: string | null = null

  const adWindow = createHomeAdWindow({
    api: nativeWindows,
    parent: () => (topPage()?.route === HOME ? nativeWindows()?.own : undefined),
    emit: (command) => emitAppEvent(COMMAND_EVENT, command),
  })
  const adItem = createHomeAdItem({
    host: adWindow.host,
    prepare: adWindow.prepare,
    send: adWindow.send,
    exit: (direction, session) => void handoff.start(direction, session),
    failed: skip,
    schedule: startTimer,
  })
  const isInFront = (): boolean => isPageShown && isAppVisible && !isUnloaded
  const warmup = createAdRuntimeWarmup(feed, isInFront)
  const handoff = createExitHandoff({
    feed,
    swiperDuration,
    isInFront,
    releaseAll,
    onComplete(session) {
      adItem.completeExit(session)
      openedKey = null
    },
  })

  function releaseAll(): void {
    handoff.cancel()
    generation += 1
    openedKey = null
    adItem.release()
  }

  function skip(reason: string): void {
    writeAdLog(`candidate skipped reason=${reason}`)
    feed.skipHomeAdProbe()
  }

  const neighbour = (offset: -1 | 1) => feed.items.value[feed.activeIndex.value + offset]
  const hasNext = (): boolean => neighbour(1)?.itemType === 'content'

  function isAdAtRest(): boolean {
    const { activeIndex, items, mode, recommendationCursor } = feed
    const isActive = items.value[activeIndex.value]?.feedItemId === HOME_AD_SLOT_ID
    // The work after the ad may still be on its way.
    const isComplete = hasNext() || !recommendationCursor.value
    return isInFront() && mode.value === 'ready' && activeIndex.value === settledIndex && isActive && isComplete
  }

  function evaluate(): void {
    warmup.check()
    if (isUnloaded) return
    if (handoff.isRunning()) {
      if (handoff.isValid()) handoff.check()
      else releaseAll()
      return
    }
    if (!isAdAtRest()) return releaseAll()
    const key = `${feed.feedTab.value}:${feed.items.value[0]?.feedItemId ?? ''}`
    if (key !== openedKey) void open(key)
  }

  async function open(key: string): Promise<void> {
    releaseAll()
    const own = generation
    const isCurrent = (): boolean => own === generation && !isUnloaded
    await nextTick()
    if (!isCurrent()) return
    writeAdLog('measure requested scope=HomeScreen')
    try {
      const box = await measureAdSlot()
      if (!isCurrent()) return
      if (!box) return skip('measure-empty')
      writeAdLog(`measured rect=${describeBox(box)}`)
      openedKey = key
      const [previous, next] = [neighbour(-1), neighbour(1)].map((item) => (item ? previewPosterUrlOf(item) : null))
      adItem.open(box, { hasNext: hasNext(), neighbors: { previous: previous ?? null, next: next ?? null } })
    } catch {
      if (isCurrent()) skip('measure-failed')
    }
  }

  function takeCarrierEvent(message: unknown): void {
    const event = decodeCarrierEvent(message)
    if (!event || !adWindow.accepts(event.windowId)) return
    writeAdLog(`native ${event.type} session=${event.session ?? 0}`)
    if (event.type === 'ready') adWindow.ready(event.windowId)
    else adItem.event(event)
  }

  const { activeIndex, items, mode, feedTab, recommendationCursor, playback } = feed
  watch([activeIndex, items, mode, feedTab, recommendationCursor], evaluate, { flush: 'sync' })
  watch(
    playback.snapshot,
    () => {
      warmup.check()
      handoff.check()
    },
    { flush: 'sync' },
  )
  const stopListening = [
    onAppEvent(CARRIER_EVENT, takeCarrierEvent),
    onAppVisibility((visibility) => {
      writeAdLog(`app ${visibility}`)
      isAppVisible = visibility === 'visible'
      evaluate()
    }),
  ]

  onShow(() => {
    isPageShown = true
    writeAdLog('page show')
    evaluate()
  })
  onHide(() => {
    isPageShown = false
    writeAdLog('page hide')
    evaluate()
  })
  onResize(() => {
    writeAdLog('page resize')
    releaseAll()
    adWindow.close()
    evaluate()
  })
  onUnload(() => {
    writeAdLog('page unload')
    isUnloaded = true
    releaseAll()
    warmup.stop()
    for (const stop of stopListening) stop()
    adItem.dispose()
    adWindow.dispose()
  })
  evaluate()

  return {
    /** How long a card of the feed takes to its place, in ms. */
    swiperDuration,
    /** Hears where the feed's cards have come to rest. */
    settled(index: number): void {
      settledIndex = index
      handoff.settle(index)
      evaluate()
    },
  }
}

function describeBox({ left, top, width, height }: Box): string {
  const rounded = (value: number) => (Number.isFinite(value) ? Math.round(value * 100) / 100 : null)
  return JSON.stringify({ left: rounded(left), top: rounded(top), width: rounded(width), height: rounded(height) })
}
