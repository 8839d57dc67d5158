/*
 * Joins the player of the home feed to the page: it binds the video surface, names the neighbours
 * worth preparing and passes on what is counted and logged. The controller owns the playing, and
 * each of its snapshots updates the analytics, the ref for the page, the neighbour tasks and the
 * log, in that order. The list, the active index and whether the page is shown are kept here,
 * because tasks and figures depend on them. A number that rises tells the view to drop
 * preparations under way. Disposing ends it for good, while hiding can be undone by showing.
 */
import { nextTick, shallowRef } from 'vue'
import { createVideoSurfaceBinding } from '@/components/consume/video-surface-binding'
import { PRELOAD_POLICY_ENABLED } from '@/lib/preload-policy'
import { isAppVisible, isDocumentHidden, onAppVisibility } from '@/platform/app-visibility'
import { onMemoryWarning } from '@/platform/network'
import { preloadPicture } from '@/platform/preload-picture'
import type { FeedContentItem, FeedItem } from './content/feed-item'
import { providePreloadMetrics } from './home/route-performance'
import { createAdjacentTaskPublisher, type AdjacentVideoTask } from './playback/home/adjacent-task'
import { createHomeAnalytics, type HomeAnalyticsSession } from './playback/home/home-analytics'
import { createHomePlaybackController } from './playback/home/home-playback-controller'
import type { HomePlaybackOptions, HomePlaybackSnapshot } from './playback/home/home-playback-types'
import { createHomeVideoLog } from './playback/home/home-video-log'
import { createNeighbourDirectionPreference, resolveNeighbourDirection } from './playback/home/neighbour-direction'
import { createPreloadBudget } from './playback/home/preload-budget'
import type { PlaybackNetwork } from './playback/playback-eligibility'
import { nextPreloadGeneration } from './playback/preload-generation'

type PassedOn = 'host' | 'refreshDescriptor' | 'renewWatchDescriptor' | 'resolveDescriptor' | 'onPreviewEnded'

export interface HomePlaybackFacadeOptions extends Pick<HomePlaybackOptions, PassedOn> {
  analytics?: HomeAnalyticsSession
  /** Whether the page counts as watched. */
  analyticsVisible?: () => boolean
  /** Whether the feed wraps around its ends. */
  circular?: () => boolean
}

export type HomePlayback = ReturnType<typeof useHomePlayback>

