/*
 * Joins the runtime that talks to the server, the stage player, comments, danmaku, the creator
 * broadcast and telemetry into one controller. A state from the runtime goes through the confirmed
 * state first; only when it is taken there do broadcast and telemetry hear of it and is a new
 * decision asked for. `place` holds what the page wants to follow and `state` what was confirmed,
 * so the two can differ for a while. `bootstrap` ends the former runtime before it connects
 * another, and `suspend`, `resetAccount` and `dispose` share that same ending.
 */
import { shallowRef, watch } from 'vue'
import { readBuildSetting } from '@/lib/build-settings'
import { serverNowMs } from '@/platform/clock'
import { createPremiereLiveRuntime, type PremiereLiveRuntime } from '../live-runtime'
import {
  createPremiereDeviceTelemetry,
  readPremiereBuildIdentity,
  type PremiereDeviceTelemetry,
} from '../premiere-device-telemetry'
import { createConfirmedState } from './confirmed-state'
import { createCreatorBroadcast } from './creator-broadcast'
import { getPremiereLiveAdapter } from './installed-adapter'
import { createLiveComments } from './live-comments'
import type { LiveComposition, PremiereLiveController, PremiereLiveControllerOptions } from './live-controller-types'
import { createLiveDecisions } from './live-decisions'
import { createLiveSessionState, type LiveSessionState } from './live-session'
import { createShownValues, placeFrom, type PremierePlace } from './live-shown'
import { creditsOffsetOf, telemetryItemOf } from './live-values'
import { createPremiereDanmaku } from './premiere-danmaku'
import { createPremiereStagePlayer, type PremiereStagePlayer } from './stage-player'

const NOBODY_SIGNED_IN = '等待认证身份与服务端首映礼确认'
const NO_PREMIERE = '缺少场次标识，等待服务端首映礼会话'

type Danmaku = ReturnType<typeof createPremiereDanmaku>

const operationsOf = (danmaku: Danmaku) => ({
  danmakuEnable: danmaku.enable,
  danmakuDisable: danmaku.disable,
  danmakuCompose: danmaku.compose,
  danmakuCloseComposer: danmaku.closeComposer,
  danmakuUpdateDraft: danmaku.updateDraft,
  danmakuSubmit: danmaku.submit,
  danmakuExpired: danmaku.expired,
})

/**
 * Runs synchronously, so several player changes within one tick are reported one by one and in
 * order; a batched watcher would pass on just the last.
 */
const tellOfFilm = ({ snapshot }: PremiereStagePlayer, danmaku: Danmaku, telemetry: PremiereDeviceTelemetry) =>
  watch(
    snapshot,
    (film) => {
      danmaku.setClockAdvancing(film.state === 'playing' || film.state === 'audio-playing')
      telemetry.observePlayer(film)
    },
    { flush: 'sync' },
  )

/**
 * A connected state alone is not enough: with refresh epoch 0, or an empty revision, version or
 * permissions, it is turned down.
 */
const mayBeShown = (next: LiveSessionState): boolean =>
  next.connected &&
  next.premiereId !== '' &&
  next.authoritativeRefreshEpoch >= 1 &&
  [next.snapshotRevision, next.projectionVersion, next.permissions].every(Boolean)

/**
 * Follows one premiere at a time for one page. It writes down what server, player and people tell, and hands the parts to
 * each other; `live-decisions` alone says what should be.
 */
