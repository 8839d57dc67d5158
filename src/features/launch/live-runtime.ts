import { isWorthRetrying } from '@/api/api-client-error'
import { createListeners } from '@/lib/listeners'
import { monotonicNowMs } from '@/platform/clock'
import { createAvatarRestorer, type CommentAvatars } from './live/comment-avatars'
import { EVENTS_PER_PAGE, type PremiereRealtimeEvent } from './live/event-decode'
import type { PremiereLiveAdapter } from './live/live-adapter'
import {
  applyLiveSnapshot,
  createLiveSessionState,
  createRealtimeCursor,
  eventCursorOf,
  isAcceptableSnapshot,
  withProgram,
  type LiveRole,
  type LiveSessionState,
} from './live/live-session'
import { readStableLiveState } from './live/stable-read'

const LOOK_MS = 3000
/** Events are a reason to look, but in a lively premiere they come by the dozen. */
const EVENT_LOOK_MS = 1000
const TURNED_AWAY = '这场首映礼暂不对你开放'
const UNSTABLE = '首映礼服务端快照在有限读取内不稳定'

type Wish = 'nothing' | 'snapshot' | 'program'

/** One premiere that is followed, from its connect to the next one. */
interface Visit {
  /** What is to be read next: one read is under way at a time, and what is asked for meanwhile comes right after it. */
  wish: Wish
  reading: Promise<void> | null
  timer?: ReturnType<typeof setInterval>
  eventTimer?: ReturnType<typeof setTimeout>
  lookedAtMs: number
  listening: { stop(): void; place: string } | null
  listeningSinceMs: number
}

export type PremiereLiveRuntime = ReturnType<typeof createPremiereLiveRuntime>

