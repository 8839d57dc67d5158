/*
 * Ties one danmaku timeline at a time to the entry on stage and publishes its items, the composer
 * and the sending state as one frozen object. bind compares the active entry with what is bound
 * and replaces the timeline where they differ; playback snapshots then move that timeline by ticks
 * and seeks. A submitted text is either stashed for a sign-in or sent, and an unconfirmed one is
 * kept for a retry. Late answers are checked against the current binding, so they cannot touch
 * another entry. restoreDraft relies on bind having run for the new list.
 */
import { shallowRef, watch } from 'vue'
import { isWorthRetrying } from '@/api/api-client-error'
import { hasConsumerSession } from '@/features/account/session-guard'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { showToastText } from '@/platform/messages'
import { waysFromHere } from '@/platform/page-host'
import { reopenAfterWelcome } from '../../danmaku/composer-after-welcome'
import { createDanmakuClientMessageId } from '../../danmaku/danmaku-client-message-id'
import { consumeDanmakuLoginIntent, stashDanmakuLoginIntent } from '../../danmaku/danmaku-login-intent'
import { getDanmakuPreferenceStore } from '../../danmaku/danmaku-preference'
import type { VodDanmaku } from '../../danmaku/danmaku-requests'
import { createDanmakuTimeline, type DanmakuTimeline } from '../../danmaku/danmaku-timeline'
import { createDanmakuTransport } from '../../danmaku/danmaku-transport'
import type { DanmakuViewState } from '../../danmaku/use-episode-danmaku'
import type { HomePlaybackSnapshot } from '../../playback/home/home-playback-types'
import { danmakuTargetOf, type HomeDanmakuTarget } from './home-danmaku-target'
import type { HomeFeedCore } from './home-feed-core'

const HOME = '/pages/consume/home'
/**
 * Laid over the state at each reset. Availability and the preference are missing because publish
 * works them out itself.
 */
const CLOSED = { composerOpen: false, draft: '', sending: false, clockAdvancing: false, items: [] }

interface Binding {
  readonly target: HomeDanmakuTarget
  readonly timeline: DanmakuTimeline
}

/** Kept while nobody knows whether it arrived: the same text goes out under the same id. */
interface PendingSend {
  readonly scopeKey: string
  /**
   * Episode time of the first attempt. A retry shows the text there, not where the player has got
   * to since.
   */
  readonly danmakuMs: number
  readonly danmaku: VodDanmaku
}

