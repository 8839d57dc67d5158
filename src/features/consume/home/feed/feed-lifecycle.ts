/*
 * Ties the feed to the events outside it and decides whether they resume the list, reload it or
 * empty it. Page hooks, the startup gate and visitor changes lead to comeBack(), which does
 * nothing until the page is visible, the start is over and no viewing block stands. What happens
 * at a bad moment is kept as a pending flag in the core's memory and made up for by a later
 * comeBack(). Blocks, lost sessions and most switches of minor mode empty the list first through
 * forgetList().
 */
import { nextTick, watch } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import { minorModeViewingBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { afterMinorModeRefresh } from '@/features/minor-mode/minor-mode-status'
import { onNetworkChange, readNetworkType, type NetworkState } from '@/platform/network'
import { onHide, onLoad, onShow, onUnload } from '@/platform/page-host'
import { consumeHomeDanmakuLoginIntent } from '../../danmaku/danmaku-login-intent'
import { getStartupGate } from '../startup-gate'
import { feedInvalidationListeners } from './feed-invalidation'
import type { createFeedRetries } from './feed-retries'
import type { HomeFeedCore } from './home-feed-core'
import type { FeedTab } from './home-feed-page'
import { setHomeTabIntent, takeHomeTabIntent } from './home-tab-intent'
import type { LateDanmaku } from './late-danmaku'

interface LifecycleParts {
  retries: ReturnType<typeof createFeedRetries>
  danmaku: LateDanmaku
  heartbeat: { pause(): void }
  preparer: { update(): void; clear(): void }
  readLikesAsKnown(): void
  forgetOpening(): void
  pauseWatchReward(): void
  dispose(): void
}

/** How the feed answers to the world around it: its page, the start, the session, the network, minor mode, blocks. */
export function useFeedLifecycle(core: HomeFeedCore, parts: LifecycleParts) {
  const { view, memory, playback } = core
  const { retries, danmaku, preparer } = parts
  const account = getAccountState()
  /** The session in which this page itself switches minor mode off. */
  let ownMinorModeChange: number | undefined
  let opensOnFollow = false
  // Counts network events, so that a slower one-time reading can be recognised as outdated.
  let networkEvents = 0
  let stopNetwork: (() => void) | undefined

  // Picks the tab somebody asked for, or null to leave things as they are. 'recommend' comes
  // first, then the tab of a danmaku draft, then another tab if there is a session. Asking for
  // 'recommend' while it is shown gives null, so nothing reloads. A draft without a session still
  // chooses the tab but isn't kept.
  function takeTabIntent(currentTab?: FeedTab): FeedTab | null {
    const tab = takeHomeTabIntent()
    const draft = consumeHomeDanmakuLoginIntent()
    if (tab === 'recommend') {
      memory.danmakuIntent = null
      return currentTab === 'recommend' ? null : tab
    }
    if (draft) {
      memory.danmakuIntent = hasConsumerSession() ? draft : null
      return draft.homeTarget.feedType
    }
    return hasConsumerSession() ? tab : null
  }

  // The default is read on entry, before the body clears the flag, so a pending reload still skips
  // the cache. hasLoaded is set before the request begins, which keeps a second comeBack() from
  // making another first load.
  function startFirstLoad(skipCache = memory.isMinorModeReloadPending): void {
    memory.hasLoaded = true
    memory.isMinorModeReloadPending = false
    followNetwork()
    const feedType = takeTabIntent() ?? (opensOnFollow ? 'follow' : 'recommend')
    void core.load({ initialLoad: true, visualSeed: memory.isVisualSeed, skipCache, feedType })
  }

  function comeBack(): void {
    // Returning here leaves the pending flags untouched, so a reload that is due isn't lost.
    if (!memory.isAlive || !memory.isVisible || !view.startupReady.value || minorModeViewingBlock.value) return
    const isForced = memory.isBlacklistReloadPending || memory.isMinorModeReloadPending
    memory.isBlacklistReloadPending = false
    memory.isMinorModeReloadPending = false
    if (memory.hasLoaded) reloadIfNeeded(isForced)
    else startFirstLoad(isForced)
    playback.show()
    // Playing goes on in minor mode too, but preparing, danmaku and the reconnect retry are left
    // out.
    if (!minorModeEnabled.value) {
      preparer.update()
      core.bindDanmaku()
      danmaku.show()
      retries.takeReconnect()
    }
    void core.loadMore()
  }

  // Loads again for a forced reload, a wish for a tab or a new session; otherwise the list stays.
  // Only a forced reload skips the cache. Without a session the follow tab can't be kept, so the
  // feed falls back to 'recommend'.
  function reloadIfNeeded(isForced: boolean): void {
    const intent = takeTabIntent(view.feedTab.value)
    const isNewSession = account.getSessionGeneration() !== memory.sessionGeneration
    if (!isForced && !intent && !isNewSession) return
    const feedType = intent ?? (hasConsumerSession() ? view.feedTab.value : 'recommend')
    void core.load({ feedType, skipCache: isForced, visualSeed: memory.isVisualSeed })
  }

  function followNetwork(): void {
    stopNetwork ??= onNetworkChange((state) => {
      networkEvents += 1
      takeNetwork(state)
    })
    // The reading counts only if no event came in meanwhile. With asked at 0, one event raises the
    // counter to 1 and the older reading is dropped.
    const asked = networkEvents
    void readNetworkType().then((type) => {
      if (memory.isAlive && networkEvents === asked) takeNetwork({ isConnected: type !== 'none', type })
    })
  }

  // Either sign of being offline is enough: no connection, or the type 'none'. A connected '3g'
  // reaches the player as 'weak' together with the type itself. The retries hear of a reconnect
  // last, after the player and the preparer know the new state.
  function takeNetwork({ isConnected, type }: NetworkState): void {
    const isOnline = isConnected && type !== 'none'
    memory.networkType = isOnline ? type : 'none'
    if (!isOnline) retries.takeDisconnect()
    const isWeak = type === '2g' || type === '3g'
    playback.setNetwork(!isOnline ? 'offline' : isWeak ? 'weak' : 'online', memory.networkType)
    preparer.update()
    if (isOnline) retries.takeReconnect()
  }

  function forgetList(): void {
    memory.sequence += 1
    retries.drop()
    core.reset()
  }

  useVisitor({
    read() {
      if (!memory.hasLoaded) return
      // Without a list to keep, a known viewer gets a normal return, unless the session has
      // expired. With a list, the new session is adopted here, so that the next comeBack() doesn't
      // reload because of it.
      if (view.mode.value !== 'ready' || view.items.value.length === 0) return isExpired() ? undefined : comeBack()
      // The list stays, and learns what is the viewer's own.
      memory.sessionGeneration = account.getSessionGeneration()
      parts.readLikesAsKnown()
      void core.loadMore()
    },
    forget() {
      preparer.clear()
      // The next sign-in leads back to the follow feed.
      if (memory.isVisible && view.feedTab.value === 'follow' && isExpired()) setHomeTabIntent('follow')
      forgetList()
    },
  })

  const isExpired = (): boolean => account.getMode() === 'expired'

  // The flag is raised before the list goes. A hidden page leaves it standing and comeBack()
  // reloads later; a visible page clears it and loads at once, past the cache. Samples are left
  // alone.
  function takeBlacklistChange(): void {
    if (!memory.isAlive || memory.isVisualSeed) return
    memory.isBlacklistReloadPending = true
    forgetList()
    view.activeIndex.value = 0
    if (!memory.isVisible) return
    memory.isBlacklistReloadPending = false
    void core.load({ feedType: view.feedTab.value, skipCache: true })
  }
  // The set outlives the page, so onUnload has to take this listener out again.
  feedInvalidationListeners.add(takeBlacklistChange)

  // The order of the cases matters, since startOver() takes whatever the earlier ones leave.
  // Reaching the round limit and leaving it keep the list. The synchronous flush lets the handler
  // run while ownMinorModeChange is still set; closeMinorMode() clears it soon after.
  watch(
    [minorModeEnabled, minorModeViewingBlock] as const,
    ([isOn, block], [wasOn, oldBlock]) => {
      const hasList = view.items.value.length > 0
      // The tab matters because going on in place loads 'recommend'.
      const isInPlace =
        memory.isVisible && view.mode.value === 'ready' && memory.presentedTab === 'recommend' && hasList
      const generation = account.getSessionGeneration()
      if (wasOn && !isOn && !block && ownMinorModeChange === generation && isInPlace) return goOnWithoutMinorMode()
      if (wasOn && isOn && block === 'round_limit') {
        parts.heartbeat.pause()
        return playback.hide(true)
      }
      if (wasOn && isOn && oldBlock === 'round_limit' && !block && hasList) {
        if (memory.isVisible && view.startupReady.value) playback.show()
        return
      }
      startOver()
    },
    { flush: 'sync' },
  )

  /** The guardian switched it off right here: the list stays where it is and learns what it left out. */
  function goOnWithoutMinorMode(): void {
    const generation = account.getSessionGeneration()
    memory.sequence += 1
    core.reader.invalidatePending()
    // The next page under way is given up, so nothing else would end its loading state.
    if (view.recommendationTail.value === 'loading') view.recommendationTail.value = 'idle'
    void nextTick(() => {
      // By the next tick the session, the visibility or minor mode may have changed again, and
      // then nothing may be loaded.
      const isSame = account.getSessionGeneration() === generation && memory.isVisible
      if (!isSame || minorModeEnabled.value || minorModeViewingBlock.value) return
      core.bindDanmaku()
      void core.load({ feedType: 'recommend' })
    })
  }

  function startOver(): void {
    parts.heartbeat.pause()
    playback.hide()
    forgetList()
    view.activeIndex.value = 0
    // Before the first load there is nothing to replace, and what was cached may show.
    memory.isMinorModeReloadPending = memory.hasLoaded
    // If a block still stands, comeBack() returns early and the reload stays pending until the
    // block ends. If another call has made up for it by then, nothing is left to do.
    void nextTick(() => {
      if (memory.isMinorModeReloadPending || !memory.hasLoaded) comeBack()
    })
  }

  onLoad((query) => {
    memory.isAlive = true
    memory.isVisible = true
    const gate = getStartupGate()
    view.startupReady.value = !gate.isPending()
    memory.isVisualSeed = query.visualSeed === '1'
    opensOnFollow = query.feed === 'following'
    afterMinorModeRefresh(() => {
      if (!memory.isAlive) return
      if (view.startupReady.value) {
        if (!minorModeViewingBlock.value && !memory.hasLoaded) startFirstLoad()
        return
      }
      // The page may close during the wait, so isAlive is checked again afterwards. comeBack()
      // then makes the first load, or leaves it while a block stands.
      void gate.whenFinished().then(() => {
        if (!memory.isAlive) return
        view.startupReady.value = true
        comeBack()
      })
    })
  })
  onShow(() => {
    if (!memory.isAlive) return
    parts.forgetOpening()
    memory.isVisible = true
    afterMinorModeRefresh(comeBack)
  })
  // Retries aren't dropped here, unlike on unload, so one that is due can still run after the page
  // returns.
  onHide(() => {
    memory.isVisible = false
    parts.heartbeat.pause()
    parts.pauseWatchReward()
    preparer.clear()
    playback.hide()
    danmaku.hide()
  })
  onUnload(() => {
    memory.isAlive = false
    memory.isVisible = false
    memory.sequence += 1
    retries.drop()
    stopNetwork?.()
    feedInvalidationListeners.delete(takeBlacklistChange)
    parts.dispose()
  })

  return {
    /** Fails with the server's error when the PIN is wrong. */
    async closeMinorMode(pin: string): Promise<void> {
      // Ties the switch to this session. The finally block clears it after a wrong PIN too, so a
      // later change from elsewhere isn't taken for the page's own.
      ownMinorModeChange = account.getSessionGeneration()
      try {
        const { manageMinorMode } = await import('../sheets')
        await manageMinorMode({ action: 'disable', pin })
      } finally {
        ownMinorModeChange = undefined
      }
    },
  }
}