/** Follows a premiere and holds only what the server has confirmed. What gets lost on the way is read again. */
export function createPremiereLiveRuntime(adapter: PremiereLiveAdapter, commentAvatars?: CommentAvatars) {
  const stateListeners = createListeners()
  const eventListeners = createListeners<[event: PremiereRealtimeEvent]>()
  const avatars = createAvatarRestorer(adapter, commentAvatars)
  let state = createLiveSessionState('')
  let visit: Visit | null = null
  let isDisposed = false

  function publish(changes: Partial<LiveSessionState>): void {
    state = { ...state, ...changes }
    stateListeners.tell()
  }

  function endVisit(): void {
    clearInterval(visit?.timer)
    clearTimeout(visit?.eventTimer)
    visit?.listening?.stop()
    visit = null
  }

  async function connect(request: { premiereId: string; requestedRole?: LiveRole }): Promise<LiveSessionState> {
    if (isDisposed) throw new Error('premiere live runtime is disposed')
    endVisit()
    state = createLiveSessionState(request.premiereId, request.requestedRole)
    if (!adapter.isAuthenticated()) {
      publish({ message: '等待认证身份与服务端首映礼确认' })
      return state
    }
    const never = { lookedAtMs: -Infinity, listeningSinceMs: -Infinity }
    const own: Visit = { wish: 'nothing', reading: null, listening: null, ...never }
    visit = own
    // A read that fails, also the first, is tried again by the next look.
    own.timer = setInterval(() => {
      if (!own.reading) void look(own, 'snapshot')
    }, LOOK_MS)
    await look(own, 'program')
    return state
  }

  function look(own: Visit, wish: Wish): Promise<void> {
    if (own.wish !== 'program') own.wish = wish
    return (own.reading ??= readAll(own).finally(() => (own.reading = null)))
  }

  function lookAfterEvents(own: Visit): void {
    if (own.eventTimer) return
    const waitMs = own.lookedAtMs + EVENT_LOOK_MS - monotonicNowMs()
    if (waitMs <= 0) return void look(own, 'snapshot')
    own.eventTimer = setTimeout(() => {
      own.eventTimer = undefined
      void look(own, 'snapshot')
    }, waitMs)
  }

  async function readAll(own: Visit): Promise<void> {
    const isWanted = () => own === visit && own.wish !== 'nothing'
    while (isWanted()) {
      const needsProgram = own.wish === 'program' || !state.connected
      own.wish = 'nothing'
      own.lookedAtMs = monotonicNowMs()
      try {
        await (needsProgram ? readProgram(own) : readSnapshot(own))
        if (own === visit && state.connected) listen(own)
      } catch (error) {
        const isTurnedAway = !state.connected && !isWorthRetrying(error)
        if (own === visit && needsProgram)
          publish({ message: isTurnedAway ? TURNED_AWAY : failureText(), isTurnedAway })
      }
    }
  }

  // What the server has once confirmed stays: a lost read takes no film off the screen.
  const failureText = () => (state.connected ? '未获得服务端首映礼恢复确认' : '首映礼服务暂不可用，未建立连接')

  async function readProgram(own: Visit): Promise<void> {
    const read = await readStableLiveState(adapter, state, () => own === visit)
    if (own !== visit) return
    if (!read) return publish({ message: UNSTABLE })
    const authoritativeRefreshEpoch = state.authoritativeRefreshEpoch + 1
    publish({ ...withProgram(applyLiveSnapshot(state, read.snapshot), read.program), authoritativeRefreshEpoch })
  }

  async function readSnapshot(own: Visit): Promise<void> {
    const snapshot = await adapter.fetchSnapshot(state.premiereId)
    if (own !== visit || !isAcceptableSnapshot(state, snapshot)) return
    if (snapshot.programRevision !== state.programRevision) own.wish = 'program'
    else publish(applyLiveSnapshot(state, snapshot))
  }

  /** Begins anew where the last event was heard, if nobody listens or the server counts its events otherwise. */
  function listen(own: Visit): void {
    const { premiereId, cursorScope, projectionVersion } = state
    if (!cursorScope || !projectionVersion) return
    const place = JSON.stringify([cursorScope, projectionVersion])
    if (own.listening?.place === place) return
    own.listening?.stop()
    own.listeningSinceMs = monotonicNowMs()
    const cursor = createRealtimeCursor({ premiereId, cursorScope, projectionVersion }, state.lastSequence)
    const stop = adapter.subscribeEvents(eventCursorOf(cursor), {
      onEvents(events) {
        if (own !== visit) return
        acceptEvents(events)
        // After a late start, page after page of events comes that are long over.
        if (events.length < EVENTS_PER_PAGE) lookAfterEvents(own)
      },
      onDisconnect: () => onSilence(own),
    })
    own.listening = { stop, place }
    publish({ transport: adapter.transportMode() })
    void avatars.restore(state, () => own === visit && own.listening?.place === place)
  }

  function onSilence(own: Visit): void {
    if (own !== visit) return
    own.listening?.stop()
    own.listening = null
    avatars.lose()
    publish({
      transport: adapter.transportMode(),
      creatorAvatarUrl: undefined,
      message: '实时连接已中断，正在从服务端游标恢复',
    })
    // Where it breaks again and again, the next regular look is soon enough.
    if (monotonicNowMs() - own.listeningSinceMs >= LOOK_MS) void look(own, 'program')
  }

  function acceptEvents(events: readonly PremiereRealtimeEvent[]): void {
    if (!visit || !state.connected) return
    let { lastSequence } = state
    const heard = events.filter((event) => {
      const isOurs = event.premiereId === state.premiereId && event.projectionVersion === state.projectionVersion
      if (!isOurs || !event.eventId.trim() || event.sequence <= lastSequence) return false
      lastSequence = event.sequence
      return true
    })
    if (heard.length === 0) return
    publish({ lastSequence })
    for (const event of heard) eventListeners.tell(event)
  }

  return {
    connect,
    acceptEvents,
    getSnapshot: () => state,
    /** Hears of every later state. */
    subscribe: (listener: (state: LiveSessionState) => void) => stateListeners.add(() => listener(state)),
    /** Hears each event once, in its order. */
    subscribeEvents: eventListeners.add,
    refreshSnapshotNow: async (): Promise<void> => (visit ? look(visit, 'snapshot') : undefined),
    resolvePlaybackDescriptor: adapter.resolvePlaybackDescriptor,
    resolveStitchedManifestUrl: adapter.resolveStitchedManifestUrl,
    prepareStitchedManifest: adapter.prepareStitchedManifest,
    dispose(): void {
      isDisposed = true
      endVisit()
      stateListeners.clear()
      eventListeners.clear()
    },
  }
}