/** The danmaku of the entry on stage, in step with its preview, and the viewer's own. */
export function createHomeDanmaku(core: HomeFeedCore, transport = createDanmakuTransport()) {
  const { view, memory, playback } = core
  const preference = getDanmakuPreferenceStore()
  const state = shallowRef<DanmakuViewState>({ available: false, enabled: true, hydrated: true, ...CLOSED })
  let binding: Binding | undefined
  // The entry that bind saw last, with or without danmaku. It is kept apart from binding so that a
  // change of entry is noticed even when nothing was bound.
  let boundItemId: string | null = null
  let hidden: Binding | undefined
  let isSeeking = false
  let pendingSeek: { feedItemId: string; seconds: number } | undefined
  let pendingSend: PendingSend | undefined

  // Availability and the preference are read afresh and written after the changes, so no caller
  // can override them. The new object is what makes the shallowRef notify.
  function publish(changes: Partial<DanmakuViewState> = {}): void {
    const { enabled, hydrated } = preference.getSnapshot()
    state.value = Object.freeze({ ...state.value, ...changes, available: binding !== undefined, enabled, hydrated })
  }

  const playerSeconds = (): number => {
    const { positionSeconds } = playback.snapshot.value.player
    return Number.isFinite(positionSeconds) ? Math.max(0, positionSeconds) : 0
  }
  const playerMs = (): number => Math.round(playerSeconds() * 1000)
  // Episode time: a player at 9.6 s in a preview that starts at 30 000 ms gives 39 600. Without a
  // binding the start counts as 0.
  const danmakuMs = (): number => playerMs() + (binding?.target.startMs ?? 0)
  const isAdvancing = ({ player, seekGestureActive }: HomePlaybackSnapshot): boolean =>
    player.state === 'playing' && !seekGestureActive && !player.isSeeking

  // CLOSED is published last, so items reported while the timeline is being disposed are cleared
  // as well. boundItemId stays, since bind compares the next entry with it.
  function reset(): void {
    hidden = undefined
    pendingSeek = undefined
    pendingSend = undefined
    binding?.timeline.dispose()
    binding = undefined
    isSeeking = false
    publish(CLOSED)
  }

  function bind(): void {
    if (minorModeEnabled.value) return reset()
    const item = core.activeContentItem()
    const itemId = item?.feedItemId ?? null
    if (itemId !== boundItemId) {
      reset()
      boundItemId = itemId
    }
    const target = danmakuTargetOf(item)
    // The same target under the same entry keeps its timeline, so binding again after a list
    // refresh does not lose the draft or the composer.
    if (target && binding?.target.key === target.key) return
    // Reached with a binding when the entry stayed but its target changed or vanished; the old
    // timeline must go before another is made.
    if (binding || target) reset()
    if (!target) return publish()
    const own: Binding = {
      target,
      timeline: createDanmakuTimeline({
        ...target.timeline,
        transport,
        preference,
        positionMs: danmakuMs,
        clockAdvancing: () => isAdvancing(playback.snapshot.value),
        onActiveChange: (items) => {
          if (binding === own) publish({ items })
        },
      }),
    }
    // Set before the start, because the timeline's position and its reports of active items both
    // depend on binding.
    binding = own
    publish()
    // A failed start is swallowed, and the entry still counts as available, since that rests on
    // the binding alone.
    own.timeline.start().catch(() => undefined)
    // The feed may arrive after the viewer has gone to another page.
    if (!memory.isVisible) hide()
  }

  function hide(): void {
    hidden = binding
    binding?.timeline.hide()
  }

  // Compares the gesture flag with the one from the snapshot before: its start clears the screen,
  // its end seeks the timeline. The seek comes before the tick, so the timeline is not ticked
  // across the jump from its old place.
  function takeSnapshot(snapshot: HomePlaybackSnapshot): void {
    const { seekGestureActive } = snapshot
    if (seekGestureActive && !isSeeking) {
      for (const { renderId } of binding?.timeline.getActive() ?? []) binding?.timeline.removeActive(renderId)
    }
    if (!seekGestureActive && isSeeking) binding?.timeline.seek(danmakuMs())
    isSeeking = seekGestureActive
    const clockAdvancing = isAdvancing(snapshot)
    if (clockAdvancing) binding?.timeline.tick(danmakuMs())
    // Published only when it flips, so that ordinary time reports do not renew the whole state.
    if (clockAdvancing !== state.value.clockAdvancing) publish({ clockAdvancing })
    applyPendingSeek(snapshot)
  }

  /** Brings a viewer who had to sign in back to the second where they wrote. */
  function applyPendingSeek({ activeFeedItemId, player }: HomePlaybackSnapshot): void {
    // The seek stays pending until its entry is in the player with a known duration. With a
    // duration of 0, the clamp below would turn every place into 0.
    if (!pendingSeek || activeFeedItemId !== pendingSeek.feedItemId || player.durationSeconds <= 0) return
    if (player.state !== 'playing' && player.state !== 'paused') return
    const seconds = Math.min(pendingSeek.seconds, player.durationSeconds)
    // Cleared before the gesture, so that a snapshot caused by it cannot start the same seek
    // again. If the gesture is refused, the seek is given up.
    pendingSeek = undefined
    if (!playback.beginSeekGesture()) return
    playback.endSeekGesture(seconds)
    binding?.timeline.seek(Math.round(seconds * 1000) + binding.target.startMs)
  }

  async function submit(text: string): Promise<void> {
    // The first send sets sending before it awaits anything, so a second tap in the same turn ends
    // here.
    if (!state.value.enabled || state.value.sending) return
    const own = binding
    if (!own) return showToastText('当前视频弹幕暂不可用，请稍后重试')
    if (!hasConsumerSession()) return askForSession(own.target, text)
    const send = pendingSendFor(own.target, text)
    const { clientMessageId } = send.danmaku
    const { toast } = waysFromHere()
    // The draft keeps the sent text, which leaves it in the composer for another try when the send
    // fails.
    publish({ sending: true, draft: text })
    own.timeline.addOwnPending({ clientMessageId, content: text, playbackMs: send.danmakuMs })
    try {
      const receipt = await transport.sendVod(send.danmaku)
      // The binding was replaced or reset during the send. pendingSend may already belong to
      // another entry and must not be cleared from here.
      if (binding !== own) return
      pendingSend = undefined
      own.timeline.settleOwnSend(clientMessageId, receipt)
      publish({ sending: false, composerOpen: false, draft: '' })
      toast({ text: '弹幕已发送' })
    } catch (error) {
      if (binding !== own) return
      own.timeline.settleOwnSend(clientMessageId, null)
      // An error worth retrying, such as a 503, keeps the pending send and its id. A refusal such
      // as a 400 drops it, so the next try is a new message.
      const isRefused = !isWorthRetrying(error)
      if (isRefused) pendingSend = undefined
      publish({ sending: false })
      toast({ text: isRefused ? '弹幕发送失败' : '发送结果未确认，请重试' })
    }
  }

  async function askForSession({ scopeKey, releaseId }: HomeDanmakuTarget, draft: string): Promise<void> {
    // Player seconds, not episode time, because the place is later handed to the player's seek.
    const homeTarget = { releaseId, feedType: view.feedTab.value, positionSeconds: playerSeconds() }
    await stashDanmakuLoginIntent({ scopeKey, draft, returnRoute: HOME, homeTarget })
  }

  function pendingSendFor(target: HomeDanmakuTarget, content: string): PendingSend {
    // A retry takes the stored message whole, position included: written at 3 s and sent again at
    // 8 s, it still belongs to 3 s. Another text or scope replaces it.
    const isSame = pendingSend?.scopeKey === target.scopeKey && pendingSend.danmaku.content === content
    if (pendingSend && isSame) return pendingSend
    const clientMessageId = createDanmakuClientMessageId()
    const position = target.positionAt(playerMs())
    const danmaku = { ...target.timeline, clientMessageId, position, content }
    pendingSend = { scopeKey: target.scopeKey, danmakuMs: danmakuMs(), danmaku }
    return pendingSend
  }

  /** After a list was loaded for somebody who signed in to send a danmaku. */
  function restoreDraft(): void {
    const intent = memory.danmakuIntent
    if (!intent) return
    // Cleared before the checks, so that a draft which cannot be restored is reported once and not
    // after each load.
    memory.danmakuIntent = null
    const item = core.activeContentItem()
    if (!item || item.releaseId !== intent.homeTarget.releaseId || !binding) {
      return showToastText('原视频已不可用，未恢复弹幕草稿')
    }
    // The work is the same but its binding is not, for example revision 2 where the draft was
    // written under revision 1.
    if (!hasConsumerSession() || binding.target.scopeKey !== intent.scopeKey) {
      return showToastText('视频内容已更新，请重新输入弹幕')
    }
    pendingSeek = { feedItemId: item.feedItemId, seconds: intent.homeTarget.positionSeconds }
    publish({ composerOpen: true, draft: intent.draft })
  }

  function show(): void {
    const returning = hidden
    hidden = undefined
    if (returning && returning === binding) returning.timeline.show().catch(() => undefined)
    void preference.hydrate()
    // Without a session nothing is consumed, so a viewer who comes back without signing in does
    // not use up the stored draft.
    const intent = binding && hasConsumerSession() ? consumeDanmakuLoginIntent(binding.target.scopeKey) : null
    if (intent) publish({ composerOpen: true, draft: intent.draft })
  }

  const setComposer = (composerOpen: boolean): void => publish({ composerOpen })
  // The watch is synchronous because a gesture may begin and end in one turn, as in
  // applyPendingSeek. Batched, takeSnapshot would see only the end state and miss the seek.
  const stops = [
    preference.subscribe(() => publish()),
    watch(playback.snapshot, takeSnapshot, { flush: 'sync' }),
    reopenAfterWelcome({
      isOpen: () => state.value.composerOpen,
      isPageShown: () => memory.isVisible,
      open: () => setComposer(true),
      close: () => setComposer(false),
    }),
  ]
  publish()

  return {
    state,
    bind,
    reset,
    restoreDraft,
    show,
    hide,
    dispose(): void {
      reset()
      stops.forEach((stop) => stop())
    },
    enable: () => preference.setEnabled(true),
    disable(): void {
      preference.setEnabled(false)
      publish({ composerOpen: false })
    },
    compose(feedItemId?: string, needsLogin = false): void {
      // A tap that names an entry no longer on stage is ignored; without an id the current entry
      // is meant.
      if (feedItemId && feedItemId !== core.activeItem()?.feedItemId) return
      if (!needsLogin || core.requireSession('发送弹幕')) publish({ composerOpen: true })
    },
    closeComposer: () => setComposer(false),
    updateDraft(draft: string): void {
      // Ignored during a send, so that the draft remains the text that went out.
      if (!state.value.sending) publish({ draft })
    },
    submit,
    expired: (renderId: string) => binding?.timeline.removeActive(renderId),
  }
}
