/*
 * Keeps one episode's danmaku in step with a playback clock and sends the viewer's own. bind()
 * makes a timeline for the episode; clock snapshots drive it through followClock(), and what it
 * shows comes back through onActiveChange into a state object that publish() replaces. submit()
 * puts the text on the timeline, sends it and settles it with the outcome, while a guest goes to
 * sign in and the draft is stored for the way back. A hidden page or a change of account leaves
 * the episode waiting, until show() or the visitor's next read binds it.
 */
import { shallowRef } from 'vue'
import { isWorthRetrying } from '@/api/api-client-error'
import { hasConsumerSession } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import { withQuery } from '@/lib/query'
import { waysFromHere } from '@/platform/page-host'
import type { PlaybackClock, PlaybackClockSnapshot } from '../playback/playback-clock'
import { reopenAfterWelcome } from './composer-after-welcome'
import { createDanmakuClientMessageId } from './danmaku-client-message-id'
import { consumeDanmakuLoginIntent, stashDanmakuLoginIntent } from './danmaku-login-intent'
import { getDanmakuPreferenceStore, type DanmakuPreferenceStore } from './danmaku-preference'
import { createDanmakuTimeline, type ActiveDanmaku, type DanmakuTimeline, type OwnDanmaku } from './danmaku-timeline'
import { createDanmakuTransport, type DanmakuTransport } from './danmaku-transport'

/** What a screen needs to show danmaku, their button and their composer. */
export interface DanmakuViewState {
  /** Danmaku can be sent and seen at all. */
  readonly available: boolean
  /** The viewer's own switch, and whether it has been read. */
  readonly enabled: boolean
  readonly hydrated: boolean
  readonly composerOpen: boolean
  readonly draft: string
  readonly sending: boolean
  /** Danmaku stand still while the film does. */
  readonly clockAdvancing: boolean
  readonly items: readonly ActiveDanmaku[]
}

export interface EpisodeDanmakuOptions {
  transport?: DanmakuTransport
  preference?: DanmakuPreferenceStore
}

interface Episode {
  readonly releaseId: string
  readonly episodeId: string
}

/**
 * A new object for each binding, so submit() can tell by identity that its episode has been
 * unbound meanwhile, even when the same ids are bound again.
 */
interface BoundEpisode extends Episode {
  readonly timeline: DanmakuTimeline
}

const PLAYER_PAGE = '/pages/consume/player'
const NOTHING = { composerOpen: false, draft: '', sending: false, clockAdvancing: false, items: [] }

const scopeKeyOf = ({ releaseId, episodeId }: Episode): string => `vod:${releaseId}:${episodeId}`

