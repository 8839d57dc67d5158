/*
 * Clears the stage when the feed is hidden and fills it again when it is shown. `hide` stores
 * entry, place and recovery in `resume`, and the wish to play in `playsOnShow`; `show` uses them
 * to go on, or else activates the current index afresh. A second `hide` or `show` in a row does
 * nothing, so what was saved is not overwritten.
 */
import type { FeedItem } from '../../content/feed-item'
import { isSameContentItem } from '../../content/feed-item-identity'
import { isOfflineResumable } from './home-playback-rules'
import type { Recovery, ResumeProgress, StateOf } from './home-playback-state'
import type { HomePlaybackCore } from './home-playback-types'
import type { ResourceWindow } from './resource-window'

interface VisibilityParts {
  resourceWindow: ResourceWindow
  activate: (index: number, isRequested: boolean) => void
}

/** A hidden feed holds no video. What was interrupted goes on where it was; what just played starts again. */
export function createPlaybackVisibility(core: HomePlaybackCore, state: StateOf<'visibility'>, parts: VisibilityParts) {
  const { player, options, place } = core
  let resume: { item: FeedItem; progress: ResumeProgress; recovery: Recovery | null } | undefined
  let playsOnShow = false

  function recoveryToKeep(): Recovery | null {
    // A refresh under way counts as a recovery, too, with the descriptor it began from, so `show`
    // can take it up again.
    const previous =
      state.descriptorState.status === 'refreshing' && state.activeFeedItemId
        ? core.refresh.previousOfRunning(state.activeFeedItemId)
        : undefined
    return state.pendingRecovery ?? (previous ? { kind: 'descriptor', previous } : null)
  }

  function hide(keepsPosition = false): void {
    if (state.isDisposed || !state.isVisible) return
    const item = state.items[state.activeIndex]
    const recovery = recoveryToKeep()
    const isWorthResuming = keepsPosition || isOfflineResumable(state) || recovery || state.resumeProgress
    const hasEnded = player.getSnapshot().state === 'ended'
    resume = item && isWorthResuming && !hasEnded ? { item, progress: place.current(), recovery } : undefined
    const wouldRestart = (options.autoplay ?? true) && state.player.state !== 'failed'
    // With autoplay off, a video that has nothing to resume stays still on return, even if it was
    // playing. This and the reads above must come before `clearStage(false)`, which withdraws the
    // request.
    playsOnShow = state.playbackRequested && (resume !== undefined || wouldRestart)
    state.isVisible = false
    core.activation.clearStage(false)
    parts.resourceWindow.syncWindow(state.activeIndex, [])
    core.publish()
  }

  function show(): void {
    if (state.isDisposed || state.isVisible) return
    state.isVisible = true
    const saved = resume
    resume = undefined
    const item = state.items[state.activeIndex]
    // The list may have changed while hidden: the same index can hold another entry, or the same
    // entry another video, and the old place would not fit either.
    const isSame = saved && item?.feedItemId === saved.item.feedItemId && isSameContentItem(saved.item, item)
    if (isSame) core.activation.activateAt(state.activeIndex, playsOnShow, saved.progress, saved.recovery)
    else parts.activate(state.activeIndex, playsOnShow)
  }

  return { hide, show }
}
