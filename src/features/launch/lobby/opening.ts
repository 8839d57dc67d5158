import { computed, shallowRef } from 'vue'
import { serverNowMs } from '@/platform/clock'
import { writeLog } from '@/platform/log'
import { getPremiereLiveAdapter } from '../live/installed-adapter'
import type { PremiereState } from '../wire-rules'

const POLL_MS = 3000
const MINUTE_MS = 60_000

/** In place of the time that is left, which is only told of a scheduled premiere. */
const STATE_TEXTS: Readonly<Record<PremiereState, string | null>> = {
  booking: '助力达标后如期开场',
  scheduled: null,
  cancelled: '首映礼已取消',
  live: '首映礼已开场',
  ended: '首映礼已开场',
}

export function countdownText(leftMs: number): string {
  if (Number.isNaN(leftMs)) return '开场时间待确认'
  if (leftMs <= 0) return '首映礼已到开场时间'
  const minutes = Math.ceil(leftMs / MINUTE_MS)
  return minutes < 60 ? `距开场 ${minutes} 分钟` : `距开场 ${Math.ceil(minutes / 60)} 小时`
}

/** Follows whether a premiere has opened, for as long as somebody looks at its lobby. */
export function createLobbyOpening(premiereId: string, isViewer: () => boolean) {
  const started = shallowRef(false)
  const openingKnown = shallowRef(false)
  const openingError = shallowRef(false)
  const startMs = shallowRef(Number.NaN)
  const state = shallowRef<PremiereState | null>(null)
  const nowMs = shallowRef(serverNowMs())
  let timers: ReturnType<typeof setInterval>[] = []
  let generation = 0
  let reading: number | null = null
  let isLogged = false

  function fail(reason: string): void {
    openingError.value = true
    if (isLogged) return
    isLogged = true
    const message = `[premiere-lobby] opening state unavailable: ${reason}`
    writeLog({ level: 'warning', source: 'features/launch/useConferenceLobby', message })
  }

  async function refresh(): Promise<void> {
    if (timers.length === 0 || reading === generation) return
    const adapter = getPremiereLiveAdapter()
    if (!adapter) return fail('adapter')
    const own = (reading = generation)
    const snapshot = await adapter.fetchSnapshot(premiereId).catch(() => null)
    if (reading === own) reading = null
    if (own !== generation || !isViewer()) return
    if (snapshot?.premiereId !== premiereId) return fail('snapshot')
    startMs.value = Date.parse(snapshot.effectiveStartAt)
    nowMs.value = serverNowMs()
    state.value = snapshot.state
    started.value = snapshot.state === 'live' || snapshot.state === 'ended'
    // An answer that was under way while the doors may have opened settles nothing.
    const mayHaveOpened = nowMs.value >= startMs.value && Date.parse(snapshot.serverNow) < startMs.value
    openingKnown.value = started.value || !mayHaveOpened
    if (!openingKnown.value) return fail('snapshot')
    openingError.value = false
    isLogged = false
  }

  return {
    started,
    openingKnown,
    openingError,
    /** Null as long as nothing was heard. */
    text: computed(() => state.value && (STATE_TEXTS[state.value] ?? countdownText(startMs.value - nowMs.value))),
    refresh,
    /** Null as long as nothing was heard. */
    state,
    setActive(isActive: boolean): void {
      const wasActive = timers.length > 0
      timers.forEach(clearInterval)
      timers = []
      generation += 1
      if (!(isActive && wasActive)) openingKnown.value = false
      if (!isActive) return
      timers = [setInterval(() => void refresh(), POLL_MS), setInterval(() => (nowMs.value = serverNowMs()), 1000)]
      void refresh()
    },
    /** What was heard before counts no more once the doors may have opened. */
    doubt(): void {
      if (openingKnown.value && (started.value || serverNowMs() < startMs.value)) return
      openingKnown.value = false
      generation += 1
      void refresh()
    },
  }
}
export type LobbyOpening = ReturnType<typeof createLobbyOpening>