/** The danmaku of the episode that a player shows, in step with its clock, and the viewer's own. */
export function useEpisodeDanmaku(playback: PlaybackClock, options: EpisodeDanmakuOptions = {}) {
  const { transport = createDanmakuTransport(), preference = getDanmakuPreferenceStore() } = options
  const state = shallowRef<DanmakuViewState>({ available: false, enabled: true, hydrated: true, ...NOTHING })
  let bound: BoundEpisode | undefined
  /** Asked for while the page is hidden, and bound once it is shown. */
  let waiting: Episode | undefined
  // An own danmaku whose fate is unknown. It outlives a failure worth retrying, and is cleared by
  // success, a clear refusal or unbind().
  let unanswered: OwnDanmaku | undefined
  let isSeeking = false
  let isHidden = false
  let isDisposed = false

  // The last three fields are computed here and win over the change, so bound must be set or
  // cleared before the call.
  function publish(change: Partial<DanmakuViewState> = {}): void {
    const { enabled, hydrated } = preference.getSnapshot()
    state.value = { ...state.value, ...change, available: bound !== undefined, enabled, hydrated }
  }

  function unbind(): void {
    if (isDisposed) return
    bound?.timeline.dispose()
    bound = undefined
    waiting = undefined
    unanswered = undefined
    isSeeking = false
    publish(NOTHING)
  }

  function bind(releaseId: string, episodeId: string): void {
    if (isDisposed || (bound?.releaseId === releaseId && bound.episodeId === episodeId)) return
    unbind()
    if (!releaseId.trim() || !episodeId.trim()) return
    if (isHidden) return void (waiting = { releaseId, episodeId })
    const timeline = createDanmakuTimeline({
      transport,
      preference,
      releaseId,
      episodeId,
      positionMs: () => playback.getClockSnapshot().positionMs,
      clockAdvancing: () => playback.getClockSnapshot().advancing,
      // Should a timeline report after it has been replaced, its items are dropped.
      onActiveChange: (items) => bound?.timeline === timeline && publish({ items }),
    })
    // Has to be set before start(), as items are published for the bound timeline only.
    bound = { releaseId, episodeId, timeline }
    publish()
    // A start that fails leaves the episode bound, so own danmaku can still be sent.
    timeline.start().catch(() => undefined)
    // A sign-in opens the player anew, and its page is shown before there is an episode.
    restoreDraft()
  }

  // Does nothing without an episode, so a page that is shown first leaves the stored draft for
  // bind().
  function restoreDraft(): void {
    // Who comes back without having signed in still has their words here. The next person must not.
    const intent = bound && consumeDanmakuLoginIntent(scopeKeyOf(bound))
    if (intent && hasConsumerSession()) publish({ composerOpen: true, draft: intent.draft })
  }

  // Acts on the edges of a seek gesture: its start clears the screen, its end moves the timeline.
  // The seek comes before the tick, so a clock that already advances again ticks from the new
  // place and not from the old one.
  function followClock({ positionMs, advancing, seekGestureActive }: PlaybackClockSnapshot): void {
    const timeline = bound?.timeline
    if (seekGestureActive && !isSeeking)
      timeline?.getActive().forEach(({ renderId }) => timeline.removeActive(renderId))
    if (!seekGestureActive && isSeeking) timeline?.seek(positionMs)
    isSeeking = seekGestureActive
    if (advancing) timeline?.tick(positionMs)
    // A new position alone replaces no state here; starting or stopping does.
    if (advancing !== state.value.clockAdvancing) publish({ clockAdvancing: advancing })
  }

  useVisitor({
    read() {
      if (isHidden) return
      if (waiting) bind(waiting.releaseId, waiting.episodeId)
      // The danmaku of others stay. An answer that was on its way may have been given up.
      else bound?.timeline.show().catch(() => undefined)
    },
    forget() {
      // unbind() clears the waiting episode too, so it is picked out first and put back
      // afterwards.
      const episode = bound ?? waiting
      unbind()
      waiting = episode
    },
  })

  async function submit(text: string): Promise<void> {
    const sender = bound
    if (!sender || state.value.sending) return
    if (!hasConsumerSession()) return askToSignIn(sender, text)
    const { timeline, releaseId, episodeId } = sender
    // The same text keeps its id and its moment until the server has answered, so that it arrives once.
    if (unanswered?.content !== text) {
      // Read once per danmaku, not per try: written at 3000 and sent again at 5000 after a 503, it
      // still says 3000.
      const { positionMs: playbackMs } = playback.getClockSnapshot()
      unanswered = { clientMessageId: createDanmakuClientMessageId(), content: text, playbackMs }
    }
    const { playbackMs, ...own } = unanswered
    const { toast } = waysFromHere()
    publish({ sending: true, draft: text })
    timeline.addOwnPending({ ...own, playbackMs })
    const position = { kind: 'episode', playbackMs } as const
    try {
      const receipt = await transport.sendVod({ ...own, releaseId, episodeId, position })
      // unbind() has already reset the state, and a message would speak of an episode that is
      // gone.
      if (bound !== sender) return
      unanswered = undefined
      timeline.settleOwnSend(own.clientMessageId, receipt)
      publish({ sending: false, composerOpen: false, draft: '' })
      toast({ text: '弹幕已发送' })
    } catch (error) {
      if (bound !== sender) return
      // Without a receipt the pending danmaku leaves the screen, while the composer and the draft
      // stay as they are for another try.
      timeline.settleOwnSend(own.clientMessageId, null)
      publish({ sending: false })
      const isOpen = isWorthRetrying(error)
      if (!isOpen) unanswered = undefined
      toast({ text: isOpen ? '发送结果未确认，请重试' : '弹幕发送失败' })
    }
  }

  const compose = (): void => void (bound && preference.getSnapshot().enabled && publish({ composerOpen: true }))
  const closeComposer = (): void => void (bound && publish({ composerOpen: false }))

  const removers = [
    playback.subscribeClock(followClock),
    preference.subscribe(() => publish()),
    reopenAfterWelcome({
      isOpen: () => state.value.composerOpen,
      isPageShown: () => !isHidden,
      open: compose,
      close: closeComposer,
    }),
  ]

  return {
    state,
    bind,
    unbind,
    submit,
    /** Switches danmaku on. */
    enable: () => void (bound && preference.setEnabled(true)),
    disable(): void {
      if (isDisposed) return
      preference.setEnabled(false)
      publish({ composerOpen: false })
    },
    compose,
    closeComposer,
    // Ignored while sending, so the draft stays the text that is on its way.
    updateDraft: (draft: string) => void (bound && !state.value.sending && publish({ draft })),
    /** A danmaku has left the screen. */
    expired: (renderId: string) => bound?.timeline.removeActive(renderId),
    hide(): void {
      isHidden = true
      bound?.timeline.hide()
    },
    show(): void {
      if (isDisposed) return
      // Must come before bind(), which would put the episode back to waiting as long as the page
      // counts as hidden.
      isHidden = false
      void preference.hydrate()
      if (waiting) return bind(waiting.releaseId, waiting.episodeId)
      bound?.timeline.show().catch(() => undefined)
      restoreDraft()
    },
    dispose(): void {
      // unbind() returns early once isDisposed is set, so it has to come first; the other way
      // round the timeline would never be disposed.
      unbind()
      isDisposed = true
      removers.forEach((remove) => remove())
    },
  }
}

/**
 * For r1 and e1 the key is vod:r1:e1, the same that restoreDraft() asks with, and the way back is
 * /pages/consume/player?releaseId=r1&episodeId=e1.
 */
function askToSignIn(episode: Episode, draft: string): Promise<void> {
  const { releaseId, episodeId } = episode
  const returnRoute = withQuery(PLAYER_PAGE, { releaseId, episodeId })
  return stashDanmakuLoginIntent({ scopeKey: scopeKeyOf(episode), draft, returnRoute })
}