export function createPremiereLiveController(options: PremiereLiveControllerOptions): PremiereLiveController {
  const { requestedRole: role, canPlayMedia = () => true, getAdapter = getPremiereLiveAdapter } = options
  const place = shallowRef<PremierePlace>({ premiereId: '', releaseId: '', requestedRole: role })
  const composition = shallowRef<LiveComposition>(options.composition ?? { kind: 'production' })
  let runtime: PremiereLiveRuntime | null = null
  /** What another page has read stands until this one has heard the server, or was left. */
  let isPrimed = false

  const confirmed = createConfirmedState(role)
  const { state } = confirmed
  const player = createPremiereStagePlayer(options.surfaceIdPrefix)
  const comments = createLiveComments()
  const broadcast = createCreatorBroadcast()
  const danmaku = createPremiereDanmaku(role)
  const telemetry = createPremiereDeviceTelemetry({ buildIdentity: readPremiereBuildIdentity() })
  // The runtime is handed over as a function because `bootstrap` replaces it; a plain value would
  // stay null for good.
  const decisions = createLiveDecisions({ state, player, canPlayMedia, runtime: () => runtime })
  const shown = createShownValues({ role, state, place, composition, player, outlook: decisions.outlook })

  const isPreview = (): boolean => composition.value.kind === 'preview'
  const stops = [
    watch(shown.displayPhase, (phase) => danmaku.setInteractive(phase === 'interactive'), { flush: 'sync' }),
    watch(decisions.outlook.clip, (clip) => clip !== null && danmaku.beginClip(), { flush: 'sync' }),
    tellOfFilm(player, danmaku, telemetry),
  ]

  function accept(next: LiveSessionState): void {
    // A state refused here must not reach broadcast or telemetry, or they would run ahead of the
    // screen.
    if (!confirmed.accept(next)) return
    broadcast.follow(next)
    telemetry.setAuthoritativeItem(telemetryItemOf(next))
    decisions.ask()
  }

  // Unlike `leave`, this wipes what was confirmed and puts an empty state for the current place
  // there, with an optional message.
  function showNothing(message: string | null = null): void {
    isPrimed = false
    state.value = { ...createLiveSessionState(place.value.premiereId, place.value.requestedRole), message }
    decisions.outlook.reset()
  }

  /** Ends what is under way, in this order. What was confirmed stays on screen. */
  function leave(keepsComments: boolean): void {
    // The runtime goes first and is forgotten at once, so nothing that the later resets set off
    // can refresh through it.
    runtime?.dispose()
    runtime = null
    decisions.reset()
    broadcast.reset()
    danmaku.detach()
    telemetry.reset()
    if (keepsComments) comments.avatars.invalidate()
    else comments.reset()
  }

  // Subscribes before `bootstrap` connects, so the first state and events find their listeners.
  function follow(own: PremiereLiveRuntime): void {
    runtime = own
    own.subscribe((next) => {
      if (next.connected) {
        isPrimed = false
        // Has to come before `accept`, which asks for a decision: until the server is heard,
        // decisions plan no playback.
        decisions.hearServer()
      }
      accept(next)
    })
    own.subscribeEvents((event) => {
      comments.accept(event)
      broadcast.accept(event, state.value)
    })
    danmaku.attach(own, place.value.premiereId)
  }

  function suspend(keepsComments = true): void {
    isPrimed = false
    leave(keepsComments)
    // Assigns a new object because a shallow ref does not notice a change to a single field.
    if (state.value.creatorAvatarUrl) state.value = { ...state.value, creatorAvatarUrl: undefined }
  }

  function setComposition(next: LiveComposition): void {
    composition.value = next
    telemetry.setEnabled(!isPreview() && readBuildSetting('LUMO_DIAGNOSTICS') === '1')
    // Entering a preview ends the live connection and clears the comments. Going back to
    // production connects nothing until the next `bootstrap`.
    if (isPreview()) suspend(false)
  }
  setComposition(composition.value)

  return {
    ...shown,
    danmakuState: danmaku.state,
    commentStream: comments.entries,
    creatorBroadcast: broadcast.shown,
    get premiereId() {
      return state.value.premiereId || place.value.premiereId
    },
    get releaseId() {
      return place.value.releaseId
    },
    get requestedRole() {
      return place.value.requestedRole
    },
    readCreditsOffsetSeconds: () => creditsOffsetOf(state.value, serverNowMs()),

    primeAuthoritativeState(next) {
      // The role must be the one this controller was created with; a state read for another role
      // is refused and changes nothing.
      if (isPreview() || next.requestedRole !== role || !mayBeShown(next)) return false
      const { premiereId, requestedRole } = next
      place.value = { ...place.value, premiereId, requestedRole }
      accept(next)
      isPrimed = true
      return true
    },
    async bootstrap(query) {
      if (query) place.value = placeFrom(query, place.value)
      if (isPreview()) return
      const { premiereId, requestedRole } = place.value
      // With 'p1' on screen, a bootstrap for 'p1' keeps the comments, and also the state if it was
      // connected; one for 'p2' clears both.
      const isSame = premiereId !== '' && state.value.premiereId === premiereId
      leave(isSame)
      // `leave` has stopped the decision loop, so the outlook needs a fresh request even if
      // nothing gets connected below.
      decisions.ask()
      if (!premiereId) return showNothing(NO_PREMIERE)
      const adapter = getAdapter()
      // Without an adapter, a primed state of the same premiere stays on screen instead of giving
      // way to the sign-in message.
      if (!adapter && isPrimed && isSame) return
      if (!adapter) return showNothing(NOBODY_SIGNED_IN)
      // What kept somebody out before is no news while they try again.
      if (!isSame || !state.value.connected) showNothing()
      const own = createPremiereLiveRuntime(adapter, comments.avatars)
      follow(own)
      await own.connect({ premiereId, requestedRole })
    },
    refreshPresentation: async () => runtime?.refreshSnapshotNow(),
    syncPresentationPlayback() {
      decisions.ask()
      void runtime?.refreshSnapshotNow()
    },
    async retryPlayback() {
      // A film that is still playing is left alone; then a retry just refreshes the snapshot.
      if (['failed', 'audio-failed', 'unavailable'].includes(player.snapshot.value.state)) decisions.beginFilmAgain()
      await runtime?.refreshSnapshotNow()
    },
    takeTap: decisions.takeTap,
    suspend,
    // Suspending drops comments and connection, and `showNothing` drops the confirmed state, so
    // neither outlasts the account. The place is kept.
    resetAccount() {
      suspend(false)
      showNothing()
    },
    setComposition,
    dispose() {
      // The watchers stop first, so the teardown below does not report to danmaku and telemetry
      // through them. The player outlives the decisions, because ending those still stops the
      // follower that drives it.
      stops.forEach((stop) => stop())
      leave(false)
      decisions.dispose()
      danmaku.dispose()
      player.dispose()
      telemetry.dispose()
    },

    submitComment: (text) => comments.submit(place.value.premiereId, text),
    ...operationsOf(danmaku),
  }
}