/** Everything the home page needs to play its feed: the video, its neighbours and what is told of them. */
export function useHomePlayback(options: HomePlaybackFacadeOptions) {
  const prefixTask = shallowRef<AdjacentVideoTask | null>(null)
  const nextFrameTask = shallowRef<AdjacentVideoTask | null>(null)
  const previousFrameTask = shallowRef<AdjacentVideoTask | null>(null)
  // Carries no meaning but its change: a new number calls off what is being prepared.
  const nextVideoCancel = shallowRef(0)

  const preparesNeighbours = options.host === 'app' && PRELOAD_POLICY_ENABLED
  const isCircular = (): boolean => options.circular?.() ?? false
  const budget = createPreloadBudget()
  const direction = createNeighbourDirectionPreference()
  const analytics = createHomeAnalytics(options.analytics)
  const log = createHomeVideoLog()
  let items: readonly FeedItem[] = []
  // Later versions of rows in the list. They can rule out a neighbour, such as one that was
  // delisted after the list was read.
  let prefetchFacts: readonly FeedItem[] = []
  let activeIndex = 0
  let isShown = true
  let isDisposed = false
  // The binding whose picture was last seen. It lets the analytics tell a picture of the present
  // video from one of an earlier video.
  let visibleFrameGeneration = 0

  const descriptorOf = (item: FeedContentItem) =>
    options.resolveDescriptor ? options.resolveDescriptor(item) : item.previewPlayback
  // The first publisher follows the way the viewer is going, while the other two hold to the next
  // and the previous entry whatever the direction.
  const publishers = [
    createAdjacentTaskPublisher({ descriptorOf, publish: (task) => void (prefixTask.value = task) }),
    createAdjacentTaskPublisher({ descriptorOf, fixedOffset: 1, publish: (task) => void (nextFrameTask.value = task) }),
    createAdjacentTaskPublisher({
      descriptorOf,
      fixedOffset: -1,
      publish: (task) => void (previousFrameTask.value = task),
    }),
  ]

  const { adapter, surface, command } = createVideoSurfaceBinding('home-feed-video', {
    // Surface and controller need each other. The controller takes the adapter made here, and
    // these callbacks reach the controller later, when a picture is reported.
    onFirstVisibleFrame: (report) => log.writeBreakdown(report, controller.getSnapshot().activeQuality),
    onVisibleFrame({ generation }) {
      visibleFrameGeneration = generation
      updateAnalytics()
    },
  })

  const controller = createHomePlaybackController({
    host: options.host,
    adapter,
    refreshDescriptor: options.refreshDescriptor,
    renewWatchDescriptor: options.renewWatchDescriptor,
    resolveDescriptor: options.resolveDescriptor,
    onPreviewEnded: options.onPreviewEnded,
    preloadPolicy: PRELOAD_POLICY_ENABLED ? 'resource-window' : 'off',
    isPreloadBudgetConstrained: () => !canPrepareAdjacent(),
    preloadPoster: preloadPicture,
    // Waits until Vue has rendered the new surface; before that there is no element for the action
    // to work on.
    afterSurfaceMounted: (action) => void nextTick(action),
  })
  const snapshot = shallowRef<HomePlaybackSnapshot>(controller.getSnapshot())
  const stopListening = [
    providePreloadMetrics(() => controller.getSnapshot().resourceWindow.metrics),
    controller.subscribe(takeSnapshot),
    onAppVisibility(takeAppVisibility),
    preparesNeighbours ? onMemoryWarning(takeMemoryWarning) : undefined,
  ]

  // Also serves the controller as its budget check, so the host, the visibility of the page and
  // the memory limit hold for its preloading too.
  function canPrepareAdjacent(): boolean {
    return preparesNeighbours && isShown && budget.isOpen()
  }

  function bumpCancel(): void {
    if (PRELOAD_POLICY_ENABLED) nextVideoCancel.value = nextPreloadGeneration()
  }

  // The ref must be set before the tasks are updated, as they read it. The analytics get the new
  // snapshot directly, so they can go first.
  function takeSnapshot(next: HomePlaybackSnapshot): void {
    updateAnalytics(next)
    snapshot.value = next
    updateAdjacentTasks()
    // While the video stalls or is paused, the preparing of others is called off, so that it does
    // not compete for the connection.
    if (['buffering', 'paused'].includes(next.player.state)) bumpCancel()
    log.takeSnapshot(next, surface.value !== null)
  }

  function updateAnalytics(current = controller.getSnapshot()): void {
    // All four must hold. The document is asked as well as the app, because a page can be hidden
    // before the app reports the background.
    const isWatched = isShown && isAppVisible() && (options.analyticsVisible?.() ?? true) && !isDocumentHidden()
    analytics.update(current, { items, isWatched, visibleFrameGeneration })
  }

  function updateAdjacentTasks(): void {
    if (!preparesNeighbours) return
    // Clears all three tasks, the opening pictures included; the next snapshot that is not paused
    // brings them back.
    if (snapshot.value.player.state === 'paused') return clearTasks()
    const place = { activeIndex: snapshot.value.activeIndex, itemCount: items.length, isCircular: isCircular() }
    const context = {
      items,
      prefetchFacts,
      snapshot: snapshot.value,
      isShown,
      isCircular: place.isCircular,
      standbyOffset: resolveNeighbourDirection({ ...place, preferred: direction.preferred }),
      ...budget.facts(),
    }
    // All publishers get the same context, so the three tasks never rest on different states of
    // the list.
    for (const publisher of publishers) publisher.update(context)
  }

  function clearTasks(): void {
    for (const publisher of publishers) publisher.clear()
  }

  function takeAppVisibility(visibility: 'visible' | 'hidden'): void {
    // The page's own show brings the video back.
    if (visibility === 'visible') return updateAnalytics()
    // Suspends and does not finish: the viewing may go on when the viewer returns, and then counts
    // as the same one.
    analytics.suspend()
    leave(false)
  }

  // Shared by hiding the page and leaving the app. The page counts as hidden before the controller
  // is told, so a snapshot that comes out of the call cannot publish new tasks.
  function leave(keepsPosition: boolean): void {
    bumpCancel()
    isShown = false
    clearTasks()
    controller.hide(keepsPosition)
  }

  function takeMemoryWarning(): void {
    bumpCancel()
    // Limits the budget before clearing, so that no update in between finds it open and prepares
    // again.
    budget.limitMemory()
    clearTasks()
  }

  function setItems(next: readonly FeedItem[]): void {
    if (next.length === 0) analytics.finish('exit')
    // Compares the entry at the active index, not the whole list: rows added at the end disturb
    // nothing, while a removed row above the viewer shifts the index to another work and makes the
    // direction and the preparations void.
    if (items[activeIndex]?.feedItemId !== next[activeIndex]?.feedItemId) {
      direction.reset()
      bumpCancel()
    }
    items = next
    // The facts belonged to the old list, so a caller that still needs them must set them again
    // after this.
    prefetchFacts = []
    log.writeItems(next.length)
    controller.setItems(next)
  }

  // Moves to an entry. What concerns the old one is logged and compared first, since the index and
  // the controller's player change further down.
  function activate(index: number): void {
    const { player } = controller.getSnapshot()
    if (index !== activeIndex) log.writeTelemetry('swiped-away', player)
    const distance = Math.abs(index - activeIndex)
    // On a ring of five, going from 0 to 4 is a distance of 4, which is the length less one and
    // thus a single step over the end. Going from 4 to 1 is a distance of 3, a real jump, and
    // calls off the preparations.
    const isWrap = isCircular() && distance === items.length - 1
    if (distance > 1 && !isWrap) bumpCancel()
    direction.move(activeIndex, index, items.length, isCircular())
    activeIndex = index
    log.activate(index)
    controller.activate(index)
    log.writeTelemetry('start', controller.getSnapshot().player)
  }

  function setNetwork(network: PlaybackNetwork, networkType = 'unknown'): void {
    // The type of connection matters while online; otherwise the state takes its place, so weak on
    // wifi is judged as weak and 3g while online as 3g.
    if (!budget.setNetwork(network === 'online' ? networkType : network)) bumpCancel()
    controller.setNetwork(network)
    // A change of network need not bring a snapshot, so the tasks are brought up to date here.
    updateAdjacentTasks()
  }

  function hide(keepsPosition = false): void {
    // A page is hidden before the app says that it went to the background.
    if (isAppVisible() && !isDocumentHidden()) analytics.finish('exit')
    else analytics.suspend()
    log.writePhase('hide')
    // The position is kept at the caller's wish alone; leaving the app passes false.
    leave(keepsPosition)
  }

  function show(): void {
    // Set before the controller shows the video, so that the snapshots this brings can publish
    // tasks and count as watched.
    isShown = true
    budget.readDataSaver()
    log.restart()
    log.writePhase('show')
    controller.show()
    updateAnalytics()
  }

  function dispose(): void {
    if (isDisposed) return
    isDisposed = true
    // Comes while the items are still there, since the analytics read the list to know what was
    // watched.
    analytics.finish('exit')
    bumpCancel()
    clearTasks()
    items = []
    prefetchFacts = []
    log.writePhase('dispose')
    // One entry is undefined where neighbours are not prepared, hence the optional call.
    for (const stop of stopListening) stop?.()
    controller.dispose()
    // The subscription has ended by now, so the last state is copied by hand; otherwise the page
    // would keep the snapshot from before the disposal.
    snapshot.value = controller.getSnapshot()
  }

  return {
    surface,
    command,
    prefixTask,
    nextFrameTask,
    previousFrameTask,
    nextVideoCancel,
    canPrepareAdjacent,
    snapshot,
    setPrefetchFacts(rows: readonly FeedItem[]): void {
      prefetchFacts = rows
      updateAdjacentTasks()
    },
    setItems,
    activate,
    retry: controller.retry,
    setNetwork,
    togglePlayback(): boolean {
      const isAccepted = controller.togglePlayback()
      // Read after the toggle, so the log holds the state the viewer asked for. A toggle that was
      // refused leaves no trace.
      if (isAccepted) log.writeToggle(controller.getSnapshot().player)
      return isAccepted
    },
    beginSeekGesture(): boolean {
      // Called off even if the controller then refuses the gesture, as a jump in the video needs
      // the connection for itself.
      bumpCancel()
      return controller.beginSeekGesture()
    },
    seekActiveTo: controller.seekActiveTo,
    setCovered: controller.setCovered,
    goOnAfterEnd: controller.goOnAfterEnd,
    endSeekGesture(targetSeconds?: number): void {
      // Logged before the gesture ends, while the player still stands where it was and not yet at
      // the target.
      log.writeSeek(controller.getSnapshot().player, targetSeconds)
      controller.endSeekGesture(targetSeconds)
    },
    hide,
    show,
    dispose,
    isDisposed: () => isDisposed,
  }
}
