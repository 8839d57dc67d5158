import { onScopeDispose } from 'vue'
import { isAppVisible, onAppVisibility } from '@/platform/app-visibility'
import { monotonicNowMs, serverNowMs } from '@/platform/clock'
import { minorMode, minorModeBlock, minorModeEnabled } from './minor-mode-state'
import { refreshMinorModeStatus } from './minor-mode-status'
import { addViewingSpan, flushMinorViewing, MAX_SPAN_MS } from './viewing-report'

const BEAT_MS = 1000
const POLL_AT_LIMIT_MS = 5000
const POLL_MS = 30_000
/** A span that has waited this long means that the server can't be reached. */
const LATE_SPAN_MS = 8000

/** What the heartbeat needs to know of a player. */
export interface ViewedPlayer {
  state: string
  firstFrameObserved: boolean
  isSeeking: boolean
  positionSeconds: number
}

interface Observation {
  key: string
  positionMs: number
  monotonicMs: number
  serverMs: number
}

const { state } = minorMode

const polls = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

/** The feed lives on under the player. One beat serves both, or everything would be reported twice as often. */
function joinBeat(poll: () => void): () => void {
  polls.add(poll)
  timer ??= setInterval(beat, BEAT_MS)
  return () => {
    polls.delete(poll)
    if (polls.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}

function beat(): void {
  if (!isAppVisible()) return
  for (const poll of polls) poll()
  if (!state.status?.enabled) return
  const oldest = state.pendingSpans[0]
  if (oldest && serverNowMs() - oldest.to >= LATE_SPAN_MS) state.hasFailed = true
  void flushMinorViewing()
}

/** Counts what really plays, in server time. Called in a page's setup; everything ends with the page. */
export function startMinorModeHeartbeat(shouldPoll: () => boolean = () => true) {
  let last: Observation | undefined
  let lastEpoch = state.epoch
  let isPlaying = false
  let lastPollMs = -Infinity

  function observe(player: ViewedPlayer, key: string, isCounting: boolean): void {
    isPlaying = isCounting && player.state === 'playing'
    const isNewEpoch = state.epoch !== lastEpoch
    lastEpoch = state.epoch
    const counts = isPlaying && isAppVisible() && player.firstFrameObserved && !player.isSeeking
    if (isNewEpoch || !counts || !state.status?.enabled || minorModeBlock.value) last = undefined
    if (!counts || !state.status?.enabled || minorModeBlock.value) return

    const positionMs = player.positionSeconds * 1000
    if (last?.key === key && last.positionMs === positionMs) return
    const now: Observation = { key, positionMs, monotonicMs: monotonicNowMs(), serverMs: Math.floor(serverNowMs()) }
    if (last && hasPlayed(last, now)) {
      now.serverMs = last.serverMs + Math.floor(now.monotonicMs - last.monotonicMs)
      addViewingSpan({ from: last.serverMs, to: now.serverMs })
      if (minorModeBlock.value) void flushMinorViewing()
    }
    last = now
  }

  /** The guardian may have switched the mode on, or started a new round, on another device. */
  function poll(): void {
    const isAtLimit = minorModeBlock.value === 'round_limit'
    const isWorthwhile = isAtLimit || (!state.status?.enabled && isPlaying)
    const nowMs = monotonicNowMs()
    if (!shouldPoll() || !state.subject || !isWorthwhile) return
    if (nowMs - lastPollMs < (isAtLimit ? POLL_AT_LIMIT_MS : POLL_MS)) return
    lastPollMs = nowMs
    void refreshMinorModeStatus()
  }

  const stopVisibility = onAppVisibility((visibility) => {
    last = undefined
    if (visibility === 'visible' && minorModeEnabled.value) void refreshMinorModeStatus()
    else void flushMinorViewing()
  })
  const stopBeating = joinBeat(poll)
  onScopeDispose(() => {
    stopVisibility()
    stopBeating()
    void flushMinorViewing()
  })

  return {
    observe,
    pause(): void {
      last = undefined
      isPlaying = false
      void flushMinorViewing()
    },
  }
}

/** A jump is no viewing, and neither is a picture that stands still. */
function hasPlayed(before: Observation, now: Observation): boolean {
  const elapsedMs = now.monotonicMs - before.monotonicMs
  const advanceMs = now.positionMs - before.positionMs
  // Players may report twice within a millisecond. The server refuses a span without a length, for good.
  if (before.key !== now.key || elapsedMs < 1 || elapsedMs > MAX_SPAN_MS || advanceMs <= 0) return false
  return advanceMs <= 3 * elapsedMs + 250 && 4 * advanceMs + 250 >= elapsedMs
}
